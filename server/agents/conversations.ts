import { existsSync } from "node:fs";
import { join } from "node:path";
import { subfolders } from "../device/folders.ts";
import { isUuid } from "../device/random-id.ts";
import { readJson, recordsOf } from "../domain/json.ts";
import type { Agent } from "../domain/types.ts";
import { claudeTranscripts, codexDir } from "./places.ts";
import { filesBelow, startOf } from "./traces.ts";

/** The folder that an agent's conversation works in, as its transcript says. Null when nothing does. */
export async function conversationFolder(agent: Agent, conversation: string | null): Promise<string | null> {
  if (!isUuid(conversation)) return null;
  if (agent === "claude") {
    const files = subfolders(claudeTranscripts()).map((folder) => join(folder, `${conversation}.jsonl`));
    const file = files.find((file) => existsSync(file));
    return file ? folderIn(entriesOf(file, 4_194_304)) : null;
  }
  const name = new RegExp(`^rollout-.*${conversation}\\.jsonl$`);
  for (const file of await filesBelow(join(codexDir(), "sessions"), 3, name)) {
    const starts = entriesOf(file, 65_536).filter(({ type }) => type === "session_meta");
    const folder = folderIn(
      recordsOf(starts.map((start) => start.payload)).filter(({ id }) => id === conversation),
    );
    if (folder) return folder;
  }
  return null;
}

function entriesOf(file: string, bytes: number): Record<string, unknown>[] {
  const lines = startOf(file, bytes).split("\n");
  // Most lines are long and tell of no folder.
  return recordsOf(lines.filter((line) => line.includes('"cwd"')).map(readJson));
}

const folderIn = (entries: Record<string, unknown>[]) =>
  entries.map(({ cwd }) => cwd).find((cwd) => typeof cwd === "string") ?? null;
