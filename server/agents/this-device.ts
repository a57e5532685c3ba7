import { usesCloud } from "../account/connection.ts";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { DEFAULT_AGENT } from "../domain/agents.ts";
import { type ComputerOff, deviceOnline } from "../domain/computers.ts";
import { deviceWithNeeds } from "../domain/needs.ts";
import type { Agent, Device, Project, Task } from "../domain/types.ts";
import { appVersion } from "../process/version.ts";
import { store } from "../store/facade.ts";
import { folderExtras, serverChoices } from "./extras.ts";
import { localTools, publishTools, toolsCheckedAt } from "./tools.ts";

/**
 * This computer as the account's other computers see it. Without an account its id is the empty text. `listed` are the
 * account's computers, where they have been read.
 */
export async function thisDevice(listed?: readonly Device[]): Promise<Device> {
  const { deviceId, name, remoteStart, remoteCode } = deviceConfig();
  const cloud = await usesCloud();
  const read = async (id: string) =>
    listed ? listed.find((device) => device.id === id) : store.getDevice(id).catch(() => null);
  const row = deviceId && cloud ? await read(deviceId) : null;
  return {
    id: deviceId ?? "",
    name: row?.name ?? name,
    platform: row?.platform ?? "windows",
    remoteStart,
    remoteCode: remoteCode !== false,
    // Until it has looked for them, the account's last report holds.
    agents: toolsCheckedAt() || !row ? localTools() : row.agents,
    createdAt: row?.createdAt ?? "",
    lastSeenAt: row?.lastSeenAt ?? null,
    checkedAt: toolsCheckedAt() ?? row?.checkedAt ?? null,
    revokedAt: row?.revokedAt ?? null,
    isDefault: row?.isDefault ?? !cloud,
    appVersion,
    otherSessions: [],
  };
}

/** Whether what is meant for this computer, or for none, runs here. */
export const runsHere = (deviceId: string | null): boolean =>
  !deviceId || deviceId === deviceConfig().deviceId;

/** Those of the account's computers that are off. This one isn't, even while the account doesn't hear of it. */
export const computersOff = (listed: readonly Device[]): ComputerOff[] =>
  listed
    .filter((device) => !runsHere(device.id) && !deviceOnline(device))
    .map(({ id, name, lastSeenAt }) => ({ id, name, lastSeenAt, readAt: Date.now() }));

/** The computer that a task or else its project is bound to. */
export const deviceIdFor = (taskDevice: string | null, projectDevice?: string | null): string | null =>
  taskDevice || projectDevice || null;

/** The computer on which a task is offered to run; `pinned` when it may run on no other. */
export function offeredDevice(
  task: Pick<Task, "deviceId" | "needs">,
  project: Pick<Project, "deviceId"> | null | undefined,
  devices: readonly Device[],
  agent: Agent | null = DEFAULT_AGENT,
): { deviceId: string | null; pinned: boolean } {
  const bound = deviceIdFor(task.deviceId, project?.deviceId);
  if (bound) return { deviceId: bound, pinned: true };
  const usual = devices.find((device) => device.isDefault && !device.revokedAt) ?? null;
  const able = agent && task.needs.length > 0 ? deviceWithNeeds(task.needs, agent, devices, usual?.id) : null;
  return { deviceId: (able ?? usual)?.id ?? null, pinned: false };
}

/** The names of the tools that the agent has on this computer, in a folder those that the folder adds too. */
export function toolsHere(agent: Agent, folder: string | null): string[] {
  const { extras } = localTools()[agent];
  return [
    ...serverChoices(folder)[agent],
    ...(extras?.account ?? []),
    ...(extras?.plugins ?? []),
    ...(folder ? folderExtras(folder).plugins : []),
  ];
}

/** Remembers the connectors of its account that an agent said it runs with. */
export async function noteAccountServers(agent: Agent, names: string[]): Promise<void> {
  const before = deviceConfig().fromAccount;
  const at = new Date().toISOString();
  updateDevice(({ fromAccount }) => ({ fromAccount: { ...fromAccount, [agent]: { names, at } } }));
  const report = localTools();
  const tools = report[agent];
  if (!tools.extras) return;
  const noted = {
    ...report,
    [agent]: { ...tools, extras: { ...tools.extras, account: names, accountAt: at } },
  };
  const changed = before?.[agent]?.names.join("\n") !== names.join("\n");
  await publishTools(noted, changed);
}
