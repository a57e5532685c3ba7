import { readJson } from "../../domain/json.ts";
import { byTopic, preferenceOf } from "../../domain/preferences.ts";
import { SETTING_KEYS, settingsOf } from "../../domain/settings.ts";
import type { Preference, Settings } from "../../domain/types.ts";
import type { PreferenceInput, PreferencePatch } from "../contract.ts";
import { preferenceColumns } from "../records/preference.ts";
import type { Columns } from "../records/table.ts";
import { db, tx } from "./db.ts";
import { checkSeen, insertRow, updateRow } from "./rows.ts";
import type { Value } from "./sqlite.ts";

export function getSettings(): Settings {
  const rows = db().all<{ key: string; value: string }>("SELECT key, value FROM settings");
  return settingsOf(rows.map(({ key, value }) => ({ key, value: readJson(value) })));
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

const preferences = (rest: string, ...values: Value[]) =>
  db()
    .all<Columns>(`SELECT * FROM preferences ${rest}`, ...values)
    .map(preferenceOf)
    .filter((preference) => preference !== null);

export const listPreferences = (): Preference[] => preferences("ORDER BY id").sort(byTopic);

const getPreference = (preferenceId: number) => preferences("WHERE id = ?", preferenceId)[0] ?? null;

export function addPreference(input: PreferenceInput): Preference | null {
  return getPreference(insertRow("preferences", { topic: input.topic, ...preferenceColumns(input) }));
}

export function updatePreference(
  preferenceId: number,
  patch: PreferencePatch,
  seen?: Pick<Preference, "text">,
): Preference | null {
  return tx(() => {
    if (seen) checkSeen(getPreference(preferenceId) ?? undefined, seen);
    updateRow("preferences", preferenceId, preferenceColumns(patch));
    return getPreference(preferenceId);
  });
}

export function deletePreference(preferenceId: number): boolean {
  return db().run("DELETE FROM preferences WHERE id = ?", preferenceId).changes > 0;
}
