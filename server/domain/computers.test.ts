import { expect, test } from "vitest";
import { codexEnvProblem } from "./agents.ts";
import { appVersionOk, deviceOnline } from "./computers.ts";
import { SESSION_URL } from "./sessions.ts";
import type { Device } from "./types.ts";

test("a computer is online for two minutes after it was last seen", () => {
  const now = Date.parse("2026-03-05T10:00:00Z");
  const seen = (lastSeenAt: string | null, revokedAt: string | null = null) =>
    deviceOnline({ lastSeenAt, revokedAt } as Device, now);
  expect(seen("2026-03-05T09:58:00.001Z")).toBe(true);
  expect(seen("2026-03-05T09:58:00Z")).toBe(false);
  expect(seen("2026-03-05T10:05:00Z")).toBe(true);
  expect(seen("2026-03-05T10:00:00Z", "2026-03-05T09:00:00Z")).toBe(false);
  expect([seen(null), seen("yesterday")]).toEqual([false, false]);
});

test("environments, links and versions are accepted by their form", () => {
  const cases: [check: (text: string) => boolean, good: string[], bad: string[]][] = [
    [
      (text) => codexEnvProblem(text) === null,
      ["my_env2", "org/repo: main", "a".repeat(100)],
      ["_env", "café", "a#b", "a".repeat(101), "", "env\n"],
    ],
    [
      (text) => SESSION_URL.test(text),
      ["https://x.org/s/1?a=b", `https://${"a".repeat(1000)}`],
      ["http://x.org", "https://x.org/a b", `https://x.org/"`, `https://${"a".repeat(1001)}`, "https://"],
    ],
    [
      appVersionOk,
      ["1.4.2", "2.0.0-beta.1", "1.2.3+build.5", "7"],
      ["1.2.3.4.5", "v1.2", `12.34.56-${"a".repeat(32)}`, "1.", ""],
    ],
  ];
  for (const [check, good, bad] of cases) {
    expect(good.filter((text) => !check(text))).toEqual([]);
    expect(bad.filter(check)).toEqual([]);
  }
});
