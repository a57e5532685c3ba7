import { existsSync } from "node:fs";
import { parseLocal } from "../../domain/dates.ts";
import { readJson } from "../../domain/json.ts";
import type { LegacySummary } from "../../domain/types.ts";
import { localDbPath } from "../local/db.ts";
import { Connection } from "../local/sqlite.ts";
import { stored } from "../local/stored.ts";
import { LATER_TABLES, ORDER, PLAN_TABLES, type PlanRows } from "../records/plan.ts";
import type { Columns } from "../records/table.ts";
import { samplePlan } from "../sample-plan.ts";

/** Reads this computer's plan beside the connection that it is used by, and changes nothing in it. */
function reading<Result>(read: (file: Connection) => Result): Result {
  const file = new Connection(localDbPath(), { readonly: true });
  try {
    // What another program writes meanwhile isn't seen.
    file.exec("BEGIN");
    return read(file);
  } finally {
    file.close();
  }
}

/** What this computer keeps without an account. Null when there is no such file, or none that can be read. */
export function legacySummary(): LegacySummary | null {
  const file = localDbPath();
  if (!existsSync(file)) return null;
  try {
    const count = (table: string) => `(SELECT count(*) FROM ${table}) AS ${table}`;
    const counts = `SELECT ${["areas", "projects", "tasks"].map(count)}`;
    return { file, ...reading((connection) => connection.one<Omit<LegacySummary, "file">>(counts))! };
  } catch {
    return null;
  }
}

export const legacyRows = () =>
  reading((file) => {
    const tables = file.all<{ name: string }>("SELECT name FROM sqlite_schema").map(({ name }) => name);
    const younger = [...LATER_TABLES, "preferences"].filter((table) => !tables.includes(table));
    const rowsIn = (table: string, order: string) =>
      younger.includes(table) ? [] : file.all<Columns>(`SELECT * FROM ${table} ORDER BY ${order}, rowid`);
    return {
      plan: Object.fromEntries(PLAN_TABLES.map((table) => [table, rowsIn(table, ORDER[table])])) as PlanRows,
      settings: new Map(rowsIn("settings", "key").map(({ key, value }) => [String(key), readJson(value)])),
      preferences: rowsIn("preferences", "id"),
    };
  });

/** Whether somebody has planned here without an account: the sample plan as it came is nobody's. */
export function hasOwnPlan(): boolean {
  const here = legacySummary();
  if (!here || here.projects + here.tasks === 0) return false;
  // Most plans aren't read for it.
  return here.tasks !== samplePlan().tasks.length || !isSample(legacyRows().plan);
}

const MADE_BY_HAND = ["areas", "projects", "events", "tasks", "subtasks", "edges"] as const;

function isSample(plan: PlanRows): boolean {
  const sample = samplePlan(parseLocal(String(plan.tasks[0]!.updated_at)));
  return MADE_BY_HAND.every(
    (table) =>
      plan[table].length === sample[table].length &&
      sample[table].every((row, at) =>
        Object.entries(stored(row)).every(
          ([column, value]) =>
            plan[table][at]![column] === (typeof value === "boolean" ? Number(value) : value),
        ),
      ),
  );
}
