/*
 * Maps sessions and their events between records and table columns. `newSession` and
 * `newSessionEvent` build the columns of a new row, `sessionChange` those of an update, and
 * `sessionOf` fills the gaps when a stored row is read. The fields in `CHANGING` serve both the
 * table and the updates, so a field added there can be stored and patched at once.
 */
import { randomId } from "../../device/random-id.ts";
import { nowStamp } from "../../domain/dates.ts";
import { SESSION_URL } from "../../domain/sessions.ts";
import type { EventKind, Session, SessionEvent } from "../../domain/types.ts";
import { usageOf } from "../../domain/usage.ts";
import type { SessionInput, SessionPatch } from "../contract.ts";
import { type Columns, pickColumns, type Table } from "./table.ts";

/** What changes in the course of a session. */
const CHANGING = {
  status: "status",
  folder: "folder",
  finishedAt: "finished_at",
  endedAt: "ended_at",
  note: "note",
  branch: "branch",
  cliSessionId: "cli_session_id",
  url: "url",
  usage: "usage",
} satisfies Record<keyof SessionPatch, string>;

export const SESSIONS: Table<Session> = {
  name: "sessions",
  columns: {
    id: "id",
    taskId: "task_id",
    agent: "agent",
    surface: "surface",
    deviceId: "device_id",
    startedAt: "started_at",
    ...CHANGING,
  },
  forms: { usage: "json" },
};

/**
 * A row without a surface counts as a terminal session, the same default that `newSession` writes.
 */
export const sessionOf = (row: Session): Session => ({
  ...row,
  surface: row.surface ?? "terminal",
  usage: usageOf(row.usage),
});

export const newSession = (input: SessionInput): Columns & { id: string } => {
  const given = {
    ...input,
    surface: input.surface ?? "terminal",
    status: input.status ?? "starting",
    startedAt: input.startedAt ?? nowStamp(),
  };
  // The id comes last, so it wins over an `id` that `input` might carry.
  return { ...pickColumns(given, SESSIONS.columns), id: randomId() };
};

export function sessionChange(patch: SessionPatch): Columns {
  const columns = pickColumns(patch, CHANGING);
  // A link of the wrong form is dropped and the stored one stays, while the rest of the patch
  // still applies. A null passes, which clears the link.
  if (typeof patch.url === "string" && !SESSION_URL.test(patch.url)) delete columns.url;
  return columns;
}

export const SESSION_EVENTS: Table<SessionEvent> = {
  name: "session_events",
  columns: { id: "id", sessionId: "session_id", at: "at", kind: "kind", text: "text" },
  forms: {},
};

export const newSessionEvent = (sessionId: string, kind: EventKind, text: string): Columns => ({
  session_id: sessionId,
  at: nowStamp(),
  kind,
  text,
});
