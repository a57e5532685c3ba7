import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { dataDir } from "./data-dir.ts";
import { isRandomId } from "./random-id.ts";

const folderOf = (sessionId: string) => join(dataDir(), "sessions", sessionId);

/** The folder of what a session's agent is started with. The agent's token is in there. */
export function sessionFolder(sessionId: string): string {
  if (!isRandomId(sessionId)) throw new TypeError("Invalid session id");
  const folder = folderOf(sessionId);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** A folder that some program still holds stays. */
export function forgetSessionFiles(sessionIds: readonly string[]): void {
  for (const id of sessionIds.filter(isRandomId)) {
    try {
      rmSync(folderOf(id), { recursive: true, force: true });
    } catch {}
  }
}
