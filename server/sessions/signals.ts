import { DRIVERS } from "../agents/driver.ts";
import type { Heard, HookKind, Need, Signal } from "../agents/heard.ts";
import { issueEvent } from "../agents/issues.ts";
import { isUuid } from "../device/random-id.ts";
import { cutOffSessions } from "../device/tokens.ts";
import { AGENT_LABEL } from "../domain/agents.ts";
import { attentionOf, checkedIn, permissionThereText } from "../domain/attention.ts";
import { momentOf, nowStamp } from "../domain/dates.ts";
import { isLiveSession } from "../domain/sessions.ts";
import { oneLine } from "../domain/text.ts";
import type { EventKind, Session, SessionAsk, SessionEvent } from "../domain/types.ts";
import { inTurn } from "../process/in-turn.ts";
import { processWide } from "../process/process-wide.ts";
import { knownAttention } from "../store/attention.ts";
import { store, together } from "../store/facade.ts";
import { untilCurrent } from "../store/outdated.ts";
import {
  describeToolUse,
  holdsPermission,
  logBeforeOpen,
  noteTurn,
  restsSince,
  toolName,
  withdrawAsk,
  withdrawAsks,
} from "./asks.ts";
import { isHandedBack, mayAsk } from "./open-again.ts";
import { keepConversation } from "./telemetry.ts";

/** The program through which each session's agent was last heard. Some name it with every request. */
const clients = processWide("session-clients", () => new Map<string, string>());

const MOST_CLIENTS = 20;

/** The sessions whose agents are being opened again, until their events tell of it. */
const launches = processWide("session-launches", () => new Map<string, Promise<void>>());

/** Whether the session's agent is being opened again: what is known of the one before says nothing of it. */
export const isBeingOpened = (sessionId: string) => launches.has(sessionId);

/** Where, under which name and when the sessions' agents were last seen: Claude Code may go on with another conversation. */
export const programs = processWide(
  "session-programs",
  () => new Map<string, { program: string; name: string; at: number; conversation?: string }>(),
);

/**
 * The conversation in which the session's agent works. One that the user began without the planner stays theirs, for
 * whatever comes next: a session that was taken up there has it only while it is seen there.
 */
export const conversationOf = ({ id, cliSessionId }: Session): string | null =>
  cliSessionId ?? programs.get(id)?.conversation ?? null;

/** Keeps which program a session's agent runs in, as the program names itself. */
export async function noteClient(sessionId: string, name: unknown, version: unknown): Promise<void> {
  const launch = launches.get(sessionId);
  if (launch) {
    // The agent needn't wait: Codex begins its first turn without a server that takes a second to answer.
    launch.then(() => noteClient(sessionId, name, version)).catch(() => {});
    return;
  }
  const client = `${oneLine(name, 80)} ${oneLine(version, 40)}`.trim();
  if (!client || clients.get(sessionId) === client) return;
  clients.set(sessionId, client);
  const text = `Connected from ${client}`;
  const events = await store.sessionEvents(sessionId);
  const connected = events.filter(({ kind }) => kind === "connected");
  if (connected.length < MOST_CLIENTS && connected.at(-1)?.text !== text) {
    await store.addSessionEvent(sessionId, "connected", text);
  }
  if (checkedIn(events) || attentionOf(events) || !knowsTask(events)) return;
  const session = await store.getSession(sessionId);
  if (session && isLiveSession(session)) {
    await store.addSessionEvent(sessionId, ...waits(AGENT_LABEL[session.agent]));
  }
}

/**
 * An agent that is resumed tells nothing before its user writes to it, but that it connects. A quick one does so while
 * its terminal still opens: that counts, and its first tool runs, once `launch` has told of the resumption, or failed.
 */
export async function awaitConnection<Result>(
  sessionId: string,
  launch: () => Promise<Result>,
): Promise<Result> {
  const { promise, resolve } = Promise.withResolvers<void>();
  launches.set(sessionId, promise);
  for (const known of [clients, programs, delegating]) known.delete(sessionId);
  try {
    return await launch();
  } finally {
    launches.delete(sessionId);
    resolve();
  }
}

/** Whether the agent has connected since it was opened last, as far as this server knows. */
export const hasConnected = (sessionId: string) => clients.has(sessionId);

/** An agent that uses its tools no longer waits for the user. Its questions still do. */
export async function noteAgentActivity(sessionId: string): Promise<void> {
  await launches.get(sessionId);
  await inTurn("signals", sessionId, () => goOn(sessionId));
}

async function goOn(sessionId: string): Promise<void> {
  noteTurn(sessionId, false);
  let attention = knownAttention(sessionId);
  if (attention === undefined) attention = attentionOf(await store.sessionEvents(sessionId))?.kind;
  if (!attention || (attention === "question" && !(await hasLapsed(sessionId)))) return;
  // Other tools may run beside the one that it asks about.
  const held = attention === "permission" ? await heldAsks(sessionId) : [];
  if (held.length > 0) return showHeld(sessionId, held);
  const session = await store.getSession(sessionId);
  if (!session) return;
  await logBeforeOpen(sessionId, "working", `${AGENT_LABEL[session.agent]} is working again`);
}

type HookCall = {
  /** The session of the call's token, and the one that its address names. */
  sessionId: string;
  hookedId: string;
  payload: Record<string, unknown>;
};

/** The session for which a hook asks for a permission, and what it tells of that. */
export async function permissionAsked({ sessionId, hookedId, payload }: HookCall) {
  const session = sessionId === hookedId ? await store.getSession(sessionId) : null;
  if (!session || !(await mayAsk(session))) return null;
  const heard = hear(session, "permission", payload);
  await follow(session, heard?.conversation);
  return heard && { ...heard, session };
}

const hear = (session: Session, kind: HookKind, payload: HookCall["payload"]): Heard | null =>
  DRIVERS[session.agent].hooks.hear(kind, payload, conversationOf(session));

/** An agent whose turn is over waits for no permission: one that was refused in its terminal is told by nothing else. */
const ENDS_TURN: readonly Signal[] = ["stop", "turn", "failure", "prompt"];

const LATE_MS = 2_000;

type HookSignal = HookCall & { kind: Signal };

/** Turns what a hook tells into the session's events. Codex tells of one stop twice at the same time. */
export const recordSignal = ({ sessionId, hookedId, kind, payload }: HookSignal) =>
  inTurn("signals", sessionId, async () => {
    const session = sessionId === hookedId ? await store.getSession(sessionId) : null;
    const heard = session && hear(session, kind, payload);
    if (heard) await record(session, kind, heard);
  });

/** The same for what no hook told. */
export const recordUnheard = (sessionId: string, kind: Signal, heard: Heard = {}) =>
  inTurn("signals", sessionId, async () => {
    const session = await store.getSession(sessionId);
    if (session) await record(session, kind, heard);
  });

async function record(session: Session, kind: Signal, heard: Heard): Promise<void> {
  const { id: sessionId } = session;
  await follow(session, heard.conversation);
  if (!(await mayAsk(session))) return;
  if (kind === "stop" && delegates(sessionId, heard)) return;
  // One of its agents is done, which counts as a prompt. Others may still ask for permissions.
  if (kind === "prompt" && delegating.has(sessionId)) return goOn(sessionId);
  if (kind === "prompt" && (await asksAlready(session))) return noteTurn(sessionId, false);
  if (ENDS_TURN.includes(kind)) await withdrawAsks(sessionId, "permission");
  // Who has handed the work back only needs its user for what it asks.
  const isBack = isHandedBack(session);
  if (isBack && (kind === "prompt" || kind === "failure")) return goOn(sessionId);
  const agent = AGENT_LABEL[session.agent];
  switch (kind) {
    case "start":
      return;
    case "prompt": {
      noteTurn(sessionId, false);
      const events = await store.sessionEvents(sessionId);
      if (!attentionOf(events) && checkedIn(events)) return;
      const takesUp = !checkedIn(events) && knowsTask(events);
      return store.addSessionEvent(sessionId, takesUp ? "picked_up" : "working", `${agent} is working`);
    }
    case "tool":
      await endAnsweredHolds(sessionId, heard);
      // That of a turn's last tool may be heard after its end.
      if (!inOrder(session) && Date.now() - restsSince(sessionId) < LATE_MS) return;
      return goOn(sessionId);
    case "failure": {
      const issue = issueEvent(session.agent, heard.issue ?? "error");
      if (attentionOf(await store.sessionEvents(sessionId))?.kind === issue.kind) return;
      return store.addSessionEvent(sessionId, issue.kind, issue.text);
    }
    default: {
      if (kind !== "notify") noteTurn(sessionId, true);
      if (heard.goesOn) return goOn(sessionId);
      const notice = noticeOf(heard.need, agent);
      const attention = attentionOf(await store.sessionEvents(sessionId))?.kind;
      const isSettled = kind !== "notify" && (attention === "permission" || attention === "input");
      // Claude Code tells of one permission twice.
      if (isSettled || (!attention && !(isBack && notice[0] === "waiting"))) {
        await store.addSessionEvent(sessionId, ...notice);
      }
    }
  }
}

/** Sessions whose agents were last heard to wait for others that they had started. */
const delegating = processWide("delegating-agents", () => new Set<string>());

/** Whether the agent goes on by itself after this turn, once those are done. */
function delegates(sessionId: string, { goesOn = false }: Heard): boolean {
  if (goesOn) delegating.add(sessionId);
  else delegating.delete(sessionId);
  return goesOn;
}

const inOrder = ({ agent }: Session) => DRIVERS[agent].hooks.inOrder;

/** What a turn asks at once may be heard before that it began. */
async function asksAlready(session: Session): Promise<boolean> {
  const attention = inOrder(session) ? null : attentionOf(await store.sessionEvents(session.id));
  const asks = attention?.kind === "permission" || attention?.kind === "question";
  return asks && Date.now() - momentOf(attention.at) < LATE_MS;
}

/** In its terminal the user may begin another conversation, with which the session goes on. */
async function follow({ id, cliSessionId }: Session, conversation: unknown): Promise<void> {
  if (!isUuid(conversation) || conversation === cliSessionId) return;
  await store.updateSession(id, { cliSessionId: conversation });
  if (cliSessionId) await keepConversation(id, cliSessionId);
}

/** A conversation that goes on in a new terminal has read its task before: it needn't check in again. */
export function knowsTask(events: readonly SessionEvent[]): boolean {
  const asked = events.findLastIndex(({ kind }) => kind === "changes_requested");
  return events.slice(asked + 1).some(({ kind }) => kind === "picked_up" || kind === "attached");
}

type Notice = [kind: EventKind, text: string];

const waits = (agent: string): Notice => ["waiting", `${agent} is waiting for you in its terminal`];
const asksItself = (agent: string, question: string): Notice => [
  "input",
  `${agent} asks in its terminal: ${question}`,
];

function noticeOf(need: Need | undefined, agent: string): Notice {
  if (typeof need === "object") return asksItself(agent, need.question);
  if (need === "permission") return [need, permissionThereText(agent)];
  return need === "input" ? [need, `${agent} asks for your input in its terminal`] : waits(agent);
}

/** Who answers a permission in the terminal has the tool run: the planner needn't ask any more. */
async function endAnsweredHolds(sessionId: string, { tool }: Heard): Promise<void> {
  if (!tool) return;
  const text = describeToolUse(toolName(tool.name), tool.input);
  for (const ask of await heldAsks(sessionId)) if (ask.text === text) await withdrawAsk(ask.id);
}

/** What the session showed may have been answered in its terminal, while it still waits for the user here. */
async function showHeld(sessionId: string, held: readonly SessionAsk[]): Promise<void> {
  const shown = attentionOf(await store.sessionEvents(sessionId))?.text;
  if (held.some(({ text }) => text === shown)) return;
  const { kind, text } = held[0]!;
  await store.addSessionEvent(sessionId, kind, text);
}

/** Whether the question that the session shows had its time without an answer. */
async function hasLapsed(sessionId: string): Promise<boolean> {
  const shown = attentionOf(await store.sessionEvents(sessionId));
  const asks = await store.listAsks({ sessionIds: [sessionId] });
  const ask = asks.find(({ text }) => text === shown?.text);
  return ask !== undefined && Date.parse(ask.expiresAt) <= Date.now();
}

/** The permissions for which the session's agent waits here. */
async function heldAsks(sessionId: string): Promise<SessionAsk[]> {
  if (!holdsPermission(sessionId)) return [];
  const asks = await store.listAsks({ sessionIds: [sessionId], status: ["pending"] });
  return asks.filter(({ kind }) => kind === "permission");
}

/** An agent takes the answer to a question of its own in its terminal alone. */
export const noteOwnQuestion = ({ id, agent }: Session, question: string): Promise<void> =>
  store.addSessionEvent(id, ...asksItself(AGENT_LABEL[agent], question));

/** The agent's program has ended, or its terminal is gone. What ends is told once; the task stays as it is. */
export const noteEnded = (sessionId: string, hookedId: string, endedAt = nowStamp()): Promise<void> =>
  inTurn("signals", sessionId, () =>
    untilCurrent(async () => {
      const session = sessionId === hookedId ? await store.getSession(sessionId) : null;
      if (!session) return;
      const { status } = session;
      const isBack = isHandedBack(session);
      if (await mayAsk(session)) {
        await together(
          ["updateSession", sessionId, { ...(!isBack && { status: "closed" }), endedAt }, { status }],
          ["addSessionEvent", sessionId, "ended", `${AGENT_LABEL[session.agent]} ended its session`],
        );
      }
      cutOffSessions([sessionId]);
      // Nobody waits for the answers any more, and the session may be resumed.
      await withdrawAsks(sessionId);
    }),
  );
