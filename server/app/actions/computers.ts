import { usesCloud } from "../../account/connection.ts";
import { checkThisDevice } from "../../agents/tools.ts";
import type { AgentCommands, DeviceConfig } from "../../device/config.ts";
import { commandProblem, deviceConfig, updateDevice } from "../../device/config.ts";
import { errorText } from "../../device/failures.ts";
import { AGENTS } from "../../domain/agents.ts";
import { cleanDeviceName, isTerminal } from "../../domain/computers.ts";
import type { ActionResult, RemoteStart } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { MODE } from "../../process/mode.ts";
import { store } from "../../store/facade.ts";
import { refreshAndAnswer, refuse, textOf } from "./guard.ts";

export type DeviceSettings = AgentCommands &
  Pick<DeviceConfig, "name" | "terminal" | "remoteStart" | "remoteCode" | "trustFolders" | "remoteAnswers">;

const REMOTE_STARTS: readonly unknown[] = ["off", "ask", "auto"] satisfies RemoteStart[];

const flagOf = (value: unknown) => (typeof value === "boolean" ? value : undefined);

/** Changes what is given of this computer's own settings. */
export async function updateDeviceSettingsAction(given: Partial<DeviceSettings>): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("These are set in the Tavrenly desktop app.");

  const { terminal, remoteStart, remoteCode } = given;
  const commands = AGENTS.map((agent) => [`${agent}Command`, given[`${agent}Command`]] as const);
  for (const [, command] of commands) {
    const problem = command === undefined ? null : commandProblem(textOf(command));
    if (problem) return refuse(problem);
  }
  if (terminal !== undefined && !isTerminal(terminal)) return refuse("Unknown terminal");
  if (remoteStart !== undefined && !REMOTE_STARTS.includes(remoteStart)) return refuse("Unknown setting");
  if (remoteCode !== undefined && typeof remoteCode !== "boolean") return refuse("Unknown setting");

  const name = cleanDeviceName(textOf(given.name));
  const patch: Partial<DeviceSettings> = {
    name: name || undefined,
    terminal,
    ...Object.fromEntries(commands.map(([field, command]) => [field, command?.trim()])),
    remoteStart,
    remoteCode,
    trustFolders: flagOf(given.trustFolders),
    remoteAnswers: flagOf(given.remoteAnswers),
  };
  const set = Object.entries(patch).filter(([, value]) => value !== undefined);
  const { deviceId } = updateDevice(Object.fromEntries(set));

  if (deviceId && (name || remoteStart !== undefined || remoteCode !== undefined)) {
    // What isn't given may be newer there. It holds here all the same.
    await store.updateDeviceRow(deviceId, { name: patch.name, remoteStart, remoteCode }).catch(() => {});
  }
  if (commands.some(([, command]) => command)) checkThisDevice(mcpUrl()).catch(() => {});
  return refreshAndAnswer({ ok: true, message: "Saved" });
}

/** Without an account this computer's id may be empty. */
export async function renameDeviceAction(deviceId: string, name: string): Promise<ActionResult> {
  const cleaned = cleanDeviceName(textOf(name));
  if (!cleaned) return refuse("Give the computer a name");
  const inCloud = await usesCloud();
  const isHere = MODE === "desktop" && (deviceId ? deviceId === deviceConfig().deviceId : !inCloud);
  if (inCloud) {
    try {
      await store.renameDevice(deviceId, cleaned);
    } catch (failure) {
      return refreshAndAnswer(refuse(errorText(failure)));
    }
  } else if (!isHere) return refuse("Without an account, Tavrenly knows only this computer.");
  if (isHere) updateDevice({ name: cleaned });
  return refreshAndAnswer({ ok: true, message: `Renamed to ${cleaned}` });
}

/** Sessions go to the default computer when neither their task nor its project names one. */
export async function setDefaultDeviceAction(deviceId: string): Promise<ActionResult> {
  if (!(await usesCloud())) return refuse("Without an account, this computer is the only one.");
  try {
    await store.setDefaultDevice(textOf(deviceId));
  } catch (failure) {
    return refreshAndAnswer(refuse(errorText(failure)));
  }
  const device = await store.getDevice(deviceId);
  const message = device ? `${device.name} is the default now` : "That computer is the default now";
  return refreshAndAnswer({ ok: true, message });
}
