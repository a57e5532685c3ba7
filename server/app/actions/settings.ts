import { isTime } from "../../domain/dates.ts";
import { SETTING_KEYS } from "../../domain/settings.ts";
import type { ActionResult, Settings } from "../../domain/types.ts";
import { editPreferences, type PreferenceEdit } from "../../plan/preferences.ts";
import { store } from "../../store/facade.ts";
import { refreshAndAnswer, refuse, refuseFor } from "./guard.ts";

const isWorkDay = (day: unknown) => Number.isInteger(day) && Number(day) >= 1 && Number(day) <= 7;

const aTime = (value: unknown) => (isTime(value) ? null : "Enter a time like 09:00.");

/** What is wrong with a setting's new value; null when nothing is. */
const PROBLEMS: Record<keyof Settings, (value: unknown) => string | null> = {
  workStart: aTime,
  workEnd: aTime,
  lunchStart: aTime,
  lunchEnd: aTime,
  workDays: (value) => (Array.isArray(value) && value.every(isWorkDay) ? null : "Pick the work days."),
};

export async function updateSettingsAction(patch: Partial<Settings>): Promise<ActionResult> {
  for (const name of SETTING_KEYS) {
    const problem = patch[name] === undefined ? null : PROBLEMS[name](patch[name]);
    if (problem) return refuse(problem);
  }
  await store.setSettings(patch);
  return refreshAndAnswer();
}

export async function savePreferencesAction(edits: PreferenceEdit): Promise<ActionResult> {
  try {
    await editPreferences(edits, "you");
  } catch (failure) {
    return refuseFor(failure);
  }
  return refreshAndAnswer();
}
