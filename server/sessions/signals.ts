import { DRIVERS } from "../agents/drivers.ts";
import { issueEvent, sessionIssue } from "../agents/issues.ts";
import { isUuid } from "../device/random-id.ts";
import { cutOffSessions } from "../device/tokens.ts";
import { AGENT_LABEL } from "../domain/agents.ts";
import { attentionOf, checkedIn, permissionThereText } from "../domain/attention.ts";
import { momentOf, nowStamp } from "../domain/dates.ts";
import { recordsOf } from "../domain/json.ts";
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
  await store.addSessionEvent(sessionId, "working", `${AGENT_LABEL[session.agent]} is working again`);
}

/** What an agent's hooks tell of, each with an address of its own. */
export const HOOK_KINDS = ["start", "prompt", "tool", "stop", "failure", "notify", "turn"] as const;
export type HookKind = (typeof HOOK_KINDS)[number];

export type HookSignal = {
  /** The session of the call's token, and the one that its address names. */
  sessionId: string;
  hookedId: string;
  kind: HookKind;
  payload: Record<string, unknown>;
};

/** The session that a hook speaks for, from the conversation that it names. */
export async function hookSession(
  sessionId: string,
  hookedId: string,
  conversation?: unknown,
): Promise<Session | null> {
  const session = sessionId === hookedId ? await store.getSession(sessionId) : null;
  if (!session || !(await mayAsk(session))) return null;
  if (hooksOf(session).nameConversation) await follow(session, conversation);
  return session;
}

const hooksOf = ({ agent }: Session) => DRIVERS[agent].sessions.hooks;

/** Those that an agent runs only once its user has allowed them. */
const ALLOWED_ONCE: readonly HookKind[] = ["start", "prompt", "tool", "stop"];

/** An agent whose turn is over waits for no permission: one that was refused in its terminal is told by nothing else. */
const ENDS_TURN: readonly HookKind[] = ["stop", "turn", "failure", "prompt"];

const LATE_MS = 2_000;

/** Turns what a hook tells into the session's events. Codex tells of one stop twice at the same time. */
export const recordSignal = (signal: HookSignal): Promise<void> =>
  inTurn("signals", signal.sessionId, () => record(signal));

async function record({ sessionId, hookedId, kind, payload }: HookSignal): Promise<void> {
  const session = sessionId === hookedId ? await store.getSession(sessionId) : null;
  if (!session) return;
  const { nameConversation, runAside, noteRun } = hooksOf(session);
  if (nameConversation || kind === "start") await follow(session, payload.session_id);
  if (!(await mayAsk(session))) return;
  // Codex has each conversation named in another one, which tells of its turn too.
  if (kind === "turn" && payload["thread-id"] !== conversationOf(session)) return;
  if (ALLOWED_ONCE.includes(kind)) noteRun();
  if (kind === "stop" && delegates(sessionId, payload)) return;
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
      await endAnsweredHolds(sessionId, payload);
      // That of a turn's last tool may be heard after its end.
      if (runAside && Date.now() - restsSince(sessionId) < LATE_MS) return;
      return goOn(sessionId);
    case "failure": {
      const code = payload.error_type ?? payload.error;
      const message = payload.message ?? payload.error_details ?? payload.last_assistant_message;
      const issue = issueEvent(session.agent, sessionIssue(code, message));
      if (attentionOf(await store.sessionEvents(sessionId))?.kind === issue.kind) return;
      return store.addSessionEvent(sessionId, issue.kind, issue.text);
    }
    default: {
      if (kind !== "notify") noteTurn(sessionId, true);
      const notice = kind === "notify" ? noticeOf(payload, session) : waits(agent);
      if (!notice) return goOn(sessionId);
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
function delegates(sessionId: string, { background_tasks: tasks }: HookSignal["payload"]): boolean {
  const isWaiting = recordsOf(tasks).some(({ type, status }) => type === "subagent" && status === "running");
  if (isWaiting) delegating.add(sessionId);
  else delegating.delete(sessionId);
  return isWaiting;
}

/** What a turn asks at once may be heard before that it began. */
async function asksAlready(session: Session): Promise<boolean> {
  const attention = hooksOf(session).runAside ? attentionOf(await store.sessionEvents(session.id)) : null;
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

function noticeOf(payload: HookSignal["payload"], session: Session): Notice | null {
  const agent = AGENT_LABEL[session.agent];
  const need = hooksOf(session).readNotice(payload, session.cliSessionId);
  if (!need) return null;
  if (need.question) return asksItself(agent, need.question);
  if (need.kind === "permission") return ["permission", permissionThereText(agent)];
  return need.kind === "input" ? ["input", `${agent} asks for your input in its terminal`] : waits(agent);
}

/** Who answers a permission in the terminal has the tool run: the planner needn't ask any more. */
async function endAnsweredHolds(
  sessionId: string,
  { tool_name: tool, tool_input: input }: HookSignal["payload"],
) {
  if (typeof tool !== "string") return;
  const text = describeToolUse(toolName(tool), input);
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
