import { expect, test } from "vitest";
import { otherSessionsOf, SESSION_URL } from "./sessions.ts";

const AT = "2026-03-05T10:00:00.000Z";

test("outside sessions are kept when they are whole", () => {
  const session = {
    harness: "claude-app",
    ref: "abc_1",
    cli: "not valid!",
    title: "Fix\n the  build",
    place: "web",
    projectId: "no id",
    state: "idle",
    startedAt: "2026-03-05T11:00:00+01:00",
    activeAt: AT,
  };
  expect(otherSessionsOf([session])).toEqual([
    {
      harness: "claude-app",
      ref: "abc_1",
      title: "Fix the build",
      place: "web",
      projectId: null,
      state: "idle",
      startedAt: AT,
      activeAt: AT,
    },
  ]);
  const broken = [{ state: "running" }, { harness: "other" }, { ref: "a b" }, { activeAt: "soon" }];
  expect(otherSessionsOf(broken.map((fault) => ({ ...session, ...fault })))).toEqual([]);
  expect(otherSessionsOf(Array(40).fill(session))).toHaveLength(30);
  expect(otherSessionsOf("[]")).toEqual([]);
});

test("a session's page has a safe address", () => {
  const good = ["https://x.org/s/1?a=b", `https://${"a".repeat(1000)}`];
  const bad = [
    "http://x.org",
    "https://x.org/a b",
    `https://x.org/"`,
    `https://${"a".repeat(1001)}`,
    "https://",
  ];
  expect([...good, ...bad].filter((text) => SESSION_URL.test(text))).toEqual(good);
});
