import { byTopic, preferenceOf } from "../../domain/preferences.ts";
import { SETTING_KEYS, settingsOf } from "../../domain/settings.ts";
import type { StoreFacade } from "../contract.ts";
import { preferenceColumns } from "../records/preference.ts";
import { cloudClient, mustSucceed, rowsOf } from "./frame.ts";
import { allPages } from "./lists.ts";
import type { Changes } from "./together.ts";

export const getSettings: StoreFacade["getSettings"] = async () => {
  const cloud = await cloudClient();
  const rows = await allPages(() => cloud.from("settings").select("key, value").order("key"));
  return settingsOf(rows.map(({ key, value }) => ({ key: String(key), value })));
};

/** A setting given as null goes back to its default. */
export const setSettings: StoreFacade["setSettings"] = async (patch) => {
  const given = SETTING_KEYS.filter((key) => patch[key] !== undefined);
  const cleared = given.filter((key) => patch[key] === null);
  const rows = given.filter((key) => patch[key] !== null).map((key) => ({ key, value: patch[key] }));
  if (given.length === 0) return;
  const cloud = await cloudClient();
  if (rows.length > 0) {
    await mustSucceed(cloud.from("settings").upsert(rows, { onConflict: "user_id,key" }));
  }
  if (cleared.length > 0) await mustSucceed(cloud.from("settings").delete().in("key", cleared));
};

const PREFERENCE = "id, topic, text, source, updated_at";

export const listPreferences: StoreFacade["listPreferences"] = async () => {
  const cloud = await cloudClient();
  const rows = await rowsOf(cloud.from("preferences").select(PREFERENCE).order("id"));
  return rows
    .map(preferenceOf)
    .filter((preference) => preference !== null)
    .sort(byTopic);
};

export const changes = {
  addPreference: async (_shared, input) => ({
    steps: [{ table: "preferences", add: { topic: input.topic, ...preferenceColumns(input) }, whole: true }],
    answer: ([[row]]) => preferenceOf(row!),
  }),

  updatePreference: async (_shared, id, patch, seen) => ({
    steps: [
      {
        table: "preferences",
        set: preferenceColumns(patch),
        where: { id, ...seen },
        whole: true,
        ...(seen && { must: true }),
      },
    ],
    answer: ([[row]]) => (row ? preferenceOf(row) : null),
  }),

  deletePreference: async (_shared, id) => ({
    steps: [{ table: "preferences", remove: { id } }],
    answer: ([rows]) => rows!.length > 0,
  }),
} satisfies Partial<Changes>;
