import { existsSync, readdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import {
  beginReplacing,
  bringBackForCopy,
  forgetAll,
  keepForCopy,
  keepOnlyCopies,
} from "../../device/bindings.ts";
import { type Bindings, deviceConfig } from "../../device/config.ts";
import { removeDiffFiles } from "../../device/diffs.ts";
import { removeImageFiles } from "../../device/images.ts";
import { removeFile, removeLeftovers } from "../../device/protected-files.ts";
import type { DataCopy, DataSummary, Settings } from "../../domain/types.ts";
import type { NamedFiles } from "../on-this-computer.ts";
import { LATER_TABLES, PLAN_TABLES, type PlanRows } from "../records/plan.ts";
import type { Columns } from "../records/table.ts";
import { db, localDbPath, planNumber, settleReplacing } from "./db.ts";
import { fileStamp } from "./migrate.ts";
import { namedIn, namedInNone } from "./named-files.ts";
import { seedLocal } from "./seed.ts";
import { setSettings } from "./settings.ts";
import { Connection, isBusy } from "./sqlite.ts";
import { stored, storePlan } from "./stored.ts";

const KEPT_COPIES = 10;

const COPY_NAME = /^ombrisk-before-(sample|empty|restore)-(\d{8}-\d{6})(?:-(\d{1,3}))?\.db$/;

/** Also those that the planner never lists, or that a person made: they can be put back by hand. */
const IS_A_PLAN = /ombrisk.*\.db(?!-)/;

const GONE = "That copy isn't there any more.";
const HOLLOW = "That copy is empty or damaged. Your plan stays as it is.";

/** Newest first, each by its file's name. A copy that can't be read is left out, but not deleted. */
export function localCopies(): DataCopy[] {
  let names: string[];
  try {
    names = copyNames();
  } catch {
    return [];
  }
  return names.flatMap((id) => {
    const [, reason, time] = COPY_NAME.exec(id)!;
    const at = time!.replace(/(....)(..)(..)-(..)(..)(..)/, "$1-$2-$3T$4:$5:$6");
    let copy: Connection | undefined;
    try {
      copy = new Connection(join(folder(), id), { readonly: true });
      return [{ id, at, reason: reason as DataCopy["reason"], ...countsIn(copy) }];
    } catch {
      return [];
    } finally {
      copy?.close();
    }
  });
}

export function localSummary(): DataSummary {
  return countsIn(db());
}

/** Fails while another program writes to the file: whoever tries again then makes only one copy. */
function writable(): Connection {
  const connection = db();
  connection.transaction(() => {});
  return connection;
}

/** Starts over with the sample plan or with nothing but the areas. The present plan stays as a copy. */
export function resetLocal(mode: "sample" | "empty"): void {
  const connection = writable();
  makeLocalCopy(connection, mode);
  replacePlan(connection, () => seedLocal(connection, mode));
}

/** Brings a copy's plan back, with its folders on this computer. The present plan stays as a copy. */
export function restoreLocal(id: string): void {
  if (!copyNames().includes(id)) throw new Error(GONE);
  if (!holdsPlan(join(folder(), id))) throw new Error(HOLLOW);
  const connection = writable();
  makeLocalCopy(connection, "restore", id);
  connection.run("ATTACH ? AS kept", join(folder(), id));
  try {
    const fill = () => {
      for (const table of PLAN_TABLES) bringBack(connection, table);
    };
    replacePlan(connection, fill, { copyId: id });
  } finally {
    connection.run("DETACH kept");
  }
}

/** What comes to this computer from an account. */
export type Arrival = {
  plan: PlanRows;
  bindings: Bindings;
  settings: Partial<Settings>;
  preferences: Columns[];
};

/** Puts an account's plan in the place of this computer's, which stays as a file beside it. */
export function takeIn({ plan, bindings, settings, preferences }: Arrival): void {
  const connection = writable();
  const { projects, tasks, events } = countsIn(connection);
  const isWorthKeeping = projects + tasks + events > 0 || connection.one("SELECT 1 FROM preferences");
  if (isWorthKeeping) connection.copyTo(join(folder(), freeName("move")));
  const fill = () => {
    storePlan(connection, plan);
    setSettings(settings);
    connection.run("DELETE FROM preferences");
    for (const preference of preferences) connection.insert("preferences", stored(preference));
  };
  replacePlan(connection, fill, { bindings });
}

/**
 * The plan goes together with its folders on this computer, which stand in another file. They change first and come
 * back when storing the new plan fails, or is cut off.
 */
function replacePlan(
  connection: Connection,
  fill: () => void,
  { copyId, bindings }: { copyId?: string; bindings?: Bindings } = {},
): void {
  const ids = planIds(connection);
  beginReplacing(planNumber());
  try {
    forgetAll("local", ids.projects, ids.areas, bindings);
    if (copyId) bringBackForCopy(copyId);
    connection.transaction(() => {
      clearPlan(connection);
      fill();
    });
  } finally {
    settleReplacing(connection);
  }
}

/** No copy is made of an empty plan: one without data, or without a table, has lost them since. */
function holdsPlan(path: string): boolean {
  const copy = new Connection(path, { readonly: true });
  try {
    if (copy.one<{ quick_check: string }>("PRAGMA quick_check(1)")?.quick_check !== "ok") return false;
    const tables = copy.all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table'");
    const expected = PLAN_TABLES.filter((table) => !LATER_TABLES.includes(table));
    if (!expected.every((table) => tables.some(({ name }) => name === table))) return false;
    const { projects, tasks, events } = countsIn(copy);
    return projects + tasks + events > 0;
  } catch (failure) {
    if (isBusy(failure)) throw failure;
    // SQLite says so in words of its own when a part of the file is gone.
    return false;
  } finally {
    copy.close();
  }
}

export function deleteLocalCopy(id: string): void {
  if (!COPY_NAME.test(id)) throw new Error(GONE);
  if (copyNames().includes(id)) removeFilesOf([id]);
  removeFile(join(folder(), id));
  keepOnlyCopies(copyNames());
}

/** Removes images and diffs that nothing names any more once these copies are gone. */
function removeFilesOf(ids: string[]): void {
  const { userId, hasOwnFiles } = deviceConfig();
  // Nobody knows here what an account names.
  if (userId && !hasOwnFiles) return;
  try {
    for (const [at, id] of ids.entries()) {
      const named = namedIn(join(folder(), id));
      // What several of them name goes with the last one, and only once.
      const others = plansBeside(ids.slice(0, at + 1));
      const { images, sessions, patches } = namedInNone([localDbPath(), ...others], named);
      removeImageFiles(images);
      // An account whose plan has moved here has the same sessions, and goes on with them.
      removeDiffFiles(userId ? [] : sessions, patches);
    }
  } catch (failure) {
    // One that can't be read may name any of them.
    console.error("[ombrisk] the images and diffs of old copies stay", failure);
  }
}

/** What no copy names of a deleted task's files. The others go with the last copy that does. */
export function inNoCopy(files: NamedFiles, taskId: number): NamedFiles {
  try {
    return namedInNone(plansBeside(), files, taskId);
  } catch (failure) {
    console.error("[ombrisk] the images and diffs of a deleted task stay", failure);
    return { images: [], sessions: [], patches: [] };
  }
}

function plansBeside(except: string[] = []): string[] {
  const others = [basename(localDbPath()), ...except];
  const names = readdirSync(folder()).filter((name) => IS_A_PLAN.test(name) && !others.includes(name));
  return names.map((name) => join(folder(), name));
}

/** Copies the plan unless it is empty. `spared` isn't pushed out by it. */
function makeLocalCopy(connection: Connection, reason: DataCopy["reason"], spared?: string): void {
  const { projects, tasks, events } = countsIn(connection);
  if (projects + tasks + events === 0) return;
  const id = freeName(reason);
  const ids = planIds(connection);
  // A copy without its folders would look whole.
  keepForCopy(id, ids.projects, ids.areas);
  connection.copyTo(join(folder(), id));

  const pushedOut = copyNames()
    .slice(KEPT_COPIES)
    .filter((name) => name !== spared);
  if (pushedOut.length > 0) removeFilesOf(pushedOut);
  removeLeftovers(pushedOut.map((name) => join(folder(), name)));
  keepOnlyCopies(copyNames());
}

/**
 * The name of a file for the plan as it is now. Where the clock was set back it goes on from the newest copy's: the new
 * one would count as the oldest, and the next one push it out.
 */
function freeName(before: string): string {
  const now = fileStamp();
  const [, , newest = "", number = "1"] = COPY_NAME.exec(copyNames()[0] ?? "") ?? [];
  let [time, count] = newest < now ? [now, 1] : [newest, Number(number) + 1];
  const named = () => `ombrisk-before-${before}-${time}${count === 1 ? "" : `-${count}`}.db`;
  while (existsSync(join(folder(), named()))) count++;
  return named();
}

function folder(): string {
  return dirname(localDbPath());
}

/** Newest first. */
function copyNames(): string[] {
  const order = (name: string) => {
    const [, , time, number = "0"] = COPY_NAME.exec(name)!;
    return time + number.padStart(3, "0");
  };
  return readdirSync(folder())
    .filter((name) => COPY_NAME.test(name))
    .sort((a, b) => (order(a) < order(b) ? 1 : -1));
}

function countsIn(connection: Connection): DataSummary {
  return connection.one<DataSummary>(`SELECT
    (SELECT count(*) FROM areas) AS areas,
    (SELECT count(*) FROM projects) AS projects,
    (SELECT count(*) FROM tasks) AS tasks,
    (SELECT count(*) FROM events) AS events`)!;
}

function planIds(connection: Connection): { projects: string[]; areas: string[] } {
  const idsOf = (table: string) =>
    connection.all<{ id: string }>(`SELECT id FROM ${table}`).map((row) => row.id);
  return { projects: idsOf("projects"), areas: idsOf("areas") };
}

function clearPlan(connection: Connection): void {
  for (const table of PLAN_TABLES.toReversed()) connection.run(`DELETE FROM main.${table}`);
  connection.run("DELETE FROM main.sqlite_sequence");
  connection.exec(`PRAGMA main.user_version = ${planNumber() + 1}`);
}

/** Copies the columns that both files have: a copy can be older than a column. */
function bringBack(connection: Connection, table: string): void {
  const columnsOf = (schema: string) =>
    connection.all<{ name: string }>(`PRAGMA ${schema}.table_info(${table})`).map((column) => column.name);
  const there = columnsOf("kept");
  // A project's and a task's folder belongs to this computer, a session's to the session.
  const left = table === "sessions" ? [] : ["folder"];
  const columns = columnsOf("main")
    .filter((column) => there.includes(column) && !left.includes(column))
    .map((column) => `"${column}"`)
    .join(", ");
  if (columns) connection.exec(`INSERT INTO main.${table} (${columns}) SELECT ${columns} FROM kept.${table}`);
}
