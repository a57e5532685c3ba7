import { randomUUID } from "node:crypto";
import type { AskStatus, EventKind, Session, SessionAsk, SessionEvent } from "../../domain/types.ts";
import type { AskFilter, AskInput, SessionFilter, SessionInput, SessionPatch } from "../contract.ts";
import { ANSWERED, ASKS, askOf, newAsk } from "../records/ask.ts";
import {
  newSession,
  newSessionEvent,
  SESSION_EVENTS,
  SESSIONS,
  sessionChange,
  sessionOf,
} from "../records/session.ts";
import { db, tx } from "./db.ts";
import { frozen, keptEventIds, keptSessions } from "./plan-cache.ts";
import { checkSeen, IN_LIST, insertRow, rowsOf, updateRow } from "./rows.ts";
import type { Value } from "./sqlite.ts";

const sessionRows = rowsOf(SESSIONS, { deviceId: "NULL" });

const readSessions = (ids?: string[]): Session[] =>
  sessionRows(ids ? `WHERE id ${IN_LIST}` : "", ...(ids ? [JSON.stringify(ids)] : [])).map((row) =>
    frozen(sessionOf(row)),
  );

/** Newest first. Without an account there is only this computer, so no session belongs to one of several. */
export function listSessions(filter: SessionFilter = {}): Session[] {
  const { taskId, taskIds, status, surface, agent, deviceId } = filter;
  if (deviceId) return [];
  return keptSessions(readSessions).filter(
    (session) =>
      (taskId === undefined || session.taskId === taskId) &&
      (!taskIds || taskIds.includes(session.taskId)) &&
      (!status || status.includes(session.status)) &&
      (!surface || session.surface === surface) &&
      (!agent || session.agent === agent),
  );
}

export function getSession(sessionId: string): Session | null {
  return keptSessions(readSessions).find((session) => session.id === sessionId) ?? null;
}

export function latestSession(taskId: number): Session | null {
  return keptSessions(readSessions).find((session) => session.taskId === taskId) ?? null;
}

export function createSession(input: SessionInput): Session {
  const columns = newSession(input);
  insertRow("sessions", columns);
  return getSession(columns.id)!;
}

export function updateSession(sessionId: string, patch: SessionPatch, seen?: Pick<Session, "status">): void {
  tx(() => {
    if (seen) checkSeen(sessionRows("WHERE id = ?", sessionId)[0], seen);
    updateRow("sessions", sessionId, sessionChange(patch));
  });
}

export function addSessionEvent(sessionId: string, kind: EventKind, text = ""): void {
  insertRow("session_events", newSessionEvent(sessionId, kind, text));
}

const eventRows = rowsOf(SESSION_EVENTS);

export function sessionEvents(sessionId: string): SessionEvent[] {
  return sessionEventsFor([sessionId])[sessionId]!;
}

/** Oldest first. Their stamps don't tell: on some nights the clock goes back. */
export function sessionEventsFor(sessionIds: string[]): Record<string, SessionEvent[]> {
  const events: Record<string, SessionEvent[]> = {};
  for (const id of sessionIds) events[id] = [];
  if (sessionIds.length === 0) return events;
  const ids = keptEventIds(sessionIds);
  const rows = eventRows(
    `WHERE session_id ${IN_LIST} ${ids ? `AND id ${IN_LIST}` : ""} ORDER BY id`,
    JSON.stringify(sessionIds),
    ...(ids ? [JSON.stringify(ids)] : []),
  );
  for (const row of rows) events[row.sessionId]!.push(row);
  return events;
}

/** When each session's work was last marked done. */
export function doneTimes(): Map<string, string> {
  const rows = db().all<{ id: string; at: string }>(
    "SELECT session_id AS id, at FROM session_events WHERE kind = 'done' ORDER BY session_events.id",
  );
  return new Map(rows.map(({ id, at }) => [id, at]));
}

/** The ids of those that the user began elsewhere. */
export const attachedSessions = (): string[] =>
  db()
    .all<{ id: string }>("SELECT session_id AS id FROM session_events WHERE kind = 'attached'")
    .map(({ id }) => id);

const askRows = rowsOf(ASKS, {
  deviceId: "NULL",
  remoteOk: "0",
  answeredVia: "CASE status WHEN 'answered' THEN 'computer' END",
});

const readAsks = (rest: string, ...values: Value[]): SessionAsk[] => askRows(rest, ...values).map(askOf);

export function createAsk(input: AskInput): SessionAsk {
  const id = randomUUID();
  insertRow("session_asks", { id, ...newAsk(input), asked_at: new Date().toISOString() });
  return getAsk(id)!;
}

export function getAsk(askId: string): SessionAsk | null {
  return readAsks("WHERE id = ?", askId)[0] ?? null;
}

export function listAsks({ sessionIds, status, kind }: AskFilter = {}): SessionAsk[] {
  const wanted = { session_id: sessionIds, status, kind: kind && [kind] };
  const lists = Object.entries(wanted).filter(([, list]) => list !== undefined);
  const conditions = lists.map(([column]) => `AND ${column} ${IN_LIST}`).join(" ");
  return readAsks(
    `WHERE true ${conditions} ORDER BY asked_at DESC LIMIT 200`,
    ...lists.map(([, list]) => JSON.stringify(list)),
  );
}

export function answerAsk(askId: string, answer: string): SessionAsk {
  const now = new Date().toISOString();
  const { changes } = db().run(
    `UPDATE session_asks SET status = 'answered', answer = ?, answered_at = ?
    WHERE id = ? AND status = 'pending' AND expires_at > ?`,
    answer,
    now,
    askId,
    now,
  );
  if (changes === 0) throw new Error(ANSWERED);
  return getAsk(askId)!;
}

export function settleAsk(askId: string, status: AskStatus): void {
  db().run("UPDATE session_asks SET status = ? WHERE id = ? AND status = 'pending'", status, askId);
}
