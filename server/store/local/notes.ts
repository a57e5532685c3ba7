import { randomUUID } from "node:crypto";
import { localNoteDisplays, publishNoteDisplays } from "../../device/note-displays.ts";
import { cut } from "../../domain/text.ts";
import type { DisplayInfo, NoteRequestStatus, TaskNoteRequest } from "../../domain/types.ts";
import type { NoteRequestInput } from "../contract.ts";
import { NOTE_REQUESTS, newNoteRequest } from "../records/note-request.ts";
import { db, tx } from "./db.ts";
import { insertRow, rowsOf } from "./rows.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const MAX_WAITING = 24;

const readRequests = rowsOf(NOTE_REQUESTS, { deviceId: "''" });

const at = (time: number) => new Date(time).toISOString();

export function createTaskNoteRequest(input: NoteRequestInput): TaskNoteRequest {
  return tx(() => {
    const now = Date.now();
    const connection = db();
    connection.run("DELETE FROM task_note_requests WHERE expires_at < ?", at(now - DAY));
    const { waiting } = connection.one<{ waiting: number }>(
      `SELECT count(*) AS waiting FROM task_note_requests
      WHERE status IN ('pending', 'dispatched') AND expires_at > ?`,
      at(now),
    )!;
    if (waiting >= MAX_WAITING) {
      throw new Error("Too many notes are waiting to be opened. Wait for the desktop app.");
    }
    const id = randomUUID();
    insertRow("task_note_requests", {
      id,
      ...newNoteRequest(input),
      requested_at: at(now),
      expires_at: at(now + 2 * MINUTE),
    });
    return readRequests("WHERE id = ?", id)[0]!;
  });
}

export function listTaskNoteRequests(_deviceId: string): TaskNoteRequest[] {
  const since = at(Date.now() - 10 * MINUTE);
  return readRequests("WHERE requested_at >= ? ORDER BY requested_at DESC LIMIT 40", since);
}

/** Changes nothing when the request has moved on from the expected status, so that each step happens once. */
export function settleTaskNoteRequest(
  requestId: string,
  expected: NoteRequestStatus,
  status: NoteRequestStatus,
  note: string | null = null,
): boolean {
  const { changes } = db().run(
    "UPDATE task_note_requests SET status = ?, note = ? WHERE id = ? AND status = ?",
    status,
    note && cut(note, 500),
    requestId,
    expected,
  );
  return changes > 0;
}

export function getTaskNoteDisplays(_deviceId: string): DisplayInfo | null {
  return localNoteDisplays("local");
}

export function saveTaskNoteDisplays(_deviceId: string, displays: DisplayInfo): void {
  publishNoteDisplays("local", displays);
}
