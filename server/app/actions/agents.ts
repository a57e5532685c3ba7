import { connectAgent } from "../../agents/connect.ts";
import { thisDevice } from "../../agents/this-device.ts";
import { checkThisDevice, refreshAgentModels } from "../../agents/tools.ts";
import { deviceConfig } from "../../device/config.ts";
import { rotateOwnerToken } from "../../device/tokens.ts";
import { deviceOnline } from "../../domain/computers.ts";
import type { ActionResult, Agent, AgentCatalog } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { MODE } from "../../process/mode.ts";
import { store } from "../../store/facade.ts";
import { refreshAndAnswer, refuse } from "./guard.ts";

/** Lets the agent that the user starts without the planner reach it. */
export async function connectAgentAction(agent: Agent): Promise<ActionResult> {
  if (MODE !== "desktop") {
    return refuse("Agents are connected from the Tavrenly desktop app, or with the commands shown here.");
  }
  if (agent !== "claude" && agent !== "codex") return refuse("Unknown agent");
  const answer = await connectAgent(agent);
  await checkThisDevice(mcpUrl());
  return refreshAndAnswer(answer);
}

export async function rotateMcpTokenAction(): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Agents connect to the Tavrenly desktop app.");
  rotateOwnerToken();
  // The agents' own configuration has the old token now, which the next check finds.
  checkThisDevice(mcpUrl()).catch(() => {});
  return refreshAndAnswer({ ok: true, message: "New token made. Connect your agents again." });
}

export async function checkDeviceAction(): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Each computer looks for its agents in its desktop app.");
  await checkThisDevice(mcpUrl());
  return refreshAndAnswer({ ok: true, message: `Checked ${deviceConfig().name}` });
}

/** The models that an agent offers on one of the user's computers. */
export type TaskModelChoices = {
  devices: { id: string; name: string }[];
  /** The computer that the models are of; null when there is none. */
  deviceId: string | null;
  name: string | null;
  /** Whether it is this one, whose models were read just now. */
  local: boolean;
  online: boolean;
  /** Null when the computer hasn't reported any. */
  catalog: AgentCatalog | null;
};

/** Without a computer's id it picks this one, else the account's default one, else one that is online. */
export async function taskModelsAction(agent: Agent, deviceId: string | null): Promise<TaskModelChoices> {
  if (agent !== "claude" && agent !== "codex") throw new Error("Unknown agent");
  const here = MODE === "desktop" ? await thisDevice() : null;
  const others = (await store.listDevices()).filter(({ id, revokedAt }) => !revokedAt && id !== here?.id);
  const devices = here ? [here, ...others] : others;
  // Without an account this computer's id is the empty text.
  const chosen =
    deviceId !== null
      ? devices.find(({ id }) => id === deviceId)
      : (here ??
        devices.find(({ isDefault }) => isDefault) ??
        devices.find((device) => deviceOnline(device)) ??
        devices[0]);
  const choices = {
    devices: devices.map(({ id, name }) => ({ id, name })),
    deviceId: chosen?.id ?? null,
    name: chosen?.name ?? null,
  };
  if (chosen && chosen === here) {
    const catalog = await refreshAgentModels(agent);
    return refreshAndAnswer({ ...choices, local: true, online: true, catalog });
  }
  const catalog = chosen?.agents[agent].models ?? null;
  return { ...choices, local: false, online: chosen ? deviceOnline(chosen) : false, catalog };
}
