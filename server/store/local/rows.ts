import { isDeepStrictEqual } from "node:util";
import { readJson } from "../../domain/json.ts";
import { Outdated } from "../outdated.ts";
import type { Columns, Table } from "../records/table.ts";
import { db } from "./db.ts";
import type { Value } from "./sqlite.ts";
import { stored } from "./stored.ts";

/** A list goes into SQL as one JSON text, so that one prepared statement serves lists of any length. */
export const IN_LIST = "IN (SELECT value FROM json_each(?))";

/**
 * Reads a table's rows as records that are still to be cleaned. `rest` is the query from WHERE on. `computed` gives
 * fields that the file has no column for, as SQL.
 */
export function rowsOf<Rec extends object, Computed extends object = object>(
  table: Table<Rec>,
  computed?: { [Field in keyof Computed]: string },
): (rest?: string, ...values: Value[]) => (Rec & Computed)[] {
  const forms = new Map(Object.entries<string>(table.forms));
  const fields = new Map<string, string>();
  for (const [field, name] of Object.entries<string>(table.columns)) {
    const column = `${table.name}.${name}`;
    // Most lists are empty, and to make a text of each takes longer than all else that is done with them.
    fields.set(field, forms.get(field) === "json" ? `nullif(${column}, '[]')` : column);
  }
  for (const [field, sql] of Object.entries<string>(computed ?? {})) fields.set(field, sql);
  const selected = [...fields].map(([field, sql]) => `${sql} AS "${field}"`).join(", ");

  return (rest = "", ...values) => {
    const rows = db().all<Record<string, unknown>>(
      `SELECT ${selected} FROM ${table.name} ${rest}`,
      ...values,
    );
    for (const [field, form] of forms) {
      for (const row of rows) {
        const value = row[field];
        if (value !== null) row[field] = form === "flag" ? value === 1 : readJson(value);
      }
    }
    return rows as (Rec & Computed)[];
  };
}

/** Gives the new row's number. */
export function insertRow(table: string, row: Columns): number {
  return db().insert(table, stored(row));
}

/** Table and column names come from the code, never from input. */
export function updateRow(table: string, id: string | number, columns: Columns): void {
  const row = stored(columns);
  const names = Object.keys(row);
  if (names.length === 0) return;
  const assignments = names.map((name) => `${name} = ?`).join(", ");
  db().run(`UPDATE ${table} SET ${assignments} WHERE id = ?`, ...Object.values(row), id);
}

/** Fails with `Outdated` where a record is gone, or hasn't what was `seen` of it any more. */
export function checkSeen(record: object | undefined, seen: object): void {
  if (!isDeepStrictEqual({ ...record, ...seen }, record)) throw new Outdated();
}

/** The id of a new area or project, made from its name. */
export function slugId(name: string, fallback: string, isTaken: (id: string) => boolean): string {
  const slug =
    name
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, "-")
      .replace(/^-|-$/g, "") || fallback;
  let id = slug;
  for (let next = 2; isTaken(id); next++) id = `${slug}-${next}`;
  return id;
}

/** Grows with every row that this process writes, and whenever another one has written. */
export function stateVersion(): number {
  return db().one<{ version: number }>(
    "SELECT total_changes() + data_version AS version FROM pragma_data_version",
  )!.version;
}
