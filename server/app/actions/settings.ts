import { isTime } from "../../domain/dates.ts";
import type { ActionResult, Settings } from "../../domain/types.ts";
import { editPreferences, type PreferenceEdit } from "../../plan/preferences.ts";
import { store } from "../../store/facade.ts";
import { errorText, refreshAndAnswer, refuse } from "./guard.ts";

export async function updateSettingsAction(patch: Partial<Settings>): Promise<ActionResult> {
  const { workDays, workStart, workEnd, lunchStart, lunchEnd } = patch;
  const times = [workStart, workEnd, lunchStart, lunchEnd].filter((time) => time !== undefined);
  if (!times.every(isTime)) {
    return refuse("Enter a time like 09:00.");
  }
  const isWorkDay = (day: unknown) => Number.isInteger(day) && Number(day) >= 1 && Number(day) <= 7;
  if (workDays !== undefined && !(Array.isArray(workDays) && workDays.every(isWorkDay))) {
    return refuse("Pick the work days.");
  }
  await store.setSettings(patch);
  return refreshAndAnswer();
}

export async function savePreferencesAction(edits: PreferenceEdit): Promise<ActionResult> {
  try {
    await editPreferences(edits, "you");
  } catch (failure) {
    return refuse(errorText(failure));
  }
  return refreshAndAnswer();
}
