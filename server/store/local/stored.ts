import { PLAN_TABLES, type PlanRows } from "../records/plan.ts";
import type { Columns } from "../records/table.ts";
import type { Connection, Value } from "./sqlite.ts";

/** Without an account there is only this computer, so the file doesn't say which one something belongs to. */
const OF_ACCOUNTS = ["device_id", "remote_ok"];

/** Columns as the file holds them. */
export function stored(columns: Columns): Record<string, Value> {
  const kept = Object.entries(columns).filter(([column]) => !OF_ACCOUNTS.includes(column));
  return Object.fromEntries(
    kept.map(([column, value]) => [
      column,
      typeof value === "object" && value !== null ? JSON.stringify(value) : (value as Value),
    ]),
  );
}

/** Adds a plan to a file without one. An account may know columns that the file lacks. */
export function storePlan(connection: Connection, plan: PlanRows): void {
  for (const table of PLAN_TABLES) {
    const known = connection
      .all<{ name: string }>(`PRAGMA main.table_info(${table})`)
      .map(({ name }) => name);
    for (const row of plan[table]) {
      const columns = Object.entries(stored(row)).filter(([column]) => known.includes(column));
      connection.insert(table, Object.fromEntries(columns));
    }
  }
}
