import { TOOL_NAME } from "./agents.ts";
import { deviceOnline } from "./computers.ts";
import { createTranslator, listOf } from "./translate.ts";
import type { Agent, Device } from "./types.ts";

export const MAX_NEEDS = 10;

/** What two names of a tool share, however they are written. Claude puts its address before its connectors' names. */
export function needKey(name: string): string {
  return name
    .toLowerCase()
    .replace(/^claude\.?ai[ _]/, "")
    .replace(/[^a-z0-9]/g, "");
}

export function cleanNeeds(names: readonly string[]): string[] {
  const needs = new Map<string, string>();
  for (const name of names) {
    const need = name
      .replace(/\s+/g, " ")
      .trim()
      .replace(/^claude\.ai /i, "");
    const key = needKey(need);
    if (key && TOOL_NAME.test(need) && !needs.has(key)) needs.set(key, need);
  }
  return [...needs.values()].slice(0, MAX_NEEDS);
}

/** The tools a computer reports for an agent. Null when it has reported none yet. */
export function toolsOn(device: Device, agent: Agent): string[] | null {
  const extras = device.agents[agent].extras;
  return extras ? [...extras.mcp, ...(extras.account ?? []), ...extras.plugins] : null;
}

export function missingFrom(needs: readonly string[], tools: readonly string[] | null | undefined): string[] {
  const there = new Set(tools?.map(needKey));
  return needs.filter((need) => !there.has(needKey(need)));
}

export function missingOn(needs: readonly string[], device: Device, agent: Agent): string[] {
  return missingFrom(needs, toolsOn(device, agent));
}

/** The names for a sentence that is written in English. */
export const needList = (names: readonly string[]): string => listOf(names, createTranslator("en"));

/** The computer that should run a task with these needs: the one asked for, else the default one, if online. */
export function deviceWithNeeds(
  needs: readonly string[],
  agent: Agent,
  devices: readonly Device[],
  askedFor: string | null = null,
  leftOut: string | null = null,
  now: number = Date.now(),
): Device | null {
  const rank = (device: Device) => (device.id === askedFor ? 0 : device.isDefault ? 1 : 2);
  const able = devices
    .filter((device) => !device.revokedAt && device.remoteStart !== "off" && device.id !== leftOut)
    .filter((device) => missingOn(needs, device, agent).length === 0)
    .sort((a, b) => rank(a) - rank(b));
  return able.find((device) => deviceOnline(device, now)) ?? able[0] ?? null;
}
