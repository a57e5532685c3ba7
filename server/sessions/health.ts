import { DRIVERS } from "../agents/driver.ts";
import type { Found, Observation, Unheard } from "../agents/heard.ts";
import { issueEvent } from "../agents/issues.ts";
import { runsHere } from "../agents/this-device.ts";
import { cutOffExpired } from "../device/tokens.ts";
import { AGENT_LABEL, APP_LABEL, desktopStartText } from "../domain/agents.ts";
import {
  attentionOf,
  checkedIn,
  isAttached,
  isNeutralEvent,
  isStart,
  QUIET_MS,
} from "../domain/attention.ts";
import { momentOf } from "../domain/dates.ts";
import { isLiveSession, LIVE_STATUSES } from "../domain/sessions.ts";
import type { AttentionKind, EventKind, Session, SessionEvent } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import { store } from "../store/facade.ts";
import { passOnAnswers, withdrawLostHolds } from "./asks.ts";
import { closeCutOff, endLeftOver } from "./lifecycle.ts";
import { lookAtAgents } from "./living.ts";
import { mayAsk, reopenedSessions } from "./open-again.ts";
import { restingConversations } from "./outside.ts";
import { conversationOf, recordUnheard } from "./signals.ts";

/** The stop that a failure brings about may be told a little later than the failure. */
const SAME_STOP_MS = 5_000;

/** That a turn began is told a moment later, as one of these: it may have failed by then. Events only name a second. */
const SAME_START_MS = 1_000;
const TURN_STARTS: readonly string[] = ["working", "picked_up"] satisfies EventKind[];

const GOES_ON: readonly string[] = [
  "working",
  "picked_up",
  "progress",
  "question",
  "permission",
  "input",
] satisfies EventKind[];

type Notice = { kind: EventKind; text: string };

/**
 * Tells the user of what no hook reports: an agent that never checked in, and turns that failed. Answers whether
 * there are sessions to look after.
 */
export async function checkSessions(): Promise<boolean> {
  if (MODE !== "desktop") return false;
  cutOffExpired();
  await closeCutOff();
  await endLeftOver();
  const live = await store.listSessions({ status: LIVE_STATUSES });
  const here = live.filter(({ surface, deviceId }) => surface !== "cloud" && runsHere(deviceId));
  const sessions = [...here, ...(await reopenedSessions(live))];
  if (sessions.length === 0) return false;
  const ids = sessions.map(({ id }) => id);
  await withdrawLostHolds(ids);
  const events = await store.sessionEventsFor(ids);
  await passOnAnswers(sessions, events);
  await lookAtAgents(sessions, events);
  const startOf = (session: Session) => startedAt(session, events[session.id] ?? []);
  const found = new Map<string, Found>();
  const inTerminal = sessions.filter(({ surface }) => surface === "terminal");
  for (const [agent, own] of Map.groupBy(inTerminal, ({ agent }) => agent)) {
    const { turns } = DRIVERS[agent].running;
    const sought = own.map((session) => ({
      id: session.id,
      conversation: conversationOf(session),
      since: startOf(session),
    }));
    for (const [id, turn] of (await turns?.(sought)) ?? []) found.set(id, turn);
  }
  for (const session of sessions) await check(session, startOf(session), found.get(session.id));
  await followAttached(sessions.filter(({ id }) => isAttached(events[id] ?? [])));
  return true;
}

/** When each was last looked at: only what has changed since is read again. */
const looks = processWide("attached-looks", () => new Map<string, number>());

/** A conversation that was only attached has no hooks: its own files tell whether its agent waits. */
async function followAttached(sessions: readonly Session[]): Promise<void> {
  if (sessions.length === 0) return;
  const now = Date.now();
  const since = Math.min(...sessions.map(({ id }) => looks.get(id) ?? 0));
  const resting = await restingConversations(since, now);
  looks.clear();
  for (const { id } of sessions) looks.set(id, now);
  for (const { id, agent, surface, cliSessionId } of sessions) {
    const rests = cliSessionId === null ? undefined : resting.get(cliSessionId);
    if (rests === undefined) continue;
    const waits = attentionOf(await store.sessionEvents(id)) !== null;
    const session = await store.getSession(id);
    if (rests === waits || !session || !isLiveSession(session)) continue;
    const name = AGENT_LABEL[agent];
    const place = surface === "desktop" ? `the ${APP_LABEL[agent]}` : "its terminal";
    await (rests
      ? store.addSessionEvent(id, "waiting", `${name} is waiting for you in ${place}`)
      : store.addSessionEvent(id, "working", `${name} is working again`));
  }
}

/** What was read may have changed while transcripts were searched: a session that went on is left for next time. */
async function check(before: Session, start: number, found: Found | undefined): Promise<void> {
  const session = await store.getSession(before.id);
  if (!session || session.cliSessionId !== before.cliSessionId || !(await mayAsk(session))) return;
  const events = await store.sessionEvents(session.id);
  if (startedAt(session, events) !== start) return;

  if (found && !conversationOf(session)) {
    await store.updateSession(session.id, { cliSessionId: found.conversation });
  }
  const isLive = isLiveSession(session);
  const notice = isLive ? noticeFor(session, events, found?.observation ?? null) : null;
  if (notice) await store.addSessionEvent(session.id, notice.kind, notice.text);
  if (!isLive && !attentionOf(events)) return;
  const unheard = notice || isAttached(events) ? null : unheardSignal(session, events, found);
  if (unheard) await recordUnheard(session.id, unheard.kind, unheard);
}

/** What may still be open when an agent's turn is over. */
const OPEN: readonly (AttentionKind | undefined)[] = [undefined, "permission", "input", "question"];

/**
 * No agent has a hook for a turn that its user stops in the terminal, and none tells of a tool allowed there
 * before that has run. Their own files do, as of all that happened while no planner was there to hear.
 */
function unheardSignal(session: Session, events: SessionEvent[], found: Found | undefined): Unheard | null {
  const last = lastOfAgent(events);
  if (!last || session.surface !== "terminal" || !OPEN.includes(attentionOf(events)?.kind)) return null;
  const turn = found?.observation;
  const unheard: Unheard | null =
    turn?.kind === "waiting"
      ? { at: turn.at, kind: "turn" }
      : (DRIVERS[session.agent].running.unheard?.(conversationOf(session)) ?? null);
  return unheard && unheard.at >= momentOf(last.at) ? unheard : null;
}

function noticeFor(
  session: Session,
  events: SessionEvent[],
  observation: Observation | null,
  now = Date.now(),
): Notice | null {
  if (session.surface === "desktop") return messageToSend(session, events);
  const told = observation && turnNotice(session, events, observation);
  if (told) return told;
  const isAtWork = observation?.kind === "working" && now - observation.at < QUIET_MS;
  return isAtWork ? null : setupNotice(session, events, now);
}

/** What was heard of the agent last. That its question is settled tells of its user: its turn may have ended before. */
const lastOfAgent = (events: readonly SessionEvent[]) =>
  events.findLast(({ kind }) => kind !== "answered" && !isNeutralEvent(kind));

const startedAt = (session: Session, events: SessionEvent[]) =>
  momentOf(events.findLast(isStart)?.at ?? session.startedAt);

/** The agent's app opens with a message that only the user can send. */
function messageToSend({ agent, status }: Session, events: SessionEvent[]): Notice | null {
  const isKnown =
    checkedIn(events) || attentionOf(events) || events.some(({ kind }) => kind === "send_prompt");
  return status === "starting" && !isKnown ? { kind: "send_prompt", text: desktopStartText(agent) } : null;
}

/** What a turn came to, unless the session's events know it or have gone on since. */
function turnNotice(session: Session, events: SessionEvent[], { at, kind }: Observation): Notice | null {
  if (!(at >= startedAt(session, events))) return null;
  const isFailure = kind !== "working" && kind !== "waiting";
  const last = lastOfAgent(events);
  // The turn that asks something may have begun in the same second.
  if (last && at < momentOf(last.at) + (kind === "working" ? SAME_START_MS : 0)) {
    const beganIt = (event: SessionEvent) =>
      TURN_STARTS.includes(event.kind) && momentOf(event.at) <= at + SAME_START_MS;
    const isSameTurn =
      last.kind === "setup" ||
      beganIt(last) ||
      (last.kind === "waiting" && momentOf(last.at) <= at + SAME_STOP_MS);
    const wentOn = events.some(
      (event) => GOES_ON.includes(event.kind) && momentOf(event.at) > at && !beganIt(event),
    );
    if (!isFailure || !isSameTurn || wentOn) return null;
  }

  const attention = attentionOf(events)?.kind;
  const agent = AGENT_LABEL[session.agent];
  if (isFailure) return attention === kind ? null : issueEvent(session.agent, kind);
  if (kind === "working") return attention ? { kind, text: `${agent} started another turn` } : null;
  return attention ? null : { kind, text: `${agent} is waiting for you in its terminal` };
}

function setupNotice(session: Session, events: SessionEvent[], now: number): Notice | null {
  const working = events.findLast(({ kind }) => kind === "working")?.at ?? session.startedAt;
  const since = Math.max(startedAt(session, events), momentOf(working));
  if (!(now - since >= QUIET_MS) || checkedIn(events) || attentionOf(events)) return null;
  const start = events.findLastIndex(isStart);
  if (events.slice(start + 1).some(({ kind }) => kind === "setup")) return null;
  const agent = AGENT_LABEL[session.agent];
  return {
    kind: "setup",
    text: `${agent} hasn't checked in. Check its existing terminal for sign-in, folder trust, hook review or another startup choice. Complete any prompt shown there. If setup is complete, ask it to call Tavrenly's start_task. If the conversation is open elsewhere, close the other view and retry here.`,
  };
}
