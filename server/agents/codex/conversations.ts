import { join } from "node:path";
import { readJson, recordOf, recordsOf, textOf, timeOf } from "../../domain/json.ts";
import { recordIn, textIn } from "../places.ts";
import type { Conversation, Entry, WorkTrace } from "../transcripts.ts";
import { endsOf, filesSince, LAUNCHED, lineAt, promptText, startOf } from "../transcripts.ts";
import { configFile, dir } from "./settings.ts";

/** One file for each conversation, in folders of years, months and days. */
export const transcripts = () => join(dir(), "sessions");
const TRANSCRIPT = /^rollout-.*\.jsonl$/;

export function ownEntries(entries: Entry[], conversation: string): Entry[] {
  const starts = entries.filter(({ type }) => type === "session_meta");
  return recordsOf(starts.map(({ payload }) => payload)).filter(({ id }) => id === conversation);
}

/** The first line alone tells it. */
export const isInTerminal = (transcript: Buffer) =>
  lineAt(transcript, 0).includes('"originator":"codex-tui"');

export async function* transcriptsOf(conversation: string): AsyncGenerator<string> {
  const form = new RegExp(`^rollout-.*${conversation}\\.jsonl$`);
  for await (const { path } of filesSince(0, transcripts(), 3, form)) yield path;
}

export async function* recent(since: number): AsyncGenerator<Conversation> {
  const names = namesOf();
  for await (const file of filesSince(since, transcripts(), 3, TRANSCRIPT)) {
    const { head, tail } = endsOf(file.path);
    const start = recordOf(head.find(({ type }) => type === "session_meta")?.payload) ?? {};
    const { id, cwd, source, originator, timestamp } = start;
    // Nobody sat in front of the others: another program ran them.
    if (typeof id !== "string" || typeof cwd !== "string" || source === "exec" || recordOf(source)) continue;
    const first = head
      .filter(({ type }) => type === "response_item")
      .map(({ payload }) => recordOf(payload) ?? {})
      .filter(({ type, role }) => type === "message" && role === "user")
      .map(({ content }) => promptText(content))
      .find(Boolean);
    if (!first || LAUNCHED.test(first)) continue;
    const lastTurn = tail
      .filter(({ type }) => type === "event_msg")
      .map(({ payload }) => recordOf(payload)?.type)
      .findLast((type) => type === "task_started" || type === "task_complete" || type === "turn_aborted");
    yield {
      harness: originator === "Codex Desktop" ? "codex-app" : "codex-cli",
      ref: id,
      folder: cwd,
      ended: lastTurn !== "task_started",
      title: names.get(id) ?? first,
      startedAt: timeOf(timestamp) || file.changedAt,
      activeAt: file.changedAt,
    };
  }
}

/** What the user called conversations with Codex. */
function namesOf(): Map<string, string> {
  const lines = (textIn(join(dir(), "session_index.jsonl")) ?? "").split("\n");
  return new Map(
    recordsOf(lines.map(readJson)).flatMap(({ id, thread_name: name }) =>
      typeof id === "string" && typeof name === "string" && name.trim() ? [[id, name] as const] : [],
    ),
  );
}

export async function* traces(): AsyncGenerator<WorkTrace> {
  const state = recordIn(join(dir(), ".codex-global-state.json"));
  for (const project of recordsOf(Object.values(recordOf(state?.["local-projects"]) ?? {}))) {
    const [folder] = Array.isArray(project.rootPaths) ? project.rootPaths : [];
    const name = textOf(project.name) ?? "";
    yield { folder, source: "codex-app", at: timeOf(project.updatedAt), name };
  }
  const headers = /^\[projects\.(?:'([^']*)'|("(?:[^"\\]|\\.)*"))\]/gm;
  for (const [, plain, quoted] of (textIn(configFile()) ?? "").matchAll(headers)) {
    yield { folder: plain ?? readJson(quoted), source: "codex-cli", at: 0 };
  }
  for await (const { path, level, changedAt: at } of filesSince(0, transcripts(), 3, TRANSCRIPT)) {
    const start = startOf(path, 4096);
    // Nobody sat in front of the others: another program ran them.
    if (level < 3 || /"source":(?:"exec"|\{)/.test(start)) continue;
    const folder = readJson(/"cwd":("(?:[^"\\]|\\.)*")/.exec(start)?.[1]);
    const source = start.includes('"originator":"Codex Desktop"') ? "codex-app" : "codex-cli";
    yield { folder, source, at };
  }
}
