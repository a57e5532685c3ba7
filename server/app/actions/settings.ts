import { isSetting, SETTING_KEYS } from "../../domain/settings.ts";
import { withListChanges } from "../../domain/text-changes.ts";
import type { ActionResult, Settings } from "../../domain/types.ts";
import { editPreferences, type PreferenceEdit } from "../../plan/preferences.ts";
import { store } from "../../store/facade.ts";
import { refreshAndAnswer, refuse, refuseFor } from "./guard.ts";

/** `began` has the work days that the user saw when they chose others. */
export async function updateSettingsAction(
  patch: Partial<Settings>,
  began?: Pick<Settings, "workDays">,
): Promise<ActionResult> {
  for (const name of SETTING_KEYS) {
    if (patch[name] === undefined || isSetting(name, patch[name])) continue;
    return refuse(name === "workDays" ? "Pick the work days." : "Enter a time like 09:00.");
  }
  const { workDays } = patch;
  const joined =
    workDays &&
    isSetting("workDays", began?.workDays) &&
    withListChanges(workDays, began!.workDays, (await store.getSettings()).workDays).sort();
  await store.setSettings(joined ? { ...patch, workDays: joined } : patch);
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
