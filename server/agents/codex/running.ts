import { closeSync, existsSync, openSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { safeStat } from "../../device/folders.ts";
import { recordOf, recordsOf } from "../../domain/json.ts";
import type { Found, Observation, Sought } from "../heard.ts";
import { sessionIssue } from "../issues.ts";
import { type Entry, filesBelow, firstEntries, lastEntries } from "../transcripts.ts";
import { transcripts } from "./conversations.ts";
import { dir } from "./settings.ts";

export const programs = null;
export const unheard = null;

/** It goes on with a conversation in one place only: a second terminal would cut the first one off. */
export async function isOpen(conversation: string): Promise<boolean | string | null> {
  const held = locks();
  if (!held?.get(conversation)) return held && false;
  return "Codex still has this conversation open. Go on in its terminal, or close that first.";
}

/** One file for each conversation that is open, and for some that were. Earlier versions have none. */
export function locks() {
  const folder = join(dir(), "thread-writer-locks");
  if (!existsSync(folder)) return null;
  const locks = readdirSync(folder).flatMap((name) => {
    const [, conversation] = /^([\da-f-]{36})\.lock$/.exec(name) ?? [];
    if (!conversation) return [];
    const isOpen = isLocked(join(folder, name));
    // It may have been given back just now.
    const file = safeStat(join(folder, name));
    return file ? [[conversation, isOpen ? file.mtimeMs : null] as const] : [];
  });
  return new Map(locks);
}

/** What makes the system refuse a file at once that another program has locked. Linux has no such thing. */
const UNLESS_LOCKED = { win32: 0x1000_0000, darwin: 0x24 }[process.platform as string];

function isLocked(file: string): boolean {
  try {
    if (UNLESS_LOCKED === undefined) {
      return readFileSync("/proc/locks", "utf8").includes(`:${statSync(file).ino} `);
    }
    closeSync(openSync(file, UNLESS_LOCKED));
    return false;
  } catch (failure) {
    return (failure as NodeJS.ErrnoException).code !== "ENOENT";
  }
}

/** The folder may hold years of work, so a look through it ends here. */
const MOST_ENTRIES = 20_000;
const MOST_UNKNOWN_READ = 32;
const WINDOW = 524_288;

const TRANSCRIPT = /^rollout-.*-([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.jsonl$/;

/** How the message begins that the planner starts its sessions with. */
const OPENING = /Tavrenly task [A-Z][A-Z0-9]{1,7}-\d+, session ([0-9a-f]{16})[.:] /g;

type Conversation = { file: string; conversation: string };

/** The sessions' conversations, by session. */
export async function turns(sessions: readonly Sought[]): Promise<Map<string, Found>> {
  const known = new Map(sessions.map((session) => [session.conversation, session]));
  const unknown = sessions.filter(({ conversation }) => !conversation);
  const earliest = Math.min(...sessions.map(({ since }) => since));
  /** Null where there is more than one. */
  const files = new Map<string, Conversation | null>();
  let unread = MOST_UNKNOWN_READ;

  for await (const { path: file, name } of filesBelow(transcripts(), 3, MOST_ENTRIES)) {
    const conversation = TRANSCRIPT.exec(name)?.[1];
    if (!conversation) continue;
    let id = known.get(conversation)?.id;
    if (!id && unknown.length > 0 && unread > 0 && (safeStat(file)?.mtimeMs ?? 0) >= earliest) {
      unread--;
      id = startedFor(file, conversation, unknown);
    }
    if (id) files.set(id, files.has(id) ? null : { file, conversation });
  }

  const found = new Map<string, Found>();
  for (const [id, one] of files) {
    if (one) found.set(id, { conversation: one.conversation, observation: observe(one) });
  }
  return found;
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

function observe({ file, conversation }: Conversation): Observation | null {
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
