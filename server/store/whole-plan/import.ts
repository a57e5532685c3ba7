import { existsSync } from "node:fs";
import { activeDevice } from "../../account/connection.ts";
import { isSilence } from "../../account/silence.ts";
import { bindAlso, boundUnder, forgetAll, taskKey, unbind } from "../../device/bindings.ts";
import type { Bindings } from "../../device/config.ts";
import { isTime, nowStamp } from "../../domain/dates.ts";
import { cleanPreference, cleanTopic, MAX_PREFERENCES } from "../../domain/preferences.ts";
import { cloudClient, rowsOf } from "../cloud/frame.ts";
import { localDbPath } from "../local/db.ts";
import { settingsOfDevice } from "../local/migrate.ts";
import { noteWithoutId } from "../on-this-computer.ts";
import { importedPlan } from "../records/imported.ts";
import type { NewIds, PlanRows } from "../records/plan.ts";
import type { Columns } from "../records/table.ts";
import { stampOr } from "../records/values.ts";
import { accountSummary, oneByOne } from "./account-copies.ts";
import { bringFiles, withOwnFiles, withoutAgents } from "./crossing.ts";
import { sendPlan } from "./fill-account.ts";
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
    const { deviceId } = await activeDevice();
    const { plan, files } = withOwnFiles(withoutAgents(importedPlan(rows, { deviceId, now }), now));
    const { ids, takeIn } = await sendPlan(plan, {
      settings: keptSettings(settings),
      preferences: await newPreferences(preferences, now),
    });
    const bindings = bindingsFor(rows, ids);
    // All before the plan is there, so that it has them also when the answer gets lost.
    const dropFiles = bringFiles(files, ids.sessions);
    try {
      noteWithoutId(deviceId);
      bindAlso(bindings);
      await takeIn("empty", { onlyIfEmpty: true });
    } catch (failure) {
      // Without an answer the plan may be there all the same.
      if (!isSilence(failure)) {
        dropFiles();
        unbind(bindings);
      }
      throw failure;
    }
    // It may have been given its id while the plan was on its way.
    noteWithoutId(deviceId);
    const idsOf = (table: Columns[]) => table.map(({ id }) => String(id));
    forgetAll("local", idsOf(rows.projects), idsOf(rows.areas), settingsOfDevice(settings));
    return { areas: ids.areas.size, projects: ids.projects.size, tasks: ids.tasks.size };
  });

type Settings = ReadonlyMap<string, unknown>;

function keptSettings(settings: Settings): Columns[] {
  const days = settings.get("workDays");
  const kept = ["workStart", "workEnd", "lunchStart", "lunchEnd"].filter((key) => isTime(settings.get(key)));
  if (Array.isArray(days) && days.length <= 7) kept.push("workDays");
  return kept.map((key) => ({ key, value: settings.get(key) }));
}

/** Those that the account lacks, as long as there is room. */
async function newPreferences(preferences: Columns[], now: string): Promise<Columns[]> {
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
  return added.slice(0, room);
}

/** The folders on this computer, for the account's records. Those of an old file stand in its rows. */
function bindingsFor({ projects, tasks }: PlanRows, ids: NewIds): Bindings {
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
  return boundUnder(ids, "local", own);
}
