import { expect, test } from "vitest";
import { appVersionOk, cleanDeviceName, deviceOnline } from "./computers.ts";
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

test("a computer's name is one short line, its version a plain one", () => {
  expect(cleanDeviceName("  Desk\n\ntop ")).toBe("Desk top");
  expect(cleanDeviceName("a".repeat(100))).toHaveLength(80);
  expect(["1.4.2", "2.0.0-beta.1", "1.2.3+build.5", "7"].filter((text) => !appVersionOk(text))).toEqual([]);
  expect(["1.2.3.4.5", "v1.2", `12.34.56-${"a".repeat(32)}`, "1.", ""].filter(appVersionOk)).toEqual([]);
});
