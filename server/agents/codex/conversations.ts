import { join } from "node:path";
import { safeStat } from "../../device/folders.ts";
import { readJson, recordOf, recordsOf } from "../../domain/json.ts";
import type { Conversation, Conversations, Found, Observation, Sought, WorkTrace } from "../driver.ts";
import { sessionIssue } from "../issues.ts";
import { breathe } from "../pace.ts";
import { recordIn, textIn } from "../places.ts";
import {
  changedAt,
  type Entry,
  endsOf,
  filesBelow,
  filesSince,
  firstEntries,
  firstPrompt,
  LAUNCHED,
  lastEntries,
  lineAt,
  startOf,
  timeOf,
  traceOf,
} from "../transcripts.ts";
import { codexConfigFile, codexDir } from "./settings.ts";

/** One file for each conversation, in folders of years, months and days. */
const codexTranscripts = () => join(codexDir(), "sessions");

export const conversations: Conversations = {
  transcripts: codexTranscripts,
  transcriptsOf,
  ownEntries(entries, conversation) {
    const starts = entries.filter(({ type }) => type === "session_meta");
    return recordsOf(starts.map(({ payload }) => payload)).filter(({ id }) => id === conversation);
  },
  // The first line alone tells it.
  isInTerminal: (transcript) => lineAt(transcript, 0).includes('"originator":"codex-tui"'),
  recent,
  traces: async () => [...tracesOfApp(), ...tracesInConfig(), ...(await tracesOfTool())],
};

async function* transcriptsOf(conversation: string): AsyncGenerator<string> {
  for await (const { path, name } of filesBelow(codexTranscripts(), 3)) {
    if (name.startsWith("rollout-") && name.endsWith(`${conversation}.jsonl`)) yield path;
  }
}

async function recent(since: number): Promise<Conversation[]> {
  const names = namesOf();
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
    found.push({
      harness: originator === "Codex Desktop" ? "codex-app" : "codex-cli",
      ref: id,
      folder: cwd,
      ended: lastTurn !== "task_started",
      title: names.get(id) ?? first,
      startedAt: timeOf(timestamp) || file.changedAt,
      activeAt: file.changedAt,
    });
  }
  return found;
}

/** What the user called conversations with Codex. */
function namesOf(): Map<string, string> {
  const lines = (textIn(join(codexDir(), "session_index.jsonl")) ?? "").split("\n");
  return new Map(
    recordsOf(lines.map(readJson)).flatMap(({ id, thread_name: name }) =>
      typeof id === "string" && typeof name === "string" && name.trim() ? [[id, name] as const] : [],
    ),
  );
}

function tracesOfApp(): WorkTrace[] {
  const state = recordIn(join(codexDir(), ".codex-global-state.json"));
  return Object.values(recordOf(state?.["local-projects"]) ?? {}).flatMap((value) => {
    const { rootPaths, updatedAt, name } = recordOf(value) ?? {};
    const folder = Array.isArray(rootPaths) ? rootPaths[0] : null;
    return traceOf(folder, "codex-app", timeOf(updatedAt), name);
  });
}

function tracesInConfig(): WorkTrace[] {
  const headers = /^\[projects\.(?:'([^']*)'|("(?:[^"\\]|\\.)*"))\]/gm;
  return [...(textIn(codexConfigFile()) ?? "").matchAll(headers)].flatMap(([, plain, quoted]) =>
    traceOf(plain ?? readJson(quoted), "codex-cli", 0),
  );
}

async function tracesOfTool(): Promise<WorkTrace[]> {
  const traces: WorkTrace[] = [];
  for await (const { path, name, level } of filesBelow(codexTranscripts(), 3)) {
    if (level < 3 || !/^rollout-.*\.jsonl$/.test(name)) continue;
    const start = startOf(path, 4096);
    // Nobody sat in front of these: another program ran them.
    if (/"source":(?:"exec"|\{)/.test(start)) continue;
    const folder = readJson(/"cwd":("(?:[^"\\]|\\.)*")/.exec(start)?.[1]);
    const source = start.includes('"originator":"Codex Desktop"') ? "codex-app" : "codex-cli";
    traces.push(...traceOf(folder, source, changedAt(path)));
  }
  return traces;
}

// Codex writes into its transcripts how each turn went, which no hook tells.

/** The folder may hold years of work, so a look through it ends here. */
const MOST_ENTRIES = 20_000;
const MOST_UNKNOWN_READ = 32;
const WINDOW = 524_288;

const TRANSCRIPT = /^rollout-.*-([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.jsonl$/;

/** How the message begins that the planner starts its sessions with. */
const OPENING = /Tavrenly task [A-Z][A-Z0-9]{1,7}-\d+, session ([0-9a-f]{16})[.:] /g;

/** The sessions' conversations, by session. */
export async function findTurns(sessions: readonly Sought[]): Promise<Map<string, Found>> {
  const known = new Map(sessions.map((session) => [session.conversation, session]));
  const unknown = sessions.filter(({ conversation }) => !conversation);
  const earliest = Math.min(...sessions.map(({ since }) => since));
  const files = new Map<string, { file: string; conversation: string }>();
  const ambiguous = new Set<string>();
  let unread = MOST_UNKNOWN_READ;

  for await (const { path: file, name } of filesBelow(codexTranscripts(), 3, MOST_ENTRIES)) {
    const conversation = TRANSCRIPT.exec(name)?.[1];
    if (!conversation) continue;
    let id = known.get(conversation)?.id;
    if (!id && unknown.length > 0 && unread > 0 && (safeStat(file)?.mtimeMs ?? 0) >= earliest) {
      unread--;
      id = startedFor(file, conversation, unknown);
    }
    if (!id) continue;
    if (files.has(id)) ambiguous.add(id);
    files.set(id, { file, conversation });
  }

  return new Map(
    [...files]
      .filter(([id]) => !ambiguous.has(id))
      .map(([id, { file, conversation }]) => [
        id,
        { conversation, observation: observe(file, conversation) },
      ]),
  );
}

const readEntry = ({ type, timestamp, payload }: Entry) => ({
  type,
  at: typeof timestamp === "string" ? Date.parse(timestamp) : Number.NaN,
  payload: recordOf(payload) ?? {},
});

/** The session for which the planner started the conversation, as its first message says. */
function startedFor(file: string, conversation: string, sessions: readonly Sought[]): string | undefined {
  const entries = firstEntries(file, WINDOW).map(readEntry);
  const start = entries.find(({ type, payload }) => type === "session_meta" && payload.id === conversation);
  // Of some terminals Codex says the same as of editors.
  const { source, originator } = start?.payload ?? {};
  if (source !== "cli" && !(source === "vscode" && originator === "codex-tui")) return undefined;
  return entries
    .filter(({ type, payload }) => type === "response_item" && payload.type === "message")
    .filter(({ payload }) => payload.role === "user")
    .flatMap(({ at, payload }) => {
      const texts = recordsOf(payload.content).map(({ type, text }) => (type === "input_text" ? text : ""));
      const named = texts.flatMap((text) => [...String(text).matchAll(OPENING)].map(([, id]) => id!));
      return named.filter((id) => sessions.some((session) => session.id === id && at >= session.since));
    })
    .at(-1);
}

function observe(file: string, conversation: string): Observation | null {
  return lastEntries(file, WINDOW)
    .map(readEntry)
    .reduce<Observation | null>((newest, { type, at, payload }) => {
      const isAbout = type === "event_msg" && (payload.thread_id ?? conversation) === conversation;
      const kind = isAbout ? kindOf(payload) : null;
      return kind && at >= (newest?.at ?? 0) ? { at, kind } : newest;
    }, null);
}

function kindOf({ type, error }: Record<string, unknown>): Observation["kind"] | null {
  if (type === "task_started") return "working";
  if (type === "turn_aborted") return "waiting";
  if (type !== "task_complete") return null;
  const { codex_error_info, message } = recordOf(error) ?? {};
  return error ? sessionIssue(codex_error_info, message) : "waiting";
}
