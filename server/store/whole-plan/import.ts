import { existsSync } from "node:fs";
import { activeDevice } from "../../account/connection.ts";
import { boundUnder, forgetAll, taskKey } from "../../device/bindings.ts";
import { isTime, nowStamp } from "../../domain/dates.ts";
import { cleanPreference, cleanTopic, MAX_PREFERENCES } from "../../domain/preferences.ts";
import { cloudClient, mustSucceed, rowsOf } from "../cloud/frame.ts";
import { localDbPath } from "../local/db.ts";
import { settingsOfDevice } from "../local/migrate.ts";
import { importedPlan } from "../records/imported.ts";
import type { NewIds, PlanRows } from "../records/plan.ts";
import type { Columns } from "../records/table.ts";
import { stampOr } from "../records/values.ts";
import { accountSummary, oneByOne, replaceAccount } from "./account-copies.ts";
import { fillAccount } from "./fill-account.ts";
import { legacyRows } from "./legacy.ts";

/** Moves the plan of this computer's file into an account without projects and tasks. The file stays as it is. */
export const importLegacy = () =>
  oneByOne(async () => {
    const present = await accountSummary();
    if (present.projects + present.tasks > 0) {
      throw new Error("Your account already has projects or tasks. Importing works on an empty account.");
    }
    if (!existsSync(localDbPath())) throw new Error("There is no local Tavrenly data on this computer.");
    const { plan: rows, settings, preferences } = legacyRows();
    const now = nowStamp();
    const plan = importedPlan(rows, { deviceId: (await activeDevice()).deviceId, now });
    const ids = await replaceAccount("empty", async () => {
      const ids = await fillAccount(plan);
      await addSettings(settings);
      await addPreferences(preferences, now);
      bindAnew(rows, ids, settings);
      return ids;
    });
    return { areas: ids.areas.size, projects: ids.projects.size, tasks: ids.tasks.size };
  });

type Settings = ReadonlyMap<string, unknown>;

async function addSettings(settings: Settings): Promise<void> {
  const days = settings.get("workDays");
  const kept = ["workStart", "workEnd", "lunchStart", "lunchEnd"].filter((key) => isTime(settings.get(key)));
  if (Array.isArray(days) && days.length <= 7) kept.push("workDays");
  if (kept.length === 0) return;
  const cloud = await cloudClient();
  const rows = kept.map((key) => ({ key, value: settings.get(key) }));
  await mustSucceed(cloud.from("settings").upsert(rows, { onConflict: "user_id,key" }));
}

/** Those that the account lacks, as long as there is room. */
async function addPreferences(preferences: Columns[], now: string): Promise<void> {
  const cloud = await cloudClient();
  const there = await rowsOf(cloud.from("preferences").select("text"));
  const texts = new Set(there.map(({ text }) => String(text).toLowerCase()));
  const room = Math.max(0, MAX_PREFERENCES - texts.size);
  const added = preferences.flatMap((row) => {
    const [topic, text] = [cleanTopic(row.topic), cleanPreference(row.text)];
    if (!topic || !text || texts.has(text.toLowerCase())) return [];
    texts.add(text.toLowerCase());
    return {
      topic,
      text,
      source: row.source === "agent" ? "agent" : "you",
      updated_at: stampOr(now)(row.updated_at),
    };
  });
  if (room === 0 || added.length === 0) return;
  await mustSucceed(cloud.from("preferences").insert(added.slice(0, room)));
}

/** Folders on this computer belong to the account's records from now on. Those of an old file stand in its rows. */
function bindAnew({ areas, projects, tasks }: PlanRows, ids: NewIds, settings: Settings): void {
  const foldersIn = (rows: Columns[], key: (id: unknown) => string) =>
    Object.fromEntries(
      rows.flatMap(({ id, folder }) => {
        const path = typeof folder === "string" && folder.trim();
        return path ? [[key(id), path]] : [];
      }),
    );
  const own = {
    folders: foldersIn(projects, String),
    taskFolders: foldersIn(tasks, (id) => taskKey("local", Number(id))),
  };
  const idsOf = (rows: Columns[]) => rows.map(({ id }) => String(id));
  forgetAll("local", idsOf(projects), idsOf(areas), {
    ...settingsOfDevice(settings),
    ...boundUnder(ids, "local", own),
  });
}
