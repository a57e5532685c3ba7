import { basename, join } from "node:path";
import { safeStat } from "../device/folders.ts";
import { readJson, recordOf, recordsOf } from "../domain/json.ts";
import type { Harness } from "../domain/types.ts";
import { breathe } from "./pace.ts";
import {
  claudeAppSessions,
  claudeTranscripts,
  codexDir,
  codexTranscripts,
  recordIn,
  textIn,
} from "./places.ts";
import { type Entry, endsOf, filesBelow } from "./transcripts.ts";

/** A conversation with an agent that the user began without the planner. Times are in milliseconds. */
export type Conversation = {
  harness: Harness;
  ref: string;
  /** The conversation of Claude Code behind one of the Claude app. */
  cli?: string;
  folder: string;
  /** Whether the agent has finished its last turn. */
  ended: boolean;
  title: string;
  startedAt: number;
  activeAt: number;
};

type File = { path: string; changedAt: number };

/** What the planner's own sessions begin with. */
const LAUNCHED =
  /^(Task title: .{1,200}\. Use the task title as the session name\. )?Tavrenly task [A-Z][A-Z0-9]{1,7}-\d+, session [0-9a-f]{16}/;

/** The conversations that went on after that time, as the agents' own files tell. */
export async function recentConversations(since: number): Promise<Conversation[]> {
  const found = [...(await claudeConversations(since)), ...(await codexConversations(since))];
  return found.filter(({ activeAt }) => activeAt >= since);
}

async function claudeConversations(since: number): Promise<Conversation[]> {
  const files = await filesSince(since, claudeTranscripts(), 1, /^(?!agent-).*\.jsonl$/);
  const transcripts = new Map(files.map((file) => [basename(file.path, ".jsonl"), file]));
  const found: Conversation[] = [];
  for (const file of await filesSince(since, claudeAppSessions(), 2, /^local_.*\.json$/)) {
    await breathe();
    found.push(...inClaudeApp(file, transcripts));
  }
  // Those of the app are taken out by now.
  for (const [ref, file] of transcripts) {
    await breathe();
    const { folder, first, title, ended, startedAt, typed } = claudeSummary(file);
    if (!typed || !folder || !first || LAUNCHED.test(first)) continue;
    const activeAt = file.changedAt;
    found.push({ harness: "claude-cli", ref, folder, ended, title: title ?? first, startedAt, activeAt });
  }
  return found;
}

function inClaudeApp(file: File, transcripts: Map<string, File>): Conversation[] {
  const { sessionId, cliSessionId, isArchived, ...session } = recordIn(file.path) ?? {};
  if (isArchived === true || typeof sessionId !== "string") return [];
  const cli = textOf(cliSessionId);
  const transcript = cli ? transcripts.get(cli) : undefined;
  if (cli) transcripts.delete(cli);
  const summary = transcript && claudeSummary(transcript);

  const folder = textOf(session.originCwd) ?? textOf(session.cwd) ?? summary?.folder;
  const named = textOf(session.title);
  if (!folder || LAUNCHED.test(summary?.first ?? "") || LAUNCHED.test(named ?? "")) return [];
  const activeAt = Math.max(numberOf(session.lastActivityAt) ?? 0, (transcript ?? file).changedAt);
  return [
    {
      harness: "claude-app",
      ref: sessionId,
      ...(cli && { cli }),
      folder,
      ended: summary?.ended ?? true,
      title: named ?? summary?.title ?? summary?.first ?? "",
      startedAt: numberOf(session.createdAt) ?? summary?.startedAt ?? activeAt,
      activeAt,
    },
  ];
}

type Summary = {
  folder: string | null;
  /** The first thing that the user wrote. */
  first: string | null;
  title: string | null;
  ended: boolean;
  startedAt: number;
  /** Whether a person wrote that in a terminal. */
  typed: boolean;
};

function claudeSummary(file: File): Summary {
  const { head, tail } = endsOf(file.path);
  const entries = [...head, ...tail];
  const begun = entries
    .filter(({ type, isSidechain, isMeta }) => type === "user" && !isSidechain && !isMeta)
    .find((entry) => claudePrompt(entry));
  const titles = entries.filter(({ type }) => type === "custom-title").map((entry) => entry.customTitle);
  const last = tail.findLast(
    ({ type, isSidechain }) => (type === "user" || type === "assistant") && !isSidechain,
  );
  return {
    folder: entries.map(({ cwd }) => textOf(cwd)).find(Boolean) ?? null,
    first: begun ? claudePrompt(begun) : null,
    title:
      titles.findLast((title): title is string => typeof title === "string" && title.trim() !== "") ?? null,
    ended: last?.type === "assistant" && recordOf(last.message)?.stop_reason === "end_turn",
    startedAt: entries.map(({ timestamp }) => timeOf(timestamp)).find(Number.isFinite) ?? file.changedAt,
    typed: begun !== undefined && isTyped(begun),
  };
}

function claudePrompt({ message }: Entry): string | null {
  const content = recordOf(message)?.content;
  if (!Array.isArray(content)) return promptText(content);
  const items = recordsOf(content);
  if (items.some(({ type }) => type === "tool_result")) return null;
  return firstPrompt(items.filter(({ type }) => type === "text"));
}

function isTyped({ entrypoint, turnOrigin, origin }: Entry): boolean {
  const program = textOf(entrypoint);
  const isTerminal = program !== null && program !== "claude-desktop" && !program.startsWith("sdk");
  return isTerminal && turnOrigin !== "sdk" && (recordOf(origin)?.kind ?? "human") === "human";
}

async function codexConversations(since: number): Promise<Conversation[]> {
  const names = codexNames();
  const found: Conversation[] = [];
  for (const file of await filesSince(since, codexTranscripts(), 3, /^rollout-.*\.jsonl$/)) {
    await breathe();
    const { head, tail } = endsOf(file.path);
    const start = recordOf(head.find(({ type }) => type === "session_meta")?.payload) ?? {};
    const { id, cwd, source, originator, timestamp } = start;
    // Nobody sat in front of the others: another program ran them.
    if (typeof id !== "string" || typeof cwd !== "string" || source === "exec" || recordOf(source)) continue;
    const first = head
      .filter(({ type }) => type === "response_item")
      .map(({ payload }) => recordOf(payload) ?? {})
      .filter(({ type, role }) => type === "message" && role === "user")
      .map(({ content }) => firstPrompt(recordsOf(content)))
      .find(Boolean);
    if (!first || LAUNCHED.test(first)) continue;
    const lastTurn = tail
      .filter(({ type }) => type === "event_msg")
      .map(({ payload }) => recordOf(payload)?.type)
      .findLast((type) => type === "task_started" || type === "task_complete" || type === "turn_aborted");
    const began = timeOf(timestamp);
    found.push({
      harness: originator === "Codex Desktop" ? "codex-app" : "codex-cli",
      ref: id,
      folder: cwd,
      ended: lastTurn !== "task_started",
      title: names.get(id) ?? first,
      startedAt: Number.isFinite(began) ? began : file.changedAt,
      activeAt: file.changedAt,
    });
  }
  return found;
}

/** What the user called conversations with Codex. */
function codexNames(): Map<string, string> {
  const lines = (textIn(join(codexDir(), "session_index.jsonl")) ?? "").split("\n");
  return new Map(
    recordsOf(lines.map(readJson)).flatMap(({ id, thread_name: name }) =>
      typeof id === "string" && typeof name === "string" && name.trim() ? [[id, name] as const] : [],
    ),
  );
}

/** What the user wrote, without what the agents wrap around it or put before it. */
function promptText(text: unknown): string | null {
  const prompt = typeof text === "string" ? text.trim() : "";
  return /^(<|Caveat:|# AGENTS\.md|$)/.test(prompt) ? null : prompt;
}

const firstPrompt = (items: Entry[]) => items.map(({ text }) => promptText(text)).find(Boolean) ?? null;

const textOf = (value: unknown) => (typeof value === "string" && value ? value : null);
/** Milliseconds that a date can have. */
const numberOf = (value: unknown) => (typeof value === "number" && Math.abs(value) <= 8.64e15 ? value : null);
const timeOf = (value: unknown) => (typeof value === "string" ? Date.parse(value) : Number.NaN);

/** The files of that name, in the folder and up to so many levels below it, that changed since. */
async function filesSince(since: number, folder: string, levels: number, form: RegExp): Promise<File[]> {
  const files: File[] = [];
  for await (const { path, name } of filesBelow(folder, levels)) {
    const changedAt = form.test(name) ? (safeStat(path)?.mtime.getTime() ?? 0) : 0;
    if (changedAt >= since) files.push({ path, changedAt });
  }
  return files;
}
