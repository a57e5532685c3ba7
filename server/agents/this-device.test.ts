import { beforeEach, expect, test } from "vitest";
import { updateDevice } from "../device/config.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { offeredDevice, runsHere, thisDevice } from "./this-device.ts";

beforeEach(() => {
  freshStart();
});

test("a task is offered to the computer it is bound to, else to one with what it needs", async () => {
  const usual = await thisDevice();
  const extras = { mcp: ["supabase"], plugins: [], skills: 0, hooks: [] };
  const able = { ...usual.agents, claude: { ...usual.agents.claude, extras } };
  const other = { ...usual, id: "other", isDefault: false, agents: able };
  const removed = { ...usual, id: "removed", revokedAt: "2026-03-05T10:00:00Z" };
  const devices = [removed, usual, other];
  const task = { deviceId: null, needs: [] as string[] };
  const needing = { ...task, needs: ["Supabase"] };
  expect(offeredDevice({ ...needing, deviceId: "a" }, { deviceId: "b" }, devices)).toEqual({
    deviceId: "a",
    pinned: true,
  });
  expect(offeredDevice(needing, { deviceId: "b" }, devices)).toEqual({ deviceId: "b", pinned: true });
  // Without an account this computer's id is the empty text.
  expect(offeredDevice(task, null, devices)).toEqual({ deviceId: "", pinned: false });
  expect(offeredDevice(needing, null, devices)).toEqual({ deviceId: "other", pinned: false });
  expect(offeredDevice(needing, null, devices, "codex")).toEqual({ deviceId: "", pinned: false });
  expect(offeredDevice(needing, null, [])).toEqual({ deviceId: null, pinned: false });

  updateDevice({ deviceId: "here" });
  expect([null, "", "here", "other"].map(runsHere)).toEqual([true, true, true, false]);
});
