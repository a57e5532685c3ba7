import { isSetting, SETTING_KEYS } from "../../domain/settings.ts";
import type { ActionResult, Settings } from "../../domain/types.ts";
import { editPreferences, type PreferenceEdit } from "../../plan/preferences.ts";
import { store } from "../../store/facade.ts";
import { refreshAndAnswer, refuse, refuseFor } from "./guard.ts";

export async function updateSettingsAction(patch: Partial<Settings>): Promise<ActionResult> {
  for (const name of SETTING_KEYS) {
    if (patch[name] === undefined || isSetting(name, patch[name])) continue;
    return refuse(name === "workDays" ? "Pick the work days." : "Enter a time like 09:00.");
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
