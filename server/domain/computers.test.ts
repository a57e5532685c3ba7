/*
 * Checks when a computer counts as online and how that bounds the work drawn for its agent. Fixed
 * moments stand in for the clock, so the limits can be tested to the millisecond. The last cases
 * hold names and versions to their length and form.
 */
import { expect, test } from "vitest";
import { appVersionOk, asFarAsKnown, cleanDeviceName, deviceOnline } from "./computers.ts";
import { sessionOf } from "./records.testing.ts";
import type { Device, Session } from "./types.ts";

test("a computer is online for two minutes after it was last seen", () => {
  const now = Date.parse("2026-03-05T10:00:00Z");
  const seen = (lastSeenAt: string | null, revokedAt: string | null = null) =>
    deviceOnline({ lastSeenAt, revokedAt } as Device, now);
  // At 119,999 ms the computer is still online, at exactly 120,000 no longer. A moment ahead of
  // `now` counts as online too.
  expect(seen("2026-03-05T09:58:00.001Z")).toBe(true);
  expect(seen("2026-03-05T09:58:00Z")).toBe(false);
  expect(seen("2026-03-05T10:05:00Z")).toBe(true);
  expect(seen("2026-03-05T10:00:00Z", "2026-03-05T09:00:00Z")).toBe(false);
  expect([seen(null), seen("yesterday")]).toEqual([false, false]);
});

test("an agent needs its computer to go on, unless it works in the cloud or has handed back", () => {
  // Built from local time, because the sessions' stamps carry no zone. The expected ends then hold
  // wherever the test runs.
  const off = [
    { id: "atlas", name: "Atlas", lastSeenAt: new Date("2026-03-05T09:00:00").toISOString(), readAt: 0 },
  ];
  const endOf = (change: Partial<Session>) =>
    asFarAsKnown(sessionOf(1, { status: "running", deviceId: "atlas", ...change }), off).endedAt;
  expect(endOf({ startedAt: "2026-03-05T08:00:00" })).toBe("2026-03-05T09:00:00");
  // It may have started between two signs of life.
  expect(endOf({ startedAt: "2026-03-05T09:00:30" })).toBe("2026-03-05T09:00:30");
  // Each change alone makes `computerNeeded` return null, so the session keeps its empty end.
  const others: Partial<Session>[] = [{ surface: "cloud" }, { status: "finished" }, { deviceId: null }];
  expect(others.map(endOf)).toEqual([null, null, null]);
});

test("a computer's name is one short line, its version a plain one", () => {
  expect(cleanDeviceName("  Desk\n\ntop ")).toBe("Desk top");
  expect(cleanDeviceName("a".repeat(100))).toHaveLength(80);
  expect(["1.4.2", "2.0.0-beta.1", "1.2.3+build.5", "7"].filter((text) => !appVersionOk(text))).toEqual([]);
  expect(["1.2.3.4.5", "v1.2", `12.34.56-${"a".repeat(32)}`, "1.", ""].filter(appVersionOk)).toEqual([]);
});
