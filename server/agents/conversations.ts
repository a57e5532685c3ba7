import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { safeStat, subfolders } from "../device/folders.ts";
import { isUuid } from "../device/random-id.ts";
import { matches, recordOf, recordsOf } from "../domain/json.ts";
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
  for await (const path of codexTranscriptsOf(conversation)) {
    const starts = firstEntries(path).filter(({ type }) => type === "session_meta");
    const folder = folderIn(
      recordsOf(starts.map(({ payload }) => payload)).filter(({ id }) => id === conversation),
    );
    if (folder) return folder;
  }
  return null;
}

/** When a conversation began, by the earliest time in its transcript, whose lines aren't in order; Infinity without one. */
export async function conversationStart(agent: Agent, conversation: string): Promise<number> {
  const files = agent === "claude" ? [claudeTranscript(conversation)] : codexTranscriptsOf(conversation);
  for await (const file of files) {
    const entries = file ? firstEntries(file) : [];
    const start = Math.min(...entries.map(({ timestamp }) => Date.parse(String(timestamp)) || Infinity));
    if (start < Infinity) return start;
  }
  return Infinity;
}

async function* codexTranscriptsOf(conversation: string): AsyncGenerator<string> {
  for await (const { path, name } of filesBelow(codexTranscripts(), 3)) {
    if (name.startsWith("rollout-") && name.endsWith(`${conversation}.jsonl`)) yield path;
  }
}

/** What an agent writes of a conversation in a terminal: Claude Code into each line, Codex into the first one. */
const IN_TERMINAL: Record<Agent, string> = {
  claude: '"entrypoint":"cli"',
  codex: '"originator":"codex-tui"',
};

/** It names a transcript, or the folder that holds those of Claude Code's helpers. */
const CONVERSATION = /.*([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}).*\.jsonl$/;

/** The conversations in terminals here in which an agent has read that text since then. It may stand far into them. */
export async function conversationsTold(agent: Agent, text: string, since: number): Promise<string[]> {
  const isClaude = agent === "claude";
  const found: string[] = [];
  for await (const { path } of filesBelow(isClaude ? claudeTranscripts() : codexTranscripts(), 3)) {
    const [, conversation] = CONVERSATION.exec(path) ?? [];
    if (!conversation || (safeStat(path)?.mtimeMs ?? 0) < since) continue;
    const transcript = await readFile(path).catch(() => Buffer.of());
    const at = transcript.indexOf(text);
    const line = transcript.subarray(isClaude ? at : 0);
    const isInTerminal = line.subarray(0, line.indexOf("\n")).includes(IN_TERMINAL[agent]);
    if (at >= 0 && isInTerminal) found.push(conversation);
  }
  return found;
}

function claudeTranscript(conversation: string): string | undefined {
  const files = subfolders(claudeTranscripts()).map((folder) => join(folder, `${conversation}.jsonl`));
  return files.find((file) => existsSync(file));
}

/** The tool that Claude Code is about to use in a conversation, or asks its user to allow. */
export function toolAhead(conversation: unknown): Record<string, unknown> | null {
  const last = lastOf(conversation, ["user", "assistant"]);
  if (last?.type !== "assistant") return null;
  return recordsOf(recordOf(last.message)?.content).findLast(({ type }) => type === "tool_use") ?? null;
}

/** Where a conversation with Claude Code stands. */
type Standing = { at: number; tool: { name: unknown; input: unknown } | null };

/** Whether it rests, or runs a tool that its user allowed in its terminal. Null when it does something else. */
export function standingOf(conversation: string | null): Standing | null {
  const last = lastOf(conversation, ["user", "assistant", "call-started", "turn_duration"]);
  if (!last) return null;
  const { type, subtype, name, input, message, pendingBackgroundAgentCount: agents } = last;
  const at = Date.parse(String(last.timestamp));
  if (type === "call-started") return { at, tool: { name, input } };
  const texts = recordsOf(recordOf(message)?.content).map(({ text }) => text);
  const isStopped = texts.some((text) => matches(text, /^\[Request interrupted by user/));
  return isStopped || (subtype && !agents) ? { at, tool: null } : null;
}

/** The newest entry of these kinds, without what agents of its own said. */
function lastOf(conversation: unknown, kinds: string[]): Entry | undefined {
  const file = isUuid(conversation) && claudeTranscript(conversation);
  const entries = file ? lastEntries(file) : [];
  return entries.findLast(
    ({ type, subtype, isSidechain }) => !isSidechain && kinds.includes(String(subtype ?? type)),
  );
}

const folderIn = (entries: Entry[]) =>
  entries.map(({ cwd }) => cwd).find((cwd) => typeof cwd === "string") ?? null;
