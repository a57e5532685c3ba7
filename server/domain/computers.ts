import { oneLine } from "./text.ts";
import type { Device } from "./types.ts";

/** The programs that agents' terminals can open in. */
export const TERMINALS: Readonly<Record<string, string>> = /* not translated */ {
  wt: "Windows Terminal",
  cmd: "Command Prompt",
};

/** Any other setting opens the first. */
export const terminalName = (setting: string): string =>
  (Object.hasOwn(TERMINALS, setting) && TERMINALS[setting]) || TERMINALS.wt!;

const ONLINE_MS = 120_000;

export function deviceOnline(device: Device, now = Date.now()): boolean {
  return !device.revokedAt && device.lastSeenAt !== null && now - Date.parse(device.lastSeenAt) < ONLINE_MS;
}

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
