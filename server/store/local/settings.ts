import { nowStamp } from "../../domain/dates.ts";
import { readJson } from "../../domain/json.ts";
import { byTopic, cleanPreference, preferenceOf } from "../../domain/preferences.ts";
import { DEFAULT_SETTINGS, SETTING_KEYS } from "../../domain/settings.ts";
import type { Preference, Settings } from "../../domain/types.ts";
import type { PreferenceInput, PreferencePatch } from "../contract.ts";
import { updateRow } from "./core.ts";
import { db, tx } from "./db.ts";

export function getSettings(): Settings {
  const settings: Record<string, unknown> = { ...DEFAULT_SETTINGS };
  for (const { key, value } of db().all<{ key: string; value: string }>("SELECT key, value FROM settings")) {
    if (Object.hasOwn(DEFAULT_SETTINGS, key)) settings[key] = readJson(value) ?? settings[key];
  }
  return settings as Settings;
}

/** A setting given as null goes back to its default. */
export function setSettings(patch: Partial<Settings>): void {
  tx(() => {
    for (const key of SETTING_KEYS) {
      if (patch[key] === undefined) continue;
      db().run("INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)", key, JSON.stringify(patch[key]));
    }
  });
}

type PreferenceRow = Parameters<typeof preferenceOf>[0];

const PREFERENCES = "SELECT id, topic, text, source, updated_at FROM preferences";

export function listPreferences(): Preference[] {
  return db()
    .all<PreferenceRow>(`${PREFERENCES} ORDER BY id`)
    .map(preferenceOf)
    .filter((preference) => preference !== null)
    .sort(byTopic);
}

function getPreference(preferenceId: number): Preference | null {
  const row = db().one<PreferenceRow>(`${PREFERENCES} WHERE id = ?`, preferenceId);
  return row ? preferenceOf(row) : null;
}

export function addPreference({ topic, text, source }: PreferenceInput): Preference | null {
  const row = { topic, text: cleanPreference(text), source, updated_at: nowStamp() };
  return getPreference(db().insert("preferences", row));
}

export function updatePreference(
  preferenceId: number,
  { topic, text, source }: PreferencePatch,
): Preference | null {
  updateRow("preferences", preferenceId, {
    source,
    updated_at: nowStamp(),
    ...(topic && { topic }),
    ...(text !== undefined && { text: cleanPreference(text) }),
  });
  return getPreference(preferenceId);
}

export function deletePreference(preferenceId: number): boolean {
  return db().run("DELETE FROM preferences WHERE id = ?", preferenceId).changes > 0;
}
