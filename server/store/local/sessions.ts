import { randomUUID } from "node:crypto";
import { randomId } from "../../device/random-id.ts";
import { nowStamp } from "../../domain/dates.ts";
import { SESSION_URL } from "../../domain/sessions.ts";
import type { AskStatus, Session, SessionAsk, SessionEvent } from "../../domain/types.ts";
import { usageOf } from "../../domain/usage.ts";
import type { AskFilter, AskInput, SessionFilter, SessionInput, SessionPatch } from "../contract.ts";
import { IN_LIST, pickColumns, updateRow } from "./core.ts";
import { db } from "./db.ts";
import { frozen, keptEventIds, keptSessions } from "./plan-cache.ts";
import type { Value } from "./sqlite.ts";

type SessionRow = Omit<Session, "deviceId" | "usage"> & { usage: string | null };

function readSessions(ids?: string[]): Session[] {
  return db()
    .all<SessionRow>(
      `SELECT id, task_id AS taskId, agent, surface, folder, branch, url, status, started_at AS startedAt,
        finished_at AS finishedAt, ended_at AS endedAt, note, cli_session_id AS cliSessionId, usage
      FROM sessions ${ids ? `WHERE id ${IN_LIST}` : ""}`,
      ...(ids ? [JSON.stringify(ids)] : []),
    )
    .map((row) => frozen({ ...row, deviceId: null, usage: row.usage ? usageOf(row.usage) : null }));
}

/** Newest first. Without an account there is only this computer, so no session belongs to one of several. */
export function listSessions({ taskId, status, surface, agent, deviceId }: SessionFilter = {}): Session[] {
  if (deviceId) return [];
  return keptSessions(readSessions).filter(
    (session) =>
      (taskId === undefined || session.taskId === taskId) &&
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
  const id = randomId();
  db().insert("sessions", {
    id,
    task_id: input.taskId,
    agent: input.agent,
    surface: input.surface ?? "terminal",
    folder: input.folder ?? null,
    branch: input.branch ?? null,
    status: input.status ?? "starting",
    started_at: input.startedAt ?? nowStamp(),
    finished_at: input.finishedAt ?? null,
    cli_session_id: input.cliSessionId ?? null,
  });
  return getSession(id)!;
}

export function updateSession(sessionId: string, patch: SessionPatch): void {
  const columns = pickColumns(patch, {
    status: "status",
    folder: "folder",
    finishedAt: "finished_at",
    endedAt: "ended_at",
    note: "note",
    branch: "branch",
    cliSessionId: "cli_session_id",
    url: "url",
  });
  if (typeof patch.url === "string" && !SESSION_URL.test(patch.url)) delete columns.url;
  if (patch.usage !== undefined) columns.usage = patch.usage && JSON.stringify(patch.usage);
  updateRow("sessions", sessionId, columns);
}

export function addSessionEvent(sessionId: string, kind: string, text = ""): void {
  db().insert("session_events", { session_id: sessionId, at: nowStamp(), kind, text });
}

export function sessionEvents(sessionId: string): SessionEvent[] {
  return sessionEventsFor([sessionId])[sessionId]!;
}

export function sessionEventsFor(sessionIds: string[]): Record<string, SessionEvent[]> {
  const events: Record<string, SessionEvent[]> = {};
  for (const id of sessionIds) events[id] = [];
  if (sessionIds.length === 0) return events;
  const ids = keptEventIds(sessionIds);
  const rows = db().all<SessionEvent>(
    `SELECT id, session_id AS sessionId, at, kind, text FROM session_events
    WHERE session_id ${IN_LIST} ${ids ? `AND id ${IN_LIST}` : ""} ORDER BY at, id`,
    JSON.stringify(sessionIds),
    ...(ids ? [JSON.stringify(ids)] : []),
  );
  for (const row of rows) events[row.sessionId]!.push(row);
  return events;
}

/** When each session's work was last marked done. */
export function doneTimes(): Map<string, string> {
  const rows = db().all<{ id: string; at: string }>(
    "SELECT session_id AS id, max(at) AS at FROM session_events WHERE kind = 'done' GROUP BY session_id",
  );
  return new Map(rows.map(({ id, at }) => [id, at]));
}

type AskRow = Omit<SessionAsk, "deviceId" | "remoteOk" | "answeredVia">;

function readAsks(conditions: string, ...values: Value[]): SessionAsk[] {
  return db()
    .all<AskRow>(
      `SELECT id, session_id AS sessionId, kind, tool, text, asked_at AS askedAt, expires_at AS expiresAt,
        status, answer, answered_at AS answeredAt
      FROM session_asks ${conditions}`,
      ...values,
    )
    .map((row) => ({
      ...row,
      kind: row.kind === "permission" ? "permission" : "question",
      deviceId: null,
      remoteOk: false,
      answeredVia: row.status === "answered" ? "computer" : null,
    }));
}

export function createAsk(input: AskInput): SessionAsk {
  const id = randomUUID();
  db().insert("session_asks", {
    id,
    session_id: input.sessionId,
    kind: input.kind,
    tool: input.tool ?? null,
    text: input.text,
    asked_at: new Date().toISOString(),
    expires_at: input.expiresAt,
  });
  return getAsk(id)!;
}

export function getAsk(askId: string): SessionAsk | null {
  return readAsks("WHERE id = ?", askId)[0] ?? null;
}

export function listAsks({ sessionIds, status }: AskFilter = {}): SessionAsk[] {
  const lists = Object.entries({ session_id: sessionIds, status }).filter(([, list]) => list !== undefined);
  const conditions = lists.map(([column]) => `AND ${column} ${IN_LIST}`).join(" ");
  return readAsks(
    `WHERE true ${conditions} ORDER BY asked_at DESC LIMIT 200`,
    ...lists.map(([, list]) => JSON.stringify(list)),
  );
}

/** Only the first answer counts, and only while the agent still waits for it. */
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
  if (changes === 0) throw new Error("This was answered already, or the agent stopped waiting for it.");
  return getAsk(askId)!;
}

export function settleAsk(askId: string, status: AskStatus): void {
  db().run("UPDATE session_asks SET status = ? WHERE id = ? AND status = 'pending'", status, askId);
}
