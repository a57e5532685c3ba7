import { isTime } from "./dates.ts";
import type { Settings } from "./types.ts";

export const DEFAULT_SETTINGS: Settings = {
  workStart: "09:00",
  workEnd: "17:00",
  lunchStart: "12:30",
  lunchEnd: "13:30",
  workDays: [1, 2, 3, 4, 5],
};

export const SETTING_KEYS = Object.keys(DEFAULT_SETTINGS) as (keyof Settings)[];

const isWorkDay = (day: unknown) => Number.isInteger(day) && Number(day) >= 1 && Number(day) <= 7;

/** Whether the setting of this name may have this value. */
export const isSetting = (name: string, value: unknown): boolean =>
  name === "workDays"
    ? Array.isArray(value) && value.every(isWorkDay)
    : Object.hasOwn(DEFAULT_SETTINGS, name) && isTime(value);

/** The stored values over the defaults. Agents reach an account's rows without the planner: what can't be one is missing. */
export function settingsOf(stored: readonly { key: string; value: unknown }[]): Settings {
  const known = stored.filter(({ key, value }) => isSetting(key, value));
  return { ...DEFAULT_SETTINGS, ...Object.fromEntries(known.map(({ key, value }) => [key, value])) };
}
