import type { TaskNoteRequest } from "../../domain/types.ts";
import type { NoteRequestInput } from "../contract.ts";
import { type Columns, pickColumns, type Table } from "./table.ts";

/** What a caller gives. */
const GIVEN = {
  deviceId: "device_id",
  taskId: "task_id",
  taskCreatedAt: "task_created_at",
  displayId: "display_id",
  remember: "remember",
} satisfies Record<keyof NoteRequestInput, string>;

export const NOTE_REQUESTS: Table<TaskNoteRequest> = {
  name: "task_note_requests",
  columns: {
    id: "id",
    ...GIVEN,
    status: "status",
    requestedAt: "requested_at",
    expiresAt: "expires_at",
    note: "note",
  },
  forms: { remember: "flag" },
};

export const newNoteRequest = (input: NoteRequestInput): Columns => pickColumns(input, GIVEN);
