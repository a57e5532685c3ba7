import { expect, test } from "vitest";
import { criteriaOf, extrasOf, linksOf, loginOf, otherSessionsOf, usageOf } from "./reports.ts";

const AT = "2026-03-05T10:00:00.000Z";

test("a report's criteria and links keep their usable items", () => {
  expect(
    criteriaOf([{ text: "Tests pass", verdict: "met", note: 5 }, { verdict: "met" }, null, "x"]),
  ).toEqual([{ text: "Tests pass", verdict: "met", note: "" }]);
  expect(criteriaOf([{ text: "", verdict: "toString", note: "n" }])).toEqual([
    { text: "", verdict: null, note: "n" },
  ]);
  expect(criteriaOf({ text: "Tests pass" })).toEqual([]);
  expect(
    linksOf([
      { label: " ", url: "HTTPS://x.org" },
      { label: " PR ", url: "http://x.org" },
      { label: "Files", url: "ftp://x.org" },
    ]),
  ).toEqual([
    { label: "HTTPS://x.org", url: "HTTPS://x.org" },
    { label: " PR ", url: "http://x.org" },
  ]);
});

test("usage is bounded, and counts only with its time", () => {
  const conversations = Object.fromEntries(
    Array.from({ length: 25 }, (_, i) => [`c${i}`, { input: i + 0.4 }]),
  );
  const usage = usageOf(JSON.stringify({ at: AT, conversations, costUsd: 1.23456, activeSeconds: -3 }))!;
  expect(Object.keys(usage.conversations)).toHaveLength(20);
  expect(usage.conversations.c3).toEqual({ input: 3, cacheRead: 0, cacheWrite: 0, output: 0 });
  expect(usage).toMatchObject({ costUsd: 1.23456, activeSeconds: 0, models: [], at: AT });

  const odd = {
    "not an id": { input: 1 },
    a: 5,
    b: { input: "7", cacheRead: -1, cacheWrite: 1e20, output: 2 },
  };
  expect(usageOf({ at: AT, conversations: odd, models: ["m-1", "a b", "m:2"] })).toMatchObject({
    conversations: { b: { input: 0, cacheRead: 0, cacheWrite: 1e13, output: 2 } },
    models: ["m-1", "m:2"],
  });
  for (const none of [{ conversations }, { at: "2026-03-05" }, "{", "[]", null])
    expect(usageOf(none)).toBeNull();
});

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

test("sign-in states and extras have a fixed shape", () => {
  expect(loginOf(undefined)).toEqual({ state: "unknown" });
  expect(loginOf({ state: "in", method: "a/b", plan: " Max 20x " })).toEqual({
    state: "in",
    plan: "max 20x",
  });

  const names = Array.from({ length: 20 }, (_, i) => `server-${i}`);
  const extras = extrasOf({
    mcp: ["a b", ...names],
    skills: 12_500,
    hooks: ["Stop", "x1"],
    account: ["Mail"],
  })!;
  expect(extras).toEqual({ mcp: names.slice(0, 12), plugins: [], skills: 9999, hooks: ["Stop"] });
  expect(extrasOf({ mcp: names, skills: 2.5 }, 3)).toMatchObject({ mcp: names.slice(0, 3), skills: 0 });
  expect(extrasOf({ account: ["My mail", "a/b"], accountAt: AT })).toMatchObject({
    account: ["My mail"],
    accountAt: AT,
  });
  expect(extrasOf([])).toBeUndefined();
});
