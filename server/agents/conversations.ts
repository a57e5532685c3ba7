import { existsSync } from "node:fs";
import { join } from "node:path";
import { subfolders } from "../device/folders.ts";
import { isUuid } from "../device/random-id.ts";
import { recordOf, recordsOf } from "../domain/json.ts";
import type { Agent } from "../domain/types.ts";
import { claudeTranscripts, codexTranscripts } from "./places.ts";
import { type Entry, filesBelow, firstEntries, lastEntries } from "./transcripts.ts";

/** The folder that an agent's conversation works in, as its transcript says. Null when nothing does. */
export async function conversationFolder(agent: Agent, conversation: string | null): Promise<string | null> {
  if (!isUuid(conversation)) return null;
  if (agent === "claude") {
    const file = claudeTranscript(conversation);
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

function claudeTranscript(conversation: string): string | undefined {
  const files = subfolders(claudeTranscripts()).map((folder) => join(folder, `${conversation}.jsonl`));
  return files.find((file) => existsSync(file));
}

/** The tool that Claude Code is about to use in a conversation, or asks its user to allow. */
export function toolAhead(conversation: unknown): Record<string, unknown> | null {
  const file = isUuid(conversation) && claudeTranscript(conversation);
  const said = file ? lastEntries(file).filter(({ isSidechain }) => !isSidechain) : [];
  const last = said.findLast(({ type }) => type === "user" || type === "assistant");
  if (last?.type !== "assistant") return null;
  return recordsOf(recordOf(last.message)?.content).findLast(({ type }) => type === "tool_use") ?? null;
}

const folderIn = (entries: Entry[]) =>
  entries.map(({ cwd }) => cwd).find((cwd) => typeof cwd === "string") ?? null;
