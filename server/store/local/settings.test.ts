import { beforeEach, expect, test } from "vitest";
import { DEFAULT_SETTINGS } from "../../domain/settings.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { db } from "./db.ts";
import {
  addPreference,
  deletePreference,
  getSettings,
  listPreferences,
  setSettings,
  updatePreference,
} from "./settings.ts";

beforeEach(() => {
  freshStart();
});

test("a setting that isn't stored, is cleared or is damaged has its default", () => {
  expect(getSettings()).toEqual(DEFAULT_SETTINGS);
  setSettings({ workStart: "08:00", workDays: [1, 2], terminal: "cmd" } as Parameters<typeof setSettings>[0]);
  expect(getSettings()).toEqual({ ...DEFAULT_SETTINGS, workStart: "08:00", workDays: [1, 2] });
  setSettings({ workStart: null } as unknown as Parameters<typeof setSettings>[0]);
  db().run("UPDATE settings SET value = '[1,' WHERE key = 'workDays'");
  expect(getSettings()).toEqual(DEFAULT_SETTINGS);
  expect(db().all("SELECT key FROM settings WHERE key = 'terminal'")).toEqual([]);
});

test("preferences are listed by topic, the suggested ones first, and blank ones not at all", () => {
  for (const { id } of listPreferences()) deletePreference(id);
  const add = (topic: string, text: string) => addPreference({ topic, text, source: "you" });
  const own = add("Zebra", "Stripes");
  const first = add("Writing tasks", "  Short\n titles ");
  expect(add("Zebra", "  ")).toBeNull();
  expect(listPreferences()).toEqual([first, own]);
  expect(first).toMatchObject({ topic: "Writing tasks", text: "Short titles", source: "you" });

  expect(updatePreference(own!.id, { source: "agent" })).toMatchObject({ text: "Stripes", source: "agent" });
  expect(updatePreference(own!.id, { topic: "", text: "Dots", source: "you" })).toMatchObject({
    topic: "Zebra",
    text: "Dots",
  });
  expect(updatePreference(0, { source: "you" })).toBeNull();
  expect([deletePreference(own!.id), deletePreference(own!.id)]).toEqual([true, false]);
});
