import { cookies } from "next/headers.js";
import { agentsSignIn, usesCloud } from "../../account/connection.ts";
import { connectAgent } from "../../agents/connect.ts";
import { thisDevice } from "../../agents/this-device.ts";
import { checkThisDevice, refreshAgentModels } from "../../agents/tools.ts";
import { deviceConfig, updateDevice } from "../../device/config.ts";
import { errorText } from "../../device/failures.ts";
import { isUuid } from "../../device/random-id.ts";
import { rotateOwnerToken } from "../../device/tokens.ts";
import { AGENT_LABEL, AGENTS, CONNECT_CARD_COOKIE, isAgent } from "../../domain/agents.ts";
import { deviceOnline } from "../../domain/computers.ts";
import type { ActionResult, Agent, AgentCatalog } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { MODE } from "../../process/mode.ts";
import { openMcpLogin } from "../../sessions/terminal.ts";
import { store } from "../../store/facade.ts";
import { refreshAndAnswer, refuse } from "./guard.ts";

/** Lets the agent that the user starts without the planner reach it. */
export async function connectAgentAction(agent: Agent): Promise<ActionResult> {
  if (MODE !== "desktop") {
    return refuse("Agents are connected from the Tavrenly desktop app, or with the commands shown here.");
  }
  if (!isAgent(agent)) return refuse("Unknown agent");
  const { ok, message, error } = await connectAgent(agent, (await agentsSignIn()) ? openMcpLogin : undefined);
  await checkThisDevice(mcpUrl());
  return refreshAndAnswer({ ok, message, error });
}

/** The answer to the offer to connect this computer's agents to the account, which is made once. */
export async function cloudConnectOfferAction(accepted: boolean): Promise<ActionResult> {
  if (MODE !== "desktop" || !(await usesCloud())) return refuse("Sign in to Tavrenly Cloud first.");
  updateDevice({ cloudConnectOffered: true });
  if (!accepted) return refreshAndAnswer();
  const tools = await checkThisDevice(mcpUrl());
  const answers = [];
  // One after another: each opens a terminal of its own.
  for (const agent of AGENTS.filter((agent) => tools[agent].cli)) {
    answers.push({ agent, ...(await connectAgent(agent, openMcpLogin)) });
  }
  await checkThisDevice(mcpUrl());
  if (answers.length === 0)
    return refreshAndAnswer(refuse("Neither Claude Code nor Codex is installed here."));
  const errors = answers.flatMap(({ error }) => error ?? []);
  if (errors.length > 0) return refreshAndAnswer(refuse(errors.join(" ")));
  const names = answers.map(({ agent }) => AGENT_LABEL[agent]).join(" and ");
  const message = answers.every(({ opened }) => opened)
    ? `Connected ${names} to Tavrenly Cloud. Allow each in the browser page its terminal opens.`
    : [`Connected ${names} to Tavrenly Cloud.`, ...answers.map(({ message }) => message)].join(" ");
  return refreshAndAnswer({ ok: true, message });
}

/** Ends an agent's sign-in to the account. */
export async function disconnectAgentAction(id: string): Promise<ActionResult> {
  if (!isUuid(id)) return refuse("Unknown agent");
  try {
    await store.disconnectAgent(id);
  } catch (failure) {
    return refuse(errorText(failure));
  }
  return refreshAndAnswer({ ok: true, message: "Disconnected. It has to sign in and be allowed again." });
}

const YEAR = 31_536_000;

/** This browser isn't told any more how to connect an agent. */
export async function dismissConnectCardAction(): Promise<ActionResult> {
  const options = {
    path: "/",
    maxAge: YEAR,
    httpOnly: true,
    sameSite: "lax",
    secure: MODE === "web",
  } as const;
  (await cookies()).set(CONNECT_CARD_COOKIE, "1", options);
  return { ok: true };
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
  if (!isAgent(agent)) throw new Error("Unknown agent");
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
