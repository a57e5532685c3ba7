import { existsSync } from "node:fs";
import { join } from "node:path";
import { readJson, recordOf } from "../domain/json.ts";
import { dataDir } from "./data-dir.ts";
import { nameTwice, readIfThere, removeLeftovers, writeWhole } from "./protected-files.ts";
import { isRandomId, randomId } from "./random-id.ts";

const baseFile = (sessionId: string) => join(dataDir(), "diffs", `${sessionId}.base.json`);
/** A session that two plans have in common has its note twice, and each removes one. */
const secondBaseFile = (sessionId: string) => join(dataDir(), "diffs", `${sessionId}.base.2.json`);
const patchFile = (patchId: string) => join(dataDir(), "diffs", `${patchId}.patch`);

/** What was noted of the session's folder when it started, or null. */
export const readBase = (sessionId: string) => recordOf(readJson(textOf(sessionId, baseFile)));

/** The patch saved when a session finished, or null. */
export const readPatch = (patchId: string) => textOf(patchId, patchFile);

function textOf(id: string, file: (id: string) => string): string | null {
  return isRandomId(id) ? readIfThere(file(id)) : null;
}

export function writeBase(sessionId: string, base: object): void {
  if (isRandomId(sessionId)) writeWhole(baseFile(sessionId), JSON.stringify(base));
}

/** Saves the patch and answers its id. */
export function writePatch(patch: string): string {
  const id = randomId();
  writeWhole(patchFile(id), patch);
  return id;
}

/** `other` is the session's id in another plan. */
export function nameBaseTwice(sessionId: string, other: string): () => void {
  if (!isRandomId(sessionId)) return () => {};
  return nameTwice(baseFile(sessionId), other === sessionId ? secondBaseFile(other) : baseFile(other));
}

export const namePatchTwice = (patchId: string, other: string) =>
  nameTwice(patchFile(patchId), patchFile(other));

export function removeDiffFiles(sessionIds: string[], patchIds: string[]): void {
  removeLeftovers([
    ...sessionIds
      .filter(isRandomId)
      .map((id) => (existsSync(secondBaseFile(id)) ? secondBaseFile(id) : baseFile(id))),
    ...patchIds.filter(isRandomId).map(patchFile),
  ]);
}
