import { existsSync } from "node:fs";
import { join } from "node:path";
import { subfolders } from "../device/folders.ts";
import { isUuid } from "../device/random-id.ts";
import { recordsOf } from "../domain/json.ts";
import type { Agent } from "../domain/types.ts";
import { claudeTranscripts, codexTranscripts } from "./places.ts";
import { type Entry, filesBelow, firstEntries } from "./transcripts.ts";

/** The folder that an agent's conversation works in, as its transcript says. Null when nothing does. */
export async function conversationFolder(agent: Agent, conversation: string | null): Promise<string | null> {
  if (!isUuid(conversation)) return null;
  if (agent === "claude") {
    const files = subfolders(claudeTranscripts()).map((folder) => join(folder, `${conversation}.jsonl`));
    const file = files.find((file) => existsSync(file));
    // Pictures may stand before the first line that tells.
    return file ? (folderIn(firstEntries(file)) ?? folderIn(firstEntries(file, 4_194_304))) : null;
  }
  for await (const { path, name } of filesBelow(codexTranscripts(), 3)) {
    if (!name.startsWith("rollout-") || !name.endsWith(`${conversation}.jsonl`)) continue;
    const starts = firstEntries(path).filter(({ type }) => type === "session_meta");
    const folder = folderIn(
      recordsOf(starts.map(({ payload }) => payload)).filter(({ id }) => id === conversation),
    );
    if (folder) return folder;
  }
  return null;
}

const folderIn = (entries: Entry[]) =>
  entries.map(({ cwd }) => cwd).find((cwd) => typeof cwd === "string") ?? null;
