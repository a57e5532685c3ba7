import { readFile } from "node:fs/promises";
import { safeStat } from "../device/folders.ts";
import { isUuid } from "../device/random-id.ts";
import { AGENTS } from "../domain/agents.ts";
import type { Agent } from "../domain/types.ts";
import { DRIVERS } from "./driver.ts";
import { type Conversation, filesBelow, firstEntries } from "./transcripts.ts";

/** The folder that an agent's conversation works in, as its transcript says. Null when nothing does. */
export async function conversationFolder(agent: Agent, conversation: string | null): Promise<string | null> {
  if (!isUuid(conversation)) return null;
  const { transcriptsOf, ownEntries } = DRIVERS[agent].conversations;
  for await (const file of transcriptsOf(conversation)) {
    // Pictures may stand before the first line that tells.
    for (const bytes of [undefined, 4_194_304]) {
      const own = ownEntries(firstEntries(file, bytes), conversation);
      const folder = own.map(({ cwd }) => cwd).find((cwd) => typeof cwd === "string");
      if (folder) return folder;
    }
  }
  return null;
}

/** When a conversation began, by the earliest time in its transcript, whose lines aren't in order; Infinity without one. */
export async function conversationStart(agent: Agent, conversation: string): Promise<number> {
  for await (const file of DRIVERS[agent].conversations.transcriptsOf(conversation)) {
    const times = firstEntries(file).map(({ timestamp }) => Date.parse(String(timestamp)) || Infinity);
    const start = Math.min(...times);
    if (start < Infinity) return start;
  }
  return Infinity;
}

/** It names a transcript, or the folder that holds those of Claude Code's helpers. */
const CONVERSATION = /.*([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}).*\.jsonl$/;

/** The conversations in terminals here in which an agent has read that text since then. It may stand far into them. */
export async function conversationsTold(agent: Agent, text: string, since: number): Promise<string[]> {
  const { transcripts, isInTerminal } = DRIVERS[agent].conversations;
  const found: string[] = [];
  for await (const { path } of filesBelow(transcripts(), 3)) {
    const [, conversation] = CONVERSATION.exec(path) ?? [];
    if (!conversation || (safeStat(path)?.mtimeMs ?? 0) < since) continue;
    const transcript = await readFile(path).catch(() => Buffer.of());
    const at = transcript.indexOf(text);
    if (at >= 0 && isInTerminal(transcript, at)) found.push(conversation);
  }
  return found;
}

/** The conversations that went on after that time, as the agents' own files tell. */
export async function recentConversations(since: number): Promise<Conversation[]> {
  const found: Conversation[] = [];
  for (const agent of AGENTS) {
    for await (const one of DRIVERS[agent].conversations.recent(since)) found.push(one);
  }
  return found.filter(({ activeAt }) => activeAt >= since);
}
