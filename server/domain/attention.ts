import { momentOf } from "./dates.ts";
import { isLiveSession } from "./sessions.ts";
import { oneLine } from "./text.ts";
import { createTranslator, type Translator } from "./translate.ts";
import type {
  AgentPlan,
  AttentionKind,
  EventKind,
  Language,
  PlanStep,
  Session,
  SessionEvent,
} from "./types.ts";

/** What a session's events, given oldest first, say about it. */

const WORDS: Readonly<Record<AttentionKind, string>> = {
  waiting: "Waiting for you",
  permission: "Asks your permission",
  input: "Has a question",
  question: "Has a question",
  limit: "Paused: usage limit",
  capacity: "Paused: model at capacity",
  locked: "Conversation open elsewhere",
  error: "Paused: agent error",
  setup: "Check agent startup",
  send_prompt: "Send the first message",
};

/** The kinds of events that mean the session needs the user. */
export const ATTENTION_KINDS = Object.keys(WORDS) as readonly AttentionKind[];

/** Kinds whose text the system wrote itself, in English. All others carry the agent's or the user's own words. */
const WRITTEN_HERE: readonly string[] = [
  "started",
  "opened",
  "sending",
  "picked_up",
  "connected",
  "mcp_status",
  "waiting",
  "permission",
  "input",
  "limit",
  "resumed",
  "closed",
  "ended",
  "failed",
  "setup",
  "send_prompt",
  "capacity",
  "locked",
  "error",
  "done",
  "working",
  "issue",
  "changes_requested",
  "attached",
  "answered",
] satisfies EventKind[];

/** How long an agent may be quiet before it is taken to wait for the user. */
export const QUIET_MS = 90_000;

export function isAttention(kind: string): kind is AttentionKind {
  return Object.hasOwn(WORDS, kind);
}

const NEUTRAL: readonly string[] = ["connected", "environment", "mcp_status"] satisfies EventKind[];

/** Facts about a session's surroundings: they neither start nor end an attention. */
export const isNeutralEvent = (kind: string) => NEUTRAL.includes(kind);

/** The event for which the session needs the user now. */
export function attentionOf<Event extends { kind: string }>(events: readonly Event[]) {
  const needsUser = (event: Event): event is Event & { kind: AttentionKind } => isAttention(event.kind);
  const newest = events.findLast((event) => !isNeutralEvent(event.kind));
  return newest && needsUser(newest) ? newest : null;
}

export function attentionWords(kind: string): string {
  return isAttention(kind) ? WORDS[kind] : WORDS.question;
}

/** Whether the agent has taken the task up since it was started, sent back or reopened. */
export function checkedIn(events: readonly SessionEvent[]): boolean {
  return events
    .slice(events.findLastIndex(isRestart) + 1)
    .some(({ kind }) => kind === "picked_up" || kind === "attached");
}

/** Since when the agent of a live session should have taken the task up; null once it has. */
export function awaitedSince(
  session: Pick<Session, "status" | "startedAt">,
  events: readonly SessionEvent[],
): string | null {
  if (!isLiveSession(session) || checkedIn(events)) return null;
  return events.findLast(isRestart)?.at ?? session.startedAt;
}

export const isOverdue = (since: string | null, now: Date = new Date()) =>
  since !== null && now.getTime() - momentOf(since, now.getTime()) > QUIET_MS;

/** A live session that hasn't checked in for a while probably waits for an answer in its terminal. */
export const waitingInTerminal = (
  session: Pick<Session, "status" | "startedAt">,
  events: readonly SessionEvent[],
  now?: Date,
) => isOverdue(awaitedSince(session, events), now);

const STARTS: readonly string[] = ["started", "opened", "resumed", "changes_requested"] satisfies EventKind[];

/** What a session began with or goes on from: an event that says how its agent was started last. */
export const isStart = ({ kind }: Pick<SessionEvent, "kind">) => STARTS.includes(kind);

/** Whether the session is a conversation that the user began and only attached: nothing reports on it by itself. */
export const isAttached = (events: readonly SessionEvent[]) =>
  events.findLast((event) => isStart(event) || event.kind === "attached")?.kind === "attached";

/** When the session was last heard of, in milliseconds. For hours an agent at work may tell only what it uses. */
export const lastHeardAt = (
  { startedAt, usage }: Pick<Session, "startedAt" | "usage">,
  events: readonly SessionEvent[],
) =>
  Math.max(momentOf(startedAt), momentOf(events.at(-1)?.at ?? startedAt), Date.parse(usage?.at ?? "") || 0);

const ENDS: readonly string[] = ["finished", "done", "closed", "ended"] satisfies EventKind[];

/** Whether the user closed the session, whose agent may go on. */
export const wasClosedByUser = (events: readonly SessionEvent[]) =>
  events.findLast(({ kind }) => ENDS.includes(kind))?.kind === "closed";

/**
 * Whether the session's agent works in a terminal that the planner opened, and so tells of its end. It also goes on there
 * when the user has marked its work as finished.
 */
export function isInOwnTerminal(
  { surface }: Pick<Session, "surface">,
  events: readonly SessionEvent[],
): boolean {
  const last = events.findLast(
    (event) =>
      isRestart(event) ||
      event.kind === "started" ||
      event.kind === "attached" ||
      (ENDS.includes(event.kind) && !endedByYou(event)),
  );
  if (last && isRestart(last)) return true;
  return surface === "terminal" && (!last || (last.kind === "started" && !isFromOutside(last)));
}

/** Whether the session was resumed after its end, and hasn't ended since. */
export const isOpenAgain = (events: readonly SessionEvent[]) =>
  events.findLast(({ kind }) => kind === "resumed" || ENDS.includes(kind))?.kind === "resumed";

/** The event for which the user is needed now. That an agent waits is no news once it has handed its work back. */
export function needOf(session: Pick<Session, "status">, events: readonly SessionEvent[]) {
  const event = attentionOf(events);
  if (isLiveSession(session)) return event;
  return event?.kind !== "waiting" && isOpenAgain(events) ? event : null;
}

/** Whether the session's agent was last opened in a terminal. */
export function isInTerminal(
  { surface }: Pick<Session, "surface">,
  events: readonly SessionEvent[],
): boolean {
  const start = events.findLast(isStart);
  return start?.kind === "resumed" ? isRestart(start) : surface === "terminal";
}

// Sentences by which events are known again. Stored plans hold them: a reworded one is known beside the one before it.

/** What is noted of a session that the user's own agent began. */
export const STARTED_OUTSIDE = "Started outside Tavrenly";
const OUTSIDE: readonly string[] = /* not translated */ [STARTED_OUTSIDE, "Started outside Ombrisk"];

/** Whether the event tells of a conversation that the planner didn't begin. */
export const isFromOutside = ({ kind, text }: Pick<SessionEvent, "kind" | "text">) =>
  kind === "attached" || (kind === "started" && OUTSIDE.includes(text));

/** Why a session ended whose task nobody needs any more. */
export const TASK_CANCELED = "The task was canceled";

/** The terminal is a new one for a session that still counts as running in another. */
export const reopenedText = (isLive: boolean) =>
  isLive ? "Reopened in a new terminal" : "Reopened in a terminal";

const isReopened = (text: string) => [true, false].some((isLive) => text.startsWith(reopenedText(isLive)));

function isRestart({ kind, text }: SessionEvent): boolean {
  return kind === "changes_requested" || (kind === "resumed" && isReopened(text));
}

export const endedByYouText = (summary: string) =>
  summary ? `You marked it finished: ${summary}` : "You marked it finished";

/** Whether an agent has handed the session's work back since its own one was started last. */
export function wasHandedBack(events: readonly SessionEvent[]): boolean {
  const last = events.findLast((event) => event.kind === "finished" || isStart(event));
  return last?.kind === "finished" && !endedByYou(last);
}

/** Whether the user has ended the session since its agent was started last. */
export function wasEndedByYou(events: readonly SessionEvent[]): boolean {
  const last = events.findLast((event) => ENDS.includes(event.kind) || isStart(event));
  return last !== undefined && (last.kind === "closed" || endedByYou(last));
}

/** The user may end the work in the agent's place. */
export const endedByYou = ({ kind, text }: Pick<SessionEvent, "kind" | "text">) =>
  kind === "finished" && text.startsWith(endedByYouText(""));

/** For a permission of which only the agent's terminal says what it is for. */
export const permissionThereText = /* translated */ (agent: string) =>
  `${agent} asks for your permission in its terminal`;

export function eventLine(event: Pick<SessionEvent, "kind" | "text">, language: Language = "en"): string {
  const { kind, text } = event;
  const t = createTranslator(language);
  if (kind === "plan") {
    const steps = text.split("\n").filter((line) => /^\[[ x]\] /.test(line));
    const done = steps.filter((line) => line.startsWith("[x]"));
    return t("Plan: {0} of {1} steps done", [done.length, steps.length]);
  }
  // What an agent wants to do may be a whole script.
  if (kind === "permission") return t.generated(oneLine(text, 300) || kind);
  if (kind === "environment") return environmentText(text || kind, t);
  return WRITTEN_HERE.includes(kind) || endedByYou(event) ? t.generated(text || kind) : text || kind;
}

/** What an agent says it runs with is put together from these words and from names. */
const RUNS = /* translated */ [
  "runs as",
  "runs with",
  ", with",
  "the MCP servers",
  "the Claude account's connectors",
  "the servers of its plugins",
  "no other MCP servers",
];

export function environmentText(text: string, t: Translator): string {
  if (t.language === "en") return text;
  return text.replace("says it ", "").replace(new RegExp(RUNS.join("|"), "g"), (words) => t(words));
}

export function planOf(events: readonly SessionEvent[]): AgentPlan | null {
  const plan = events.findLast(({ kind }) => kind === "plan");
  if (!plan) return null;
  const lines = plan.text.split("\n").map((line) => /^\[([ x])\] (.+)$/s.exec(line));
  const steps = lines.flatMap((step) => (step ? [{ text: step[2]!, done: step[1] === "x" }] : []));
  return steps.length > 0 ? { steps, at: plan.at } : null;
}

export function planText(steps: readonly PlanStep[]): string {
  return steps.map(({ text, done }) => `[${done ? "x" : " "}] ${text}`).join("\n");
}

export const mcpProblemsText = (agent: string, missing: readonly string[]) =>
  `Not available to ${agent}: ${missing.join(", ")}`;

/** What the agent lacks of its MCP servers, as it was last reported. */
export function mcpProblemsOf(events: readonly SessionEvent[]): string | null {
  const report = events.findLast(({ kind }) => kind === "mcp_status");
  return /^Not available to [^:]+: (.+)$/.exec(report?.text ?? "")?.[1] ?? null;
}
