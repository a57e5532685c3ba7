import { expect, test } from "vitest";
import { DEFAULT_SETTINGS } from "../../domain/settings.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { db } from "./db.ts";
import { getSettings, setSettings } from "./settings.ts";

test("a damaged setting has its default", () => {
  freshStart();
  setSettings({ workStart: "08:00", workDays: [1, 2] });
  db().run("UPDATE settings SET value = '[1,' WHERE key = 'workDays'");
  expect(getSettings()).toEqual({ ...DEFAULT_SETTINGS, workStart: "08:00" });
});
