import { momentOf, toStamp } from "./dates.ts";
import { isLiveSession } from "./sessions.ts";
import { oneLine } from "./text.ts";
import type { Translator } from "./translate.ts";
import type { Device, Session } from "./types.ts";

type Terminal = { value: string; label: string };

/** The programs that agents' terminals can open in, by the name that Node has for the system. */
const TERMINALS: Readonly<Record<string, readonly Terminal[]>> = /* not translated */ {
  win32: [
    { value: "wt", label: "Windows Terminal" },
    { value: "cmd", label: "Command Prompt" },
  ],
  darwin: [
    { value: "terminal", label: "Terminal" },
    { value: "iterm", label: "iTerm" },
  ],
};

/** What there is to choose from on a system. */
export const terminalsOn = (platform: string): readonly Terminal[] =>
  Object.hasOwn(TERMINALS, platform) ? TERMINALS[platform]! : [];

export const isTerminal = (setting: unknown): setting is string =>
  Object.values(TERMINALS).some((all) => all.some(({ value }) => value === setting));

/** Any other setting opens the first. Where there is no choice, it is the system's own. */
export function terminalName(setting: string, platform: string): string {
  const terminals = terminalsOn(platform);
  const chosen = terminals.find(({ value }) => value === setting) ?? terminals[0];
  return chosen?.label ?? "the default terminal";
}

const ONLINE_MS = 120_000;

export function deviceOnline(
  device: Pick<Device, "lastSeenAt"> & Partial<Pick<Device, "revokedAt">>,
  now = Date.now(),
): boolean {
  return !device.revokedAt && device.lastSeenAt !== null && now - Date.parse(device.lastSeenAt) < ONLINE_MS;
}

/** One of the user's other computers that gives no sign of life, or was signed out. */
export type ComputerOff = Pick<Device, "id" | "name" | "lastSeenAt"> & {
  /** As of when, in milliseconds: a page that stayed open doesn't count on. */
  readAt: number;
};

/** The one of these computers that the session's agent needs to go on. One in the cloud needs none. */
export function computerNeeded<Computer extends Pick<Device, "id">>(
  session: Pick<Session, "status" | "surface" | "deviceId">,
  computers: readonly Computer[],
): Computer | null {
  if (!isLiveSession(session) || session.surface === "cloud") return null;
  return computers.find(({ id }) => id === session.deviceId) ?? null;
}

/**
 * For what is drawn of agents' work. A live session has no end, unless its computer is off: then it went on, as far as
 * anybody knows, until that was last seen.
 */
export function asFarAsKnown(session: Session, off: readonly ComputerOff[]): Session {
  const seenAt = computerNeeded(session, off)?.lastSeenAt;
  if (!seenAt) return session;
  const until = Math.max(Date.parse(seenAt), momentOf(session.startedAt));
  return { ...session, endedAt: toStamp(new Date(until)) };
}

/** For narrow places. */
export const offText = ({ name }: Pick<Device, "name">, t: Translator) => `${name}${t(" · offline")}`;

const PLATFORMS: Record<string, string> = {
  windows: "Windows",
  win32: "Windows",
  macos: "macOS",
  darwin: "macOS",
  linux: "Linux",
};

export const platformName = (id: string) => (Object.hasOwn(PLATFORMS, id) ? PLATFORMS[id]! : id);

const APP_VERSION = /^\d{1,6}(\.\d{1,6}){0,3}([-+][A-Za-z0-9.+-]{1,32})?$/;

export function appVersionOk(text: string): boolean {
  return text.length <= 40 && APP_VERSION.test(text);
}

export function cleanDeviceName(name: string): string {
  return oneLine(name, 80);
}
