import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { subfolders } from "../../device/folders.ts";
import { isUuid } from "../../device/random-id.ts";
import { matches, recordOf, recordsOf, textOf, timeOf } from "../../domain/json.ts";
import { keysOf } from "../config-files.ts";
import { type Tool, toolOf } from "../heard.ts";
import { breathe } from "../pace.ts";
import { recordIn, roamingDir } from "../places.ts";
import type { Conversation, Entry, File, WorkTrace } from "../transcripts.ts";
import { endsOf, filesSince, LAUNCHED, lastEntries, lineAt, promptText } from "../transcripts.ts";
import { claudeConfig, dir } from "./settings.ts";

/** One folder for each folder worked in, with one file for each conversation. */
export const transcripts = () => join(dir(), "projects");
/** The Claude app has one file for each conversation, two folders deep. */
export const appSessions = () => join(roamingDir(), "Claude", "claude-code-sessions");
const APP_SESSION = /^local_.*\.json$/;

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

export async function* recent(since: number): AsyncGenerator<Conversation> {
  const inTool = new Map<string, File>();
  for await (const file of filesSince(since, transcripts(), 1, /^(?!agent-).*\.jsonl$/)) {
    inTool.set(basename(file.path, ".jsonl"), file);
  }
  for await (const file of filesSince(since, appSessions(), 2, APP_SESSION)) {
    const { sessionId, cliSessionId, isArchived, ...session } = recordIn(file.path) ?? {};
    if (isArchived === true || typeof sessionId !== "string") continue;
    const cli = textOf(cliSessionId) ?? undefined;
    const transcript = cli && inTool.get(cli);
    if (cli) inTool.delete(cli);
    const summary = transcript ? claudeSummary(transcript) : null;

    const folder = textOf(session.originCwd) ?? textOf(session.cwd) ?? summary?.folder;
    const named = textOf(session.title);
    if (!folder || LAUNCHED.test(summary?.first ?? "") || LAUNCHED.test(named ?? "")) continue;
    const activeAt = Math.max(timeOf(session.lastActivityAt), (transcript || file).changedAt);
    const startedAt = timeOf(session.createdAt) || (summary?.startedAt ?? activeAt);
    const title = named ?? summary?.title ?? summary?.first ?? "";
    const ended = summary?.ended ?? true;
    yield { harness: "claude-app", ref: sessionId, cli, folder, ended, title, startedAt, activeAt };
  }
  // Those of the app are taken out by now.
  for (const [ref, file] of inTool) {
    await breathe();
    const { folder, first, title, ended, startedAt, typed } = claudeSummary(file);
    if (!typed || !folder || !first || LAUNCHED.test(first)) continue;
    const activeAt = file.changedAt;
    yield { harness: "claude-cli", ref, folder, ended, title: title ?? first, startedAt, activeAt };
  }
}

function claudeSummary({ path, changedAt }: File) {
  const { head, tail } = endsOf(path);
  const entries = [...head, ...tail];
  const begun = entries
    .filter(({ type, isSidechain, isMeta }) => type === "user" && !isSidechain && !isMeta)
    .find((entry) => promptOf(entry));
  const last = tail.findLast(
    ({ type, isSidechain }) => (type === "user" || type === "assistant") && !isSidechain,
  );
  return {
    folder: entries.map(({ cwd }) => textOf(cwd)).find(Boolean),
    /** The first thing that the user wrote. */
    first: begun && promptOf(begun),
    title: entries
      .filter(({ type }) => type === "custom-title")
      .findLast(({ customTitle }) => matches(customTitle, /\S/))?.customTitle as string | undefined,
    ended: last?.type === "assistant" && recordOf(last.message)?.stop_reason === "end_turn",
    startedAt: entries.map(({ timestamp }) => timeOf(timestamp)).find(Boolean) ?? changedAt,
    /** Whether a person wrote that in a terminal. */
    typed: begun !== undefined && isTyped(begun),
  };
}

function promptOf({ message }: Entry): string | null {
  const content = recordOf(message)?.content;
  return recordsOf(content).some(({ type }) => type === "tool_result") ? null : promptText(content);
}

function isTyped({ entrypoint, turnOrigin, origin }: Entry): boolean {
  const program = textOf(entrypoint);
  const isTerminal = program !== null && program !== "claude-desktop" && !program.startsWith("sdk");
  return isTerminal && turnOrigin !== "sdk" && (recordOf(origin)?.kind ?? "human") === "human";
}

export async function* traces(): AsyncGenerator<WorkTrace> {
  for await (const { path, level } of filesSince(0, appSessions(), 2, APP_SESSION)) {
    if (level < 2) continue;
    const { originCwd, cwd, lastActivityAt, createdAt } = recordIn(path) ?? {};
    const at = timeOf(lastActivityAt) || timeOf(createdAt);
    yield { folder: originCwd || cwd, source: "claude-app", at };
  }
  for (const folder of keysOf(claudeConfig()?.projects)) {
    const worked = join(transcripts(), folder.replace(/[^a-zA-Z0-9]/g, "-"));
    let at = 0;
    for await (const { changedAt } of filesSince(0, worked, 0, /\.jsonl$/)) at = Math.max(at, changedAt);
    yield { folder, source: "claude-cli", at };
  }
}
