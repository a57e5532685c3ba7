import { expect, test } from "vitest";
import { cleanNeeds, deviceWithNeeds, missingFrom, needKey, needList, toolsOn } from "./needs.ts";
import { deviceOf } from "./records.testing.ts";
import type { Device } from "./types.ts";

const NOW = Date.parse("2026-03-05T10:00:00Z");

test("a tool is the same however its name is written", () => {
  const spellings = [
    "claude.ai Google Drive",
    "claudeai google-drive",
    "Claude.ai_Google_Drive",
    "GOOGLEDRIVE",
  ];
  expect(new Set(spellings.map(needKey))).toEqual(new Set(["googledrive"]));
  expect(cleanNeeds(["Claude.AI  Google Drive", "google-drive", "a/b", "żuk", "--", "x".repeat(49)])).toEqual(
    ["Google Drive"],
  );
  expect(cleanNeeds([`claude.ai ${"x".repeat(48)}`])).toEqual(["x".repeat(48)]);
  expect(cleanNeeds(Array.from({ length: 15 }, (_, i) => `tool ${i}`))).toHaveLength(10);
});

test("what a computer lacks is told in words", () => {
  const desk = deviceOf("desk", {}, { mcp: ["postgres"], plugins: ["figma"] });
  expect(toolsOn(desk, "claude")).toEqual(["postgres", "figma"]);
  expect(toolsOn(desk, "codex")).toBeNull();
  expect(missingFrom(["Mail", "Postgres"], toolsOn(desk, "claude"))).toEqual(["Mail"]);
  expect(missingFrom(["Mail"], null)).toEqual(["Mail"]);
  expect([[], ["a"], ["a", "b"], ["a", "b", "c"]].map(needList)).toEqual(["", "a", "a and b", "a, b and c"]);
});

test("a task goes to a computer that has its tools and is online", () => {
  const online = { lastSeenAt: "2026-03-05T09:59:00Z" };
  const mail = { account: ["Mail"] };
  const found = (devices: Device[], needs = ["mail"], leftOut: string | null = null) =>
    deviceWithNeeds(needs, "claude", devices, "asked", leftOut, NOW)?.id ?? null;
  const asked = deviceOf("asked", {}, mail);
  const usual = deviceOf("usual", { isDefault: true }, mail);

  expect(found([usual, asked])).toBe("asked");
  expect(found([{ ...usual, ...online }, asked])).toBe("usual");
  expect(found([deviceOf("other", online, mail), { ...asked, ...online }])).toBe("asked");
  expect(found([deviceOf("bare", online), usual])).toBe("usual");
  expect(found([deviceOf("bare"), usual], [])).toBe("usual");
  expect(found([{ ...asked, revokedAt: "2026-03-01T00:00:00Z" }])).toBeNull();
  expect(found([{ ...asked, remoteStart: "off" }])).toBeNull();
  expect(found([asked], ["mail"], "asked")).toBeNull();
});
