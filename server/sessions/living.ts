import { setTimeout } from "node:timers/promises";
import { conversationFolder, conversationStart, conversationsTold } from "../agents/conversations.ts";
import { DRIVERS } from "../agents/driver.ts";
import type { Locks, OpenConversation } from "../agents/heard.ts";
import { cliCommand } from "../agents/tools.ts";
import { isUuid } from "../device/random-id.ts";
import {
  attentionOf,
  isAttached,
  isFromOutside,
  isInTerminal,
  isNeutralEvent,
  isStart,
  lastHeardAt,
  QUIET_MS,
} from "../domain/attention.ts";
import { momentOf, toStamp } from "../domain/dates.ts";
import type { Agent, Session, SessionEvent } from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";
import { store } from "../store/facade.ts";
import { holdsPermission } from "./asks.ts";
import { mayAsk } from "./open-again.ts";
import { conversationsOf, knownConversations } from "./outside.ts";
import {
  hasConnected,
  isBeingOpened,
  noteAgentActivity,
  noteEnded,
  programs,
  recordUnheard,
} from "./signals.ts";

// An agent whose program was killed, or ended while no planner ran, tells nobody.

/** Once a minute, for a job that comes round every ten seconds. */
const BETWEEN_LOOKS = 55_000;

const looks = processWide("agent-looks", () => ({ at: 0 }));

/** Asking the agents takes them half a second: once a minute is enough, and once a new one may be judged. */
export async function lookAtAgents(
  sessions: readonly Session[],
  events: Readonly<Record<string, SessionEvent[]>>,
): Promise<void> {
  const now = Date.now();
  const judged = sessions.filter((session) => mayJudge(session, events[session.id] ?? [], now));
  const isNew = (session: Session) => !mayJudge(session, events[session.id] ?? [], looks.at);
  if (judged.length === 0 || (Math.abs(now - looks.at) < BETWEEN_LOOKS && !judged.some(isNew))) return;
  looks.at = now;
  await lookAt(judged);
}

/** For a conversation whose program isn't known yet: its user may begin another one there at any time. */
export function lookSoon(): void {
  looks.at = 0;
}

/**
 * Whether an agent that can't be found has ended. One that hasn't been heard since its start may stand at a question
 * that comes before its conversation.
 */
function mayJudge(session: Session, events: readonly SessionEvent[], now: number): boolean {
  const start = events.findLastIndex(isStart);
  const startedAt = momentOf(events[start]?.at ?? session.startedAt);
  const isHeard = hasConnected(session.id) || events.slice(start + 1).some(({ kind }) => kind !== "setup");
  const isOwn = session.cliSessionId !== null;
  const mayBeFound = (isOwn || events.slice(start).some(isFromOutside)) && isInTerminal(session, events);
  const isTime = now - startedAt >= (isOwn ? QUIET_MS : WRITING_MS);
  return isHeard && mayBeFound && isTime && !isBeingOpened(session.id);
}

/** Until then the user's own agent has written down which session it was given. */
const WRITING_MS = 5_000;

async function lookAt(sessions: readonly Session[]): Promise<void> {
  for (const [agent, own] of Map.groupBy(sessions, ({ agent }) => agent)) {
    const asked = Date.now();
    const open = await programsOf(agent);
    for (const { id } of own) {
      // It may have gone on meanwhile, or have been opened anew.
      const session = await store.getSession(id);
      const events = await store.sessionEvents(id);
      if (!session || !(await mayAsk(session)) || !mayJudge(session, events, asked)) continue;
      if (!session.cliSessionId) await lookOutside(open, session, events, asked);
      else if (open) {
        const own = await ownIn(open, session);
        if (own) {
          await goOnWith(session, own);
          await noteStatus(session, events, own.status, asked);
        } else if (await hasLeftPrograms(open, session, events)) await end(session);
      } else if (await hasLeftLock(session)) await end(session);
    }
  }
}

/** What the agent's programs have open; null when it can't tell. */
const programsOf = async (agent: Agent): Promise<OpenConversation[] | null> =>
  (await DRIVERS[agent].running.programs?.(cliCommand(agent))) ?? null;

const locksOf = (agent: Agent): Locks | null => DRIVERS[agent].running.locks?.() ?? null;

/**
 * Whether an agent that locks its conversations is gone. It also gives a lock back a minute after its user went on with
 * another conversation, which it doesn't name before the first message there.
 */
async function hasLeftLock(session: Session): Promise<boolean> {
  const { agent, cliSessionId } = session;
  const locks = locksOf(agent);
  const own = locks?.get(cliSessionId!);
  if (own) programs.set(session.id, { program: agent, name: "", at: Date.now() });
  if (!locks || own !== undefined) return own === null;
  const folder = await conversationFolder(agent, cliSessionId);
  const heardAt = await lastEventAt(session);
  const others = (await store.listSessions()).filter(({ id }) => id !== session.id);
  for (const [conversation, since] of locks) {
    const owner = others.find((other) => conversationsOf(other).includes(conversation));
    if (since === null || (owner && (await hadUntil(owner)) >= since)) continue;
    const place = await conversationFolder(agent, conversation);
    if (!place || (place === folder && since >= heardAt)) return false;
  }
  return true;
}

const lastEventAt = async ({ id, startedAt }: Session): Promise<number> =>
  momentOf((await store.sessionEvents(id)).at(-1)?.at ?? startedAt);

/**
 * Until when nobody but the session's own agent can have opened its conversation: that was heard later, or had just been
 * asked for. After that another's user may have picked it.
 */
async function hadUntil(session: Session): Promise<number> {
  return Math.max(await lastEventAt(session), (await lastStartAt(session)) + OPENING_MS);
}

const lastStartAt = async ({ id, startedAt }: Session): Promise<number> =>
  momentOf((await store.sessionEvents(id)).findLast(isStart)?.at ?? startedAt);

/**
 * The program that goes on with the session. In its terminal the user may begin another conversation, or send this one
 * to the background and so into another program: it keeps its name, which begins with the task's key or is the user's.
 */
async function ownIn(
  open: readonly OpenConversation[],
  session: Session,
): Promise<OpenConversation | undefined> {
  const { id, taskId, cliSessionId } = session;
  const seen = programs.get(id);
  const own =
    open.find(({ conversation }) => conversation === cliSessionId) ??
    open.find(({ program }) => program === seen?.program);
  if (own) return own;
  const task = await store.getTask(taskId);
  const known = await knownConversations();
  // An earlier terminal can have such a name too: the key of a deleted task comes back.
  const earliest = (await lastStartAt(session)) - OPENING_MS;
  return open.find(
    ({ conversation, name, startedAt }) =>
      !known.has(conversation) &&
      startedAt > earliest &&
      (name.startsWith(`${task?.key} `) || name === seen?.name),
  );
}

/** How long a terminal may take to start the agent that was asked for, or to say that it has. */
const OPENING_MS = 10_000;

/**
 * Whether an agent is gone whose programs have the session open nowhere. The user may have renamed it, and begun another
 * conversation while the planner was off, or have sent it to the background, where one without a name gets a new one:
 * only the time at which a program was started still tells, until a hook does.
 */
async function hasLeftPrograms(
  open: readonly OpenConversation[],
  { id }: Session,
  events: readonly SessionEvent[],
): Promise<boolean> {
  const start = momentOf(events.findLast(isStart)?.at ?? "");
  const { at: seenAt = Infinity } = programs.get(id) ?? {};
  // What it used may name its new conversation before a hook does.
  const known = await knownConversations(id);
  return !open.some(
    ({ conversation, startedAt, isInBackground }) =>
      !known.has(conversation) &&
      (Math.abs(startedAt - start) < OPENING_MS || (isInBackground && startedAt > seenAt)),
  );
}

/** The conversations in which the user's own agents took sessions up, as of when these were last heard. */
const takers = processWide(
  "session-takers",
  () => new Map<string, { heardAt: number; conversations: string[] }>(),
);

/** Follows a session that the user's own agent began, and ends it once nothing is open that may be it. */
async function lookOutside(
  inPrograms: OpenConversation[] | null,
  session: Session,
  events: SessionEvent[],
  asked: number,
) {
  const { id, agent, startedAt: since } = session;
  const heardAt = lastHeardAt(session, events);
  const open: Open[] | null = inPrograms ?? lockedBy(agent);
  let known = takers.get(id);
  const { program: seen = "" } = programs.get(id) ?? {};
  // Its user may have begun another conversation in the same program.
  const isOwn = ({ conversation, program }: Open) =>
    known?.conversations.includes(conversation) || (seen !== "" && program === seen);
  const ownOnes = () => open?.filter(isOwn) ?? [];
  const isFound = ownOnes().length > 0;
  const mayGoOn = !open || isFound || (await mayGoOnIn(open, session));
  const isGone = !mayGoOn && known !== undefined && known.conversations.length > 0;
  // It may have been resumed as a copy, or have taken the task up again in another conversation.
  if (!known || isGone || (!isFound && known.heardAt !== heardAt)) {
    const told = /* not translated */ `Tavrenly session: ${id}`;
    known = { heardAt, conversations: await conversationsTold(agent, told, momentOf(since)) };
    takers.set(id, known);
  }
  const [newest, ...others] = ownOnes();
  if (!newest && !mayGoOn) return end(session, known.conversations);
  // Where two took it up nobody knows which one works on it. One may be open in two terminals.
  const own = others.every(({ conversation }) => conversation === newest?.conversation) ? newest : undefined;
  const { program = seen, conversation } = own ?? {};
  programs.set(id, { program, name: "", at: Date.now(), conversation });
  if (own?.status) await noteStatus(session, events, own.status, asked);
}

/**
 * Whether the user's own agent may have gone on with another conversation, which nobody tells: one that began after the
 * session, in a program that ran before. All others are open in other terminals.
 */
async function mayGoOnIn(open: Open[], { id, agent, startedAt: since }: Session): Promise<boolean> {
  const others = await knownConversations(id);
  for (const { conversation, startedAt, isInBackground } of open) {
    if (others.has(conversation)) continue;
    if (isInBackground) return true;
    // Sessions only name a second.
    if (startedAt >= momentOf(since) + 1000) continue;
    if ((await conversationStart(agent, conversation)) >= momentOf(since)) return true;
  }
  return false;
}

type Open = Pick<OpenConversation, "conversation" | "startedAt"> & Partial<OpenConversation>;

/** Locks don't tell when their programs were started. */
function lockedBy(agent: Agent): Open[] | null {
  const locks = locksOf(agent);
  const open = [...(locks ?? [])].filter(([, since]) => since !== null);
  return locks && open.map(([conversation]) => ({ conversation, startedAt: 0 }));
}

async function goOnWith({ id, cliSessionId }: Session, { program, name, conversation }: OpenConversation) {
  programs.set(id, { program, name, at: Date.now() });
  if (conversation === cliSessionId) return;
  await recordUnheard(id, "start", { conversation });
}

/** No hook tells of a permission given to an agent in the background, nor of a turn stopped before its first word. */
async function noteStatus(
  { id, cliSessionId }: Session,
  events: SessionEvent[],
  status: string,
  asked: number,
) {
  const last = events.findLast(({ kind }) => !isNeutralEvent(kind));
  // Events only name a second. An attached conversation is followed by its transcript.
  if (!last || momentOf(last.at) + 1000 > asked || isAttached(events)) return;
  const attention = attentionOf(events)?.kind;
  // No hook tells of the user's own agent at all.
  const isOutside = cliSessionId === null;
  const mayGoOn = isOutside || (attention === "permission" && !holdsPermission(id));
  if (status === "busy" && mayGoOn) await noteAgentActivity(id);
  const waits = status === "idle" || status === "shell" || (isOutside && status === "waiting");
  if (waits && (!attention || attention === "permission" || attention === "input")) {
    await recordUnheard(id, "stop");
  }
}

/**
 * Only of conversations that the agent keeps here does it tell whether they are open. One that wasn't seen since the
 * planner started may be gone for weeks.
 */
async function end(session: Session, conversations = conversationsOf(session)): Promise<void> {
  const { id, agent } = session;
  for (const conversation of conversations) {
    if (!(await conversationFolder(agent, conversation))) continue;
    const heardAt = lastHeardAt(session, await store.sessionEvents(id));
    const endedAt = new Date(Math.max(heardAt, programs.get(id)?.at ?? 0));
    // Its user may have been quicker.
    if (!isBeingOpened(id)) await noteEnded(id, id, toStamp(endedAt));
    return;
  }
}

/**
 * Whether the agent goes on with a session whose program ends. Its user may have sent it to the background first, where
 * another program works with a copy of the conversation.
 */
export async function goesOnWithout(session: Session, left: unknown): Promise<boolean> {
  if (!isUuid(left) || !(await mayAsk(session))) return false;
  // The program that ends may still be listed.
  const open = (await programsOf(session.agent))?.filter(({ conversation }) => conversation !== left) ?? [];
  const own = await ownIn(open, session);
  if (own) await goOnWith(session, own);
  return own !== undefined;
}

/** Has the session follow its agent to another conversation, which begins a moment after the one before has ended. */
export async function followToNext(sessionId: string): Promise<void> {
  for (let tries = 0; tries < 5; tries++) {
    await setTimeout(500);
    const session = await store.getSession(sessionId);
    const open = session && (await mayAsk(session)) ? await programsOf(session.agent) : null;
    const own = open && (await ownIn(open, session!));
    if (!own) return;
    await goOnWith(session!, own);
    if (own.conversation !== session!.cliSessionId) return;
  }
}
