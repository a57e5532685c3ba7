import type { Settings } from "./types.ts";

export const DEFAULT_SETTINGS: Settings = {
  workStart: "09:00",
  workEnd: "17:00",
  lunchStart: "12:30",
  lunchEnd: "13:30",
  workDays: [1, 2, 3, 4, 5],
};

export const SETTING_KEYS = Object.keys(DEFAULT_SETTINGS) as (keyof Settings)[];
