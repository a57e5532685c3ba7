import { deviceConfig } from "../../device/config.ts";
import { removeDiffFiles } from "../../device/diffs.ts";
import { removeImageFiles } from "../../device/images.ts";
import { Connection } from "./sqlite.ts";

/** What a plan names of the files beside it, and the column that does. */
const NAMES = {
  images: ["attachments", "file"],
  sessions: ["sessions", "id"],
  patches: ["reports", "diff"],
} as const;

type Files = Record<keyof typeof NAMES, Set<string>>;

export function namedIn(path: string): Files {
  const file = new Connection(path, { readonly: true });
  try {
    const named = Object.entries(NAMES).map(([kind, [table, column]]) => {
      // An older copy may lack it.
      const isThere = file.one("SELECT 1 FROM pragma_table_info(?) WHERE name = ?", table, column);
      const name = column === "diff" ? "CASE WHEN json_valid(diff) THEN diff ->> 'patchId' END" : column;
      const rows = isThere ? file.all<{ name: string }>(`SELECT ${name} AS name FROM ${table}`) : [];
      return [kind, new Set(rows.map((row) => row.name))];
    });
    return Object.fromEntries(named);
  } finally {
    file.close();
  }
}

/** Removes the files that only the plans in `gone` name, and none of the `others`. */
export function removeUnnamed(gone: string[], others: string[]): void {
  const left = gone.map(namedIn);
  const kinds = Object.keys(NAMES) as (keyof Files)[];
  for (const path of others) {
    if (left.every((files) => kinds.every((kind) => files[kind].size === 0))) return;
    const named = namedIn(path);
    for (const files of left)
      for (const kind of kinds) for (const name of named[kind]) files[kind].delete(name);
  }
  for (const { images, sessions, patches } of left) {
    removeImageFiles([...images]);
    // An account whose plan has moved here has the same sessions, and goes on with them.
    removeDiffFiles(deviceConfig().userId ? [] : [...sessions], [...patches]);
  }
}
