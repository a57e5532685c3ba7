import { db } from "./db.ts";
import type { Value } from "./sqlite.ts";

/** A list goes into SQL as one JSON text, so that one prepared statement serves lists of any length. */
export const IN_LIST = "IN (SELECT value FROM json_each(?))";

/** The columns that a patch writes. `columns` names every field that may be written; all others are ignored. */
export function pickColumns<Patch extends object>(
  patch: Patch,
  columns: { [Field in keyof Patch]?: string },
): Record<string, Value> {
  const picked: Record<string, Value> = {};
  for (const [field, value] of Object.entries(patch)) {
    if (value !== undefined && Object.hasOwn(columns, field)) picked[columns[field as keyof Patch]!] = value;
  }
  return picked;
}

/** Table and column names come from the code, never from input. */
export function updateRow(table: string, id: string | number, columns: Record<string, Value>): void {
  const names = Object.keys(columns);
  if (names.length === 0) return;
  const assignments = names.map((name) => `${name} = ?`).join(", ");
  db().run(`UPDATE ${table} SET ${assignments} WHERE id = ?`, ...Object.values(columns), id);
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
