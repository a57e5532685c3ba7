import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { subfolders } from "../../device/folders.ts";
import { isUuid } from "../../device/random-id.ts";
import { matches, recordOf, recordsOf } from "../../domain/json.ts";
import type { Conversation, Conversations, WorkTrace } from "../driver.ts";
import { breathe } from "../pace.ts";
import { recordIn, roamingDir } from "../places.ts";
import {
  changedAt,
  type Entry,
  endsOf,
  type File,
  filesBelow,
  filesSince,
  firstPrompt,
  LAUNCHED,
  lastEntries,
  lineAt,
  promptText,
  textOf,
  timeOf,
  traceOf,
} from "../transcripts.ts";
import { claudeConfig, claudeDir } from "./settings.ts";

/** One folder for each folder worked in, with one file for each conversation. */
export const claudeTranscripts = () => join(claudeDir(), "projects");
/** The Claude app has one file for each conversation, two folders deep. */
export const claudeAppSessions = () => join(roamingDir(), "Claude", "claude-code-sessions");

export const conversations: Conversations = {
  transcripts: claudeTranscripts,
  transcriptsOf(conversation) {
    const file = transcriptOf(conversation);
    return file ? [file] : [];
  },
  ownEntries: (entries) => entries,
  isInTerminal: (transcript, at) => lineAt(transcript, at).includes('"entrypoint":"cli"'),
  recent,
  traces: async () => [...(await tracesOfApp()), ...(await tracesOfTool())],
};

function transcriptOf(conversation: string): string | undefined {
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
  const file = isUuid(conversation) && transcriptOf(conversation);
  const entries = file ? lastEntries(file) : [];
  return entries.findLast(
    ({ type, subtype, isSidechain }) => !isSidechain && kinds.includes(String(subtype ?? type)),
  );
}

async function recent(since: number): Promise<Conversation[]> {
  const files = await filesSince(since, claudeTranscripts(), 1, /^(?!agent-).*\.jsonl$/);
  const transcripts = new Map(files.map((file) => [basename(file.path, ".jsonl"), file]));
  const found: Conversation[] = [];
  for (const file of await filesSince(since, claudeAppSessions(), 2, /^local_.*\.json$/)) {
    await breathe();
    found.push(...inApp(file, transcripts));
  }
  // Those of the app are taken out by now.
  for (const [ref, file] of transcripts) {
    await breathe();
    const { folder, first, title, ended, startedAt, typed } = summaryOf(file);
    if (!typed || !folder || !first || LAUNCHED.test(first)) continue;
    const activeAt = file.changedAt;
    found.push({ harness: "claude-cli", ref, folder, ended, title: title ?? first, startedAt, activeAt });
  }
  return found;
}

function inApp(file: File, transcripts: Map<string, File>): Conversation[] {
  const { sessionId, cliSessionId, isArchived, ...session } = recordIn(file.path) ?? {};
  if (isArchived === true || typeof sessionId !== "string") return [];
  const cli = textOf(cliSessionId);
  const transcript = cli ? transcripts.get(cli) : undefined;
  if (cli) transcripts.delete(cli);
  const summary = transcript && summaryOf(transcript);

  const folder = textOf(session.originCwd) ?? textOf(session.cwd) ?? summary?.folder;
  const named = textOf(session.title);
  if (!folder || LAUNCHED.test(summary?.first ?? "") || LAUNCHED.test(named ?? "")) return [];
  const activeAt = Math.max(timeOf(session.lastActivityAt), (transcript ?? file).changedAt);
  return [
    {
      harness: "claude-app",
      ref: sessionId,
      ...(cli && { cli }),
      folder,
      ended: summary?.ended ?? true,
      title: named ?? summary?.title ?? summary?.first ?? "",
      startedAt: timeOf(session.createdAt) || (summary?.startedAt ?? activeAt),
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

function summaryOf(file: File): Summary {
  const { head, tail } = endsOf(file.path);
  const entries = [...head, ...tail];
  const begun = entries
    .filter(({ type, isSidechain, isMeta }) => type === "user" && !isSidechain && !isMeta)
    .find((entry) => promptOf(entry));
  const titles = entries.filter(({ type }) => type === "custom-title").map((entry) => entry.customTitle);
  const last = tail.findLast(
    ({ type, isSidechain }) => (type === "user" || type === "assistant") && !isSidechain,
  );
  return {
    folder: entries.map(({ cwd }) => textOf(cwd)).find(Boolean) ?? null,
    first: begun ? promptOf(begun) : null,
    title:
      titles.findLast((title): title is string => typeof title === "string" && title.trim() !== "") ?? null,
    ended: last?.type === "assistant" && recordOf(last.message)?.stop_reason === "end_turn",
    startedAt: entries.map(({ timestamp }) => timeOf(timestamp)).find(Boolean) ?? file.changedAt,
    typed: begun !== undefined && isTyped(begun),
  };
}

function promptOf({ message }: Entry): string | null {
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

async function tracesOfApp(): Promise<WorkTrace[]> {
  const traces: WorkTrace[] = [];
  for await (const { path, name, level } of filesBelow(claudeAppSessions(), 2)) {
    if (level < 2 || !/^local_.*\.json$/.test(name)) continue;
    const { originCwd, cwd, lastActivityAt, createdAt } = recordIn(path) ?? {};
    traces.push(...traceOf(originCwd || cwd, "claude-app", timeOf(lastActivityAt) || timeOf(createdAt)));
  }
  return traces;
}

async function tracesOfTool(): Promise<WorkTrace[]> {
  const traces: WorkTrace[] = [];
  for (const folder of Object.keys(recordOf(claudeConfig()?.projects) ?? {})) {
    const transcripts = join(claudeTranscripts(), folder.replace(/[^a-zA-Z0-9]/g, "-"));
    let at = 0;
    for await (const { path, name } of filesBelow(transcripts, 0)) {
      if (name.endsWith(".jsonl")) at = Math.max(at, changedAt(path));
    }
    traces.push({ folder, source: "claude-cli", at });
  }
  return traces;
}
