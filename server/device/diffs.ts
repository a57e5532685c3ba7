import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { readJson, recordOf } from "../domain/json.ts";
import { dataDir } from "./data-dir.ts";
import { readIfThere, removeLeftovers } from "./protected-files.ts";
import { isRandomId, randomId } from "./random-id.ts";

const baseFile = (sessionId: string) => join(dataDir(), "diffs", `${sessionId}.base.json`);
const patchFile = (patchId: string) => join(dataDir(), "diffs", `${patchId}.patch`);

/** What was noted of the session's folder when it started, or null. */
export const readBase = (sessionId: string) => recordOf(readJson(textOf(sessionId, baseFile)));

/** The patch saved when a session finished, or null. */
export const readPatch = (patchId: string) => textOf(patchId, patchFile);

function textOf(id: string, file: (id: string) => string): string | null {
  return isRandomId(id) ? readIfThere(file(id)) : null;
}

export function writeBase(sessionId: string, base: object): void {
  if (isRandomId(sessionId)) write(baseFile(sessionId), JSON.stringify(base));
}

/** Saves the patch and answers its id. */
export function writePatch(patch: string): string {
  const id = randomId();
  write(patchFile(id), patch);
  return id;
}

function write(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, text, { mode: 0o600 });
}

export function removeDiffFiles(sessionIds: string[], patchIds: string[]): void {
  removeLeftovers([
    ...sessionIds.filter(isRandomId).map(baseFile),
    ...patchIds.filter(isRandomId).map(patchFile),
  ]);
}
