import { isDeepStrictEqual } from "node:util";
import { authState, computerAccessProblem } from "../account/connection.ts";
import { newsOfEnd } from "../account/ended-sign-in.ts";
import { signOut } from "../account/sign-out.ts";
import { type DeviceConfig, deviceConfig, updateDevice } from "../device/config.ts";
import { cleanDeviceName } from "../domain/computers.ts";
import type { Device, OtherSession } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import { appVersion } from "../process/version.ts";
import { store } from "../store/facade.ts";
import { takeFolderRequests } from "./folder-requests.ts";
import { tellUntold } from "./from-elsewhere.ts";
import { takeLaunchRequests } from "./launch-requests.ts";
import { reportOtherSessions } from "./outside.ts";

const MINUTE = 60_000;

/** What an account last heard from this computer. */
type Sent = {
  /** The computer's id there. */
  deviceId: string;
  /** In milliseconds. */
  at: number;
  /** Its name there by then. */
  name: string;
  otherSessions: OtherSession[] | null;
};

const held = processWide("account-sync", () => ({ sent: null as Sent | null, isFolderFailureLogged: false }));

/**
 * Keeps this computer known to its account, and takes up what the account's other computers and agents ask of it. Answers
 * for how long, in milliseconds, only a change in the account can give it more to do.
 */
export async function syncThisDevice(): Promise<number> {
  if (MODE !== "desktop") return 0;
  const state = await authState();
  if (state?.aal !== "aal2" || (await computerAccessProblem())) return 0;
  const deviceId = await registered(deviceConfig(), state.sessionId);
  // A planner without an account doesn't carry the cloud's client.
  await (await import("../store/whole-plan/own-rows.ts")).claimOwnRows(deviceId);
  const now = Date.now();
  const sent = held.sent?.deviceId === deviceId ? held.sent : null;
  // A clock may go back.
  const isDue = !sent || Math.abs(now - sent.at) > MINUTE;
  if (isDue && !(await giveSignOfLife(deviceId, now, sent))) return 0;

  const isAllTold = await tellUntold();
  // What waits can run out, and what failed is tried again.
  let waits = true;
  try {
    waits = await takeFolderRequests(deviceId);
  } catch (failure) {
    if (!held.isFolderFailureLogged) console.error("[ombrisk] folder requests", failure);
    held.isFolderFailureLogged = true;
  }
  if (await takeLaunchRequests({ ...deviceConfig(), deviceId })) waits = true;
  return isAllTold && !waits ? held.sent!.at + MINUTE - now : 0;
}

/** This computer's id in the account. Each sign-in claims it again. */
async function registered(
  { deviceId, claimedSession }: DeviceConfig,
  signIn: string | null,
): Promise<string> {
  if (deviceId && (!signIn || signIn === claimedSession)) return deviceId;
  if (deviceId && (await isClaimed(deviceId))) {
    updateDevice({ claimedSession: signIn });
    return deviceId;
  }
  const id = await store.registerDevice(deviceConfig().name, "windows");
  updateDevice({ deviceId: id, claimedSession: signIn });
  return id;
}

/** What the database raises itself. */
const RAISED = "P0001";

/** False when the account knows the computer no more. Without an answer it may still do, and tasks are bound to it. */
async function isClaimed(deviceId: string): Promise<boolean> {
  try {
    await store.claimDevice(deviceId, deviceConfig().claimedSession);
    return true;
  } catch (failure) {
    if ((failure as { code?: string }).code === RAISED) return false;
    throw failure;
  }
}

/** False when the computer was signed out of the account from another one. */
async function giveSignOfLife(deviceId: string, now: number, sent: Sent | null): Promise<boolean> {
  const row = await store.getDevice(deviceId);
  if (!row || row.revokedAt) {
    await forgetThisDevice();
    return false;
  }
  // Whoever signed in with a copy of its data folder while this computer was off has its place now.
  if (!(await isClaimed(deviceId))) {
    updateDevice({ deviceId: null });
    return false;
  }
  const name = nameToSend(row, sent?.name);
  const { remoteStart, remoteCode } = deviceConfig();
  const otherSessions = await reportOtherSessions(now);
  const hasNews =
    otherSessions && !isDeepStrictEqual(otherSessions, sent?.otherSessions ?? row.otherSessions);
  await store.updateDeviceRow(deviceId, {
    lastSeen: true,
    name,
    remoteStart: remoteStart === row.remoteStart ? undefined : remoteStart,
    remoteCode: remoteCode === row.remoteCode ? undefined : remoteCode,
    appVersion: appVersion && appVersion !== row.appVersion ? appVersion : undefined,
    otherSessions: hasNews ? otherSessions : undefined,
  });
  held.sent = {
    ...{ deviceId, at: now, name: name ?? row.name },
    otherSessions: otherSessions ?? sent?.otherSessions ?? null,
  };
  return true;
}

/**
 * The computer can be renamed here and in the account. A name that isn't the one from `before` was given there and is
 * taken over; otherwise its own is sent, if that differs.
 */
function nameToSend(row: Device, before: string | undefined): string | undefined {
  const [there, here] = [cleanDeviceName(row.name), cleanDeviceName(deviceConfig().name)];
  if (there === here) return undefined;
  if (there && row.name !== before) {
    updateDevice({ name: there });
    return undefined;
  }
  return here || undefined;
}

/** The next sign-in gives it its place again. */
async function forgetThisDevice(): Promise<void> {
  await signOut();
  newsOfEnd().isUnread = true;
}
