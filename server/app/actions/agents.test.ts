import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { putStandInsFirst } from "../../../platform/stand-ins.testing.ts";
import { agentFiles } from "../../agents/agent-files.testing.ts";
import { thisDevice } from "../../agents/this-device.ts";
import { updateDevice } from "../../device/config.ts";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import { plannerActions as actions } from "./index.ts";

beforeEach(() => {
  const { folder } = agentFiles();
  freshStart({ folder });
  putStandInsFirst("agents", "windows");
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test("models are those of this computer as of now, or what another one last reported", async () => {
  updateDevice({ name: "Desk" });
  const here = { deviceId: "", name: "Desk", local: true, online: true, refresh: true };
  const choices = await actions.taskModelsAction("codex", null);
  expect(choices).toMatchObject({
    ...here,
    devices: [{ id: "", name: "Desk" }],
    catalog: { available: true },
  });
  expect(await actions.taskModelsAction("codex", "")).toMatchObject(here);

  const desk = await thisDevice();
  const laptop = { ...desk, id: "laptop", name: "Laptop", lastSeenAt: new Date().toISOString() };
  vi.spyOn(store, "listDevices").mockResolvedValue([
    { ...laptop, id: "gone", revokedAt: "2026-03-05" },
    laptop,
  ]);
  const elsewhere = await actions.taskModelsAction("codex", "laptop");
  expect(elsewhere).toEqual({
    devices: [
      { id: "", name: "Desk" },
      { id: "laptop", name: "Laptop" },
    ],
    deviceId: "laptop",
    name: "Laptop",
    local: false,
    online: true,
    catalog: desk.agents.codex.models,
  });
  const nowhere = { deviceId: null, name: null, local: false, online: false, catalog: null };
  expect(await actions.taskModelsAction("claude", "gone")).toMatchObject(nowhere);
  await expect(actions.taskModelsAction("human" as "codex", null)).rejects.toThrow("Unknown agent");
});
