import type { NamedFiles } from "../on-this-computer.ts";
import { Connection } from "./sqlite.ts";

/** What a plan names of the files beside it, and the column that does. */
const NAMES = {
  images: ["attachments", "file"],
  sessions: ["sessions", "id"],
  patches: ["reports", "diff"],
} as const;

const KINDS = Object.keys(NAMES) as (keyof NamedFiles)[];

/** The files that the plan in `path` names, or only those that it does for one task. */
export function namedIn(path: string, taskId?: number): NamedFiles {
  // One that only reads would leave a log beside each copy that a person made.
  const plan = new Connection(path, { fileMustExist: true });
  try {
    return namedBy(plan, taskId);
  } finally {
    plan.close();
  }
}

export function namedBy(plan: Connection, taskId?: number): NamedFiles {
  const [which, ...values] = taskId === undefined ? [""] : ["WHERE task_id = ?", taskId];
  const named = Object.entries(NAMES).map(([kind, [table, column]]) => {
    // An older copy may lack it.
    const isThere = plan.one("SELECT 1 FROM pragma_table_info(?) WHERE name = ?", table, column);
    const name = column === "diff" ? "CASE WHEN json_valid(diff) THEN diff ->> 'patchId' END" : column;
    const sql = `SELECT ${name} AS name FROM ${table} ${which}`;
    return [kind, isThere ? plan.all<{ name: string }>(sql, ...values).map((row) => row.name) : []];
  });
  return Object.fromEntries(named);
}

/**
 * Those of the files that no plan in `paths` names. A task has its number in every copy: looking for its files there
 * alone spares reading all of ten long plans while somebody waits.
 */
export function namedInNone(paths: string[], files: NamedFiles, taskId?: number): NamedFiles {
  const left = { ...files };
  for (const path of paths) {
    if (KINDS.every((kind) => left[kind].length === 0)) break;
    const named = namedIn(path, taskId);
    for (const kind of KINDS) {
      const names = new Set(named[kind]);
      left[kind] = left[kind].filter((name) => !names.has(name));
    }
  }
  return left;
}
