import { usesCloud } from "../account/connection.ts";
import { deviceConfig } from "../device/config.ts";
import { AGENT_LABEL } from "../domain/agents.ts";
import { attentionOf } from "../domain/attention.ts";
import { recordOf } from "../domain/json.ts";
import { cut, oneLine } from "../domain/text.ts";
import type { EventKind, Session, SessionAsk, SessionEvent } from "../domain/types.ts";
import { inTurn } from "../process/in-turn.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import { isEnding, lastAnswers } from "../process/stop.ts";
import { store, together } from "../store/facade.ts";

/* Questions and permissions for which an agent waits. */

/** How long a permission, and a question, stays open; and how long one call waits for a question's answer. */
export const PERMISSION_HOLD_MS = 10 * 60_000;
export const QUESTION_OPEN_MS = 30 * 60_000;
export const QUESTION_CALL_MS = 45_000;

/** An answer given on another computer arrives through the store alone. */
const LOOK_AGAIN = 3_000;

/** For each ask that a call of its agent waits on here, what makes that call look at it again. */
const askWaiters = processWide("ask-waiters", () => new Map<string, () => void>());

/** How many permissions of each session are held at the moment. */
const held = processWide("held-permissions", () => new Map<string, number>());

/** Sessions whose agents ended their turn and haven't been heard since, and when that was. */
const resting = processWide("resting-agents", () => new Map<string, number>());

export function noteTurn(sessionId: string, isOver: boolean): void {
  if (isOver) resting.set(sessionId, Date.now());
  else resting.delete(sessionId);
}

export const restsSince = (sessionId: string): number => resting.get(sessionId) ?? 0;

/** Has the call that waits for this ask look at it again. False when none does. */
function wakeAsk(askId: string): boolean {
  const wake = askWaiters.get(askId);
  wake?.();
  return wake !== undefined;
}

/**
 * Hands the user's answer to the call that waits for it. Between two calls of the agent, its session stops asking all
 * the same; one that won't call again by itself needs its user for that.
 */
export async function passOnAnswer({ id, agent }: Session, ask: SessionAsk): Promise<void> {
  if (wakeAsk(ask.id) || ask.kind !== "question") return;
  const attention = attentionOf(await store.sessionEvents(id));
  if (attention?.kind !== "question" || attention.text !== ask.text) return;
  const name = AGENT_LABEL[agent];
  if (resting.has(id)) {
    const text = `${name} stopped before your answer came. Tell it to go on, and it gets the answer.`;
    await store.addSessionEvent(id, "waiting", text);
  } else await logBeforeOpen(id, "answered", `Your answer waits for ${name}`);
}

/** Does the same for answers given on other computers, of which only the account knows. */
export async function passOnAnswers(
  sessions: readonly Session[],
  events: Readonly<Record<string, SessionEvent[]>>,
): Promise<void> {
  const asking = sessions.flatMap((session) => {
    const attention = attentionOf(events[session.id] ?? []);
    return attention?.kind === "question" ? { session, text: attention.text } : [];
  });
  if (asking.length === 0) return;
  const asks = await store.listAsks({ sessionIds: asking.map(({ session }) => session.id) });
  for (const { session, text } of asking) {
    const ask = asks.find((ask) => ask.sessionId === session.id && ask.text === text);
    if (ask && acceptedAnswer(ask) !== null) await passOnAnswer(session, ask);
  }
}

/** Takes an agent's question back: it is asked again in the agent's terminal. */
export async function withdrawAsk(askId: string): Promise<void> {
  await store.settleAsk(askId, "withdrawn");
  wakeAsk(askId);
}

/** Ends what the session's agent asked and nobody can answer any more, with the calls that wait for it. */
export async function withdrawAsks(sessionId: string, only?: SessionAsk["kind"]): Promise<void> {
  const asks = await store.listAsks({ sessionIds: [sessionId], status: ["pending"], kind: only });
  for (const { id } of asks) await withdrawAsk(id);
}

/** From here on the user can't answer the session's questions. The calls that wait for them hear so a little later. */
async function endQuestions(sessionId: string): Promise<SessionAsk[]> {
  const questions = await store.listAsks({ sessionIds: [sessionId], status: ["pending"], kind: "question" });
  for (const { id } of questions) await store.settleAsk(id, "withdrawn");
  return questions;
}

/** Ends the questions of an agent that goes on, though nobody needs its work any more, and tells why. */
export async function dropQuestions(sessionId: string, why: string): Promise<void> {
  const attention = attentionOf(await store.sessionEvents(sessionId));
  const questions = await endQuestions(sessionId);
  // Before the agent hears of it: what that does then is told after this.
  if (attention?.kind === "question") await logBeforeOpen(sessionId, "answered", why);
  for (const { id } of questions) wakeAsk(id);
}

/** Leaves permissions to the agents' terminals for which calls to an earlier server waited: they ended with it. */
export async function withdrawLostHolds(sessionIds: string[]): Promise<void> {
  for (const ask of await store.listAsks({ sessionIds, status: ["pending"] })) {
    if (isLostHold(ask)) await withdrawAsk(ask.id);
  }
}

/** Only of the asks of this computer's agents does it tell. */
export const isLostHold = ({ id, kind, askedAt }: SessionAsk): boolean =>
  kind === "permission" && Date.parse(askedAt) < performance.timeOrigin && !askWaiters.has(id);

/** One agent's must not push those of others out of sight. */
const MOST_OPEN = 20;

/** Puts a question to the user. Null when as many of the session's agent are open as anybody could answer. */
export const openAsk = (session: Session, ...ask: AskParts): Promise<SessionAsk | null> =>
  inTurn("asks", session.id, () => open(session, ...ask));

type AskParts = [kind: SessionAsk["kind"], text: string, tool: string | null, life: number];

async function open(session: Session, ...[kind, text, tool, life]: AskParts): Promise<SessionAsk | null> {
  const pending = await store.listAsks({ sessionIds: [session.id], status: ["pending"] });
  const lapsed = pending.filter(({ expiresAt }) => Date.parse(expiresAt) <= Date.now());
  for (const { id } of lapsed) await store.settleAsk(id, "expired");
  if (pending.length - lapsed.length >= MOST_OPEN) return null;
  const { deviceId, remoteAnswers } = deviceConfig();
  const ask = await store.createAsk({
    sessionId: session.id,
    deviceId,
    kind,
    tool,
    text,
    remoteOk: remoteAnswers,
    expiresAt: new Date(Date.now() + life).toISOString(),
  });
  await store.addSessionEvent(session.id, kind, text);
  return ask;
}

/** Whether the agent's call for this ask waits on this computer. */
export async function askedHere({ deviceId }: Pick<SessionAsk, "deviceId">): Promise<boolean> {
  if (MODE !== "desktop") return false;
  // Computers that the account doesn't know yet have no id, and none of them is another one.
  return !(await usesCloud()) || (deviceId !== null && deviceId === deviceConfig().deviceId);
}

/** An answer from another device counts only where the agent's computer takes such answers. */
export function acceptedAnswer(ask: SessionAsk | null): string | null {
  if (ask?.status !== "answered") return null;
  return ask.answeredVia === "elsewhere" && !ask.remoteOk ? null : ask.answer;
}

/** The accepted answer; null once the wait is over, or the ask is settled without one. */
export async function waitForAnswer(
  { id, sessionId }: SessionAsk,
  wait: number,
  given?: AbortSignal,
): Promise<string | null> {
  // Nothing else may tell that the agent's next turn has begun.
  noteTurn(sessionId, false);
  const end = Date.now() + wait;
  let goOn = () => {};
  const wake = () => goOn();
  askWaiters.set(id, wake);
  lastAnswers.add(wake);
  given?.addEventListener("abort", wake);
  try {
    while (true) {
      // An answer that comes while the ask is being read counts too.
      const woken = new Promise<void>((resolve) => {
        goOn = resolve;
      });
      const ask = await store.getAsk(id);
      const left = end - Date.now();
      if (ask?.status !== "pending" || left <= 0 || given?.aborted || isEnding()) {
        return acceptedAnswer(ask);
      }
      const timer = setTimeout(wake, Math.min(left, LOOK_AGAIN));
      await woken;
      clearTimeout(timer);
    }
  } finally {
    given?.removeEventListener("abort", wake);
    lastAnswers.delete(wake);
    if (askWaiters.get(id) === wake) askWaiters.delete(id);
  }
}

/** Waits for the user to allow or refuse what the agent wants to do. Null leaves it to the agent's terminal. */
export async function holdPermission(
  sessionId: string,
  ask: SessionAsk,
  wait: number,
  given: AbortSignal,
): Promise<"allow" | "deny" | null> {
  held.set(sessionId, (held.get(sessionId) ?? 0) + 1);
  try {
    const answer = await waitForAnswer(ask, wait, given);
    return answer === "allow" || answer === "deny" ? answer : null;
  } finally {
    const left = held.get(sessionId)! - 1;
    if (left > 0) held.set(sessionId, left);
    else held.delete(sessionId);
  }
}

export const holdsPermission = (sessionId: string): boolean => held.has(sessionId);

/** Puts the answer that the session's agent now gets into its log. */
export const logAnswer = (session: Session, ask: SessionAsk, answer: string): Promise<void> =>
  logBeforeOpen(session.id, "working", answeredText(session, ask, answer));

/**
 * After what it tells comes again what else the session's agent still waits for: that would drop out of sight. It waits
 * for no answer to a question while none of its calls does.
 */
export async function logBeforeOpen(sessionId: string, kind: EventKind, ...texts: string[]): Promise<void> {
  const asks = await store.listAsks({ sessionIds: [sessionId], status: ["pending"] });
  const open = asks.find(
    ({ id, kind, expiresAt }) =>
      Date.parse(expiresAt) > Date.now() && (kind === "permission" || askWaiters.has(id)),
  );
  await together(
    ...texts.map((text) => ["addSessionEvent", sessionId, kind, text] as const),
    ...(open ? [["addSessionEvent", sessionId, open.kind, open.text] as const] : []),
  );
}

/** Whether the session's agent has had the answer since it last put the question: its log says so. */
export function hasHeard(session: Session, ask: SessionAsk, events: readonly SessionEvent[]): boolean {
  const asked = events.findLastIndex(({ kind, text }) => kind === "question" && text === ask.text);
  const given = answeredText(session, ask, ask.answer ?? "");
  return events.slice(asked + 1).some(({ text }) => text === given);
}

/** The session's questions, oldest first, whose answers its agent hasn't had. It gets them now. */
export const takeAnswers = (session: Session): Promise<SessionAsk[]> =>
  inTurn("asks", session.id, async () => {
    const [asks, events] = await Promise.all([
      store.listAsks({ sessionIds: [session.id], kind: "question" }),
      store.sessionEvents(session.id),
    ]);
    // What was asked again in the same words has another answer since.
    const newest = asks.filter((ask, at) => asks.findIndex(({ text }) => text === ask.text) === at);
    const unheard = newest
      .filter((ask) => acceptedAnswer(ask) !== null && !hasHeard(session, ask, events))
      .reverse();
    // All at once: were only some of them noted, the agent would never hear those.
    const answers = unheard.map((ask) => answeredText(session, ask, ask.answer!));
    if (answers.length > 0) await logBeforeOpen(session.id, "working", ...answers);
    return unheard;
  });

/** The same for an agent that stops now. Without any, its questions end: nobody would hear an answer from here on. */
export async function takeLastAnswers(session: Session): Promise<SessionAsk[]> {
  const answers = await takeAnswers(session);
  if (answers.length > 0) return answers;
  await endQuestions(session.id);
  return takeAnswers(session);
}

/** What a session's log says once the user has answered. Two questions may have one answer. */
function answeredText({ agent }: Session, { kind, text }: SessionAsk, answer: string): string {
  const said = `${oneLine(answer, 300)} (${oneLine(text, 100)})`;
  if (kind === "question") return `You answered ${AGENT_LABEL[agent]}: ${said}`;
  return answer === "allow" ? `You allowed ${AGENT_LABEL[agent]} to go on` : "You refused it";
}

/** Tools of MCP servers carry their server's name: "mcp__files__read" is read (files), however long both are. */
export function toolName(name: string): string {
  const told = oneLine(name, 400);
  const [, server, tool] = /^mcp__(.+?)__(.+)$/.exec(told) ?? [];
  return server && tool ? `${cut(tool, 47)} (${cut(server, 30)})` : cut(told, 80);
}

/** The part of an agent's own tool's input that says what it is about to do. */
const TELLING = ["command", "file_path", "path", "url", "query", "pattern", "description"];

/** The user allows what they read: more than this they wouldn't. */
const MOST_READ = 10_000;

/** Signs that nobody sees, of which some turn the order of what follows them around. */
const MISLEADING = /[^\P{Cc}\n\t]|[\u202a-\u202e\u2066-\u2069]/gu;

/** What a tool is about to do, line by line. Of another server's tool nobody knows which part tells, so all is shown. */
export function describeToolUse(name: string, input: unknown): string {
  const given = recordOf(input) ?? {};
  const isOthers = name.endsWith(")");
  const telling = TELLING.map((field) => given[field]).find((value) => typeof value === "string" && value);
  const parts = Object.entries(given).map(([field, value]) => `${field}: ${inWords(value)}`);
  const text = telling && !isOthers ? inWords(telling) : parts.join("\n");
  if (!text) return name;
  const use = `${name}: ${text.replace(/\r\n?/g, "\n").replace(MISLEADING, " ")}`;
  return use.length > MOST_READ ? `${cut(use, MOST_READ)}\n…` : use;
}

const inWords = (value: unknown) => (typeof value === "string" ? value : JSON.stringify(value)).trim();
