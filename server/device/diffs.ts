import { readFileSync } from "node:fs";
import { join } from "node:path";
import { dataDir } from "./data-dir.ts";
import { removeLeftovers } from "./protected-files.ts";

/** Sessions and patches alike: only an id of this form ever becomes a file's name. */
const ID = /^[0-9a-f]{16}$/;

const baseFile = (sessionId: string) => join(dataDir(), "diffs", `${sessionId}.base.json`);
const patchFile = (patchId: string) => join(dataDir(), "diffs", `${patchId}.patch`);

/** The patch saved when a session finished, or null. */
export function readPatch(patchId: string): string | null {
  if (!ID.test(patchId)) return null;
  try {
    return readFileSync(patchFile(patchId), "utf8");
  } catch {
    return null;
  }
}

export function removeDiffFiles(sessionIds: string[], patchIds: string[]): void {
  const isId = (id: string) => ID.test(id);
  removeLeftovers([...sessionIds.filter(isId).map(baseFile), ...patchIds.filter(isId).map(patchFile)]);
}
