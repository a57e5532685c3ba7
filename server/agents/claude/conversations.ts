import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { subfolders } from "../../device/folders.ts";
import { isUuid } from "../../device/random-id.ts";
import { recordOf, recordsOf } from "../../domain/json.ts";
import { keysOf } from "../config-files.ts";
import { type Tool, toolOf } from "../news.ts";
import { breathe } from "../pace.ts";
import { recordIn, roamingDir } from "../places.ts";
import {
  type Conversation,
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
  type WorkTrace,
} from "../transcripts.ts";
import { dir, readConfig } from "./settings.ts";

/** One folder for each folder worked in, with one file for each conversation. */
export const transcripts = () => join(dir(), "projects");
/** The Claude app has one file for each conversation, two folders deep. */
export const appSessions = () => join(roamingDir(), "Claude", "claude-code-sessions");

export function transcriptsOf(conversation: string): string[] {
  const files = subfolders(transcripts()).map((folder) => join(folder, `${conversation}.jsonl`));
  return files.filter((file) => existsSync(file));
}

export const ownEntries = (entries: Entry[]) => entries;

export const isInTerminal = (transcript: Buffer, at: number) =>
  lineAt(transcript, at).includes('"entrypoint":"cli"');

/** The tool that Claude Code is about to use in a conversation, or asks its user to allow. */
export function toolAhead(conversation: unknown): Tool | null {
  const last = lastOf(conversation, ["user", "assistant"]);
  const content = last?.type === "assistant" ? recordOf(last.message)?.content : null;
  const tool = recordsOf(content).findLast(({ type }) => type === "tool_use");
  return toolOf(tool?.name, tool?.input);
}

/** The newest entry of these kinds, without what agents of its own said. */
export function lastOf(conversation: unknown, kinds: string[]): Entry | undefined {
  const [file] = isUuid(conversation) ? transcriptsOf(conversation) : [];
  const entries = file ? lastEntries(file) : [];
  return entries.findLast(
    ({ type, subtype, isSidechain }) => !isSidechain && kinds.includes(String(subtype ?? type)),
  );
}

export async function recent(since: number): Promise<Conversation[]> {
  const files = await filesSince(since, transcripts(), 1, /^(?!agent-).*\.jsonl$/);
  const inTool = new Map(files.map((file) => [basename(file.path, ".jsonl"), file]));
  const found: Conversation[] = [];
  for (const file of await filesSince(since, appSessions(), 2, /^local_.*\.json$/)) {
    await breathe();
    found.push(...inApp(file, inTool));
  }
  // Those of the app are taken out by now.
  for (const [ref, file] of inTool) {
    await breathe();
    const { folder, first, title, ended, startedAt, typed } = summaryOf(file);
    if (!typed || !folder || !first || LAUNCHED.test(first)) continue;
    const activeAt = file.changedAt;
    found.push({ harness: "claude-cli", ref, folder, ended, title: title ?? first, startedAt, activeAt });
  }
  return found;
}

function inApp(file: File, inTool: Map<string, File>): Conversation[] {
  const { sessionId, cliSessionId, isArchived, ...session } = recordIn(file.path) ?? {};
  if (isArchived === true || typeof sessionId !== "string") return [];
  const cli = textOf(cliSessionId);
  const transcript = cli ? inTool.get(cli) : undefined;
  if (cli) inTool.delete(cli);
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

export async function traces(): Promise<WorkTrace[]> {
  const traces: WorkTrace[] = [];
  for await (const { path, name, level } of filesBelow(appSessions(), 2)) {
    if (level < 2 || !/^local_.*\.json$/.test(name)) continue;
    const { originCwd, cwd, lastActivityAt, createdAt } = recordIn(path) ?? {};
    traces.push(...traceOf(originCwd || cwd, "claude-app", timeOf(lastActivityAt) || timeOf(createdAt)));
  }
  for (const folder of keysOf(readConfig()?.projects)) {
    let at = 0;
    for await (const { path, name } of filesBelow(
      join(transcripts(), folder.replace(/[^a-zA-Z0-9]/g, "-")),
      0,
    )) {
      if (name.endsWith(".jsonl")) at = Math.max(at, changedAt(path));
    }
    traces.push({ folder, source: "claude-cli", at });
  }
  return traces;
}
