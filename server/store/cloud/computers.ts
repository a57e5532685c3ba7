import { serviceTime, timeHere } from "../../account/service-clock.ts";
import { noteDisplaysOf } from "../../device/note-displays.ts";
import { cleanDeviceName } from "../../domain/computers.ts";
import type { Device, DisplayInfo } from "../../domain/types.ts";
import type { StoreFacade } from "../contract.ts";
import { DEVICES, deviceChange, deviceOf, reportedTools } from "../records/device.ts";
import type { Columns } from "../records/table.ts";
import { checkComputer, cloudClient, isUuid, mustSucceed, recordOf, rowOf, rowsOf } from "./frame.ts";

const DEVICE = Object.values(DEVICES.columns).join();

const deviceIn = (row: Columns): Device => deviceOf(recordOf(DEVICES, row));

/** Those that are signed in first, in the order in which they came. */
export const listDevices: StoreFacade["listDevices"] = async () => {
  const cloud = await cloudClient();
  const devices = cloud.from("devices").select(DEVICE);
  const signedInFirst = devices.order("revoked_at", { ascending: false, nullsFirst: true });
  return (await rowsOf(signedInFirst.order("created_at"))).map(deviceIn);
};

export const getDevice: StoreFacade["getDevice"] = async (deviceId) => {
  if (!isUuid(deviceId)) return null;
  const cloud = await cloudClient();
  const row = await rowOf(cloud.from("devices").select(DEVICE).eq("id", deviceId).maybeSingle());
  return row && deviceIn(row);
};

export const registerDevice: StoreFacade["registerDevice"] = async (name, platform) => {
  const cloud = await cloudClient();
  const device = { device_name: cleanDeviceName(name) || "Computer", device_platform: platform };
  return String(await rowOf(cloud.rpc("register_device", device)));
};

export const claimDevice: StoreFacade["claimDevice"] = async (deviceId, before) => {
  const cloud = await cloudClient();
  await mustSucceed(cloud.rpc("claim_device", { device: deviceId, before }));
};

export const revokeDevice: StoreFacade["revokeDevice"] = async (deviceId) => {
  checkComputer(deviceId);
  const cloud = await cloudClient();
  await mustSucceed(cloud.rpc("revoke_device", { device: deviceId }));
};

async function changeSignedIn(deviceId: string, columns: Columns): Promise<void> {
  const cloud = await cloudClient();
  const changed = cloud.from("devices").update(columns).eq("id", deviceId).is("revoked_at", null);
  if (!(await rowOf(changed.select("id").maybeSingle()))) {
    throw new Error("That computer isn't signed in to Tavrenly.");
  }
}

export const renameDevice: StoreFacade["renameDevice"] = async (deviceId, name) => {
  checkComputer(deviceId);
  const clean = cleanDeviceName(name);
  if (!clean) throw new Error("Give the computer a name");
  await changeSignedIn(deviceId, { name: clean });
};

export const setDefaultDevice: StoreFacade["setDefaultDevice"] = async (deviceId) => {
  checkComputer(deviceId);
  await changeSignedIn(deviceId, { is_default: true });
};

async function change(deviceId: string, columns: Columns): Promise<void> {
  if (!isUuid(deviceId) || Object.keys(columns).length === 0) return;
  const cloud = await cloudClient();
  await mustSucceed(cloud.from("devices").update(columns).eq("id", deviceId));
}

export const updateDeviceRow: StoreFacade["updateDeviceRow"] = (deviceId, patch) =>
  change(deviceId, { ...deviceChange(patch), ...(patch.lastSeen && { last_seen_at: serviceTime() }) });

export const saveDeviceTools: StoreFacade["saveDeviceTools"] = (deviceId, tools) =>
  change(deviceId, { agents: reportedTools(tools), checked_at: serviceTime() });

export const getTaskNoteDisplays: StoreFacade["getTaskNoteDisplays"] = async (deviceId) => {
  const cloud = await cloudClient();
  const devices = cloud.from("devices").select("note_displays").eq("id", deviceId);
  const row = await rowOf(devices.is("revoked_at", null).maybeSingle());
  return withTime(noteDisplaysOf(row?.note_displays), (there) => new Date(timeHere(there)).toISOString());
};

export const saveTaskNoteDisplays: StoreFacade["saveTaskNoteDisplays"] = (deviceId, displays) =>
  change(deviceId, { note_displays: withTime(displays, serviceTime) });

/** Agents on other computers go by how old it is. */
const withTime = <Info extends DisplayInfo | null>(info: Info, timeOf: (time: number) => string): Info =>
  info && { ...info, updatedAt: timeOf(Date.parse(info.updatedAt)) };
