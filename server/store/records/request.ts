/*
 * Maps requests to launch an agent and requests for a folder between their records and their table
 * columns. The `Table` values name the columns, the `new...` functions turn a caller's input into
 * columns to insert, and the `...Of` functions turn a stored row back into a record. A folder
 * request's target is one `target` in the record but three possible columns in the table, with
 * `TARGETS` as the key for both directions.
 */
import { SURFACE_LABEL } from "../../domain/agents.ts";
import type { FolderRequest, LaunchRequest } from "../../domain/types.ts";
import type { FolderRequestInput, LaunchRequestInput } from "../contract.ts";
import { type Columns, pickColumns, type Table } from "./table.ts";

/** What one computer asks of another. */

export const LAUNCH_REQUESTS: Table<LaunchRequest> = {
  name: "launch_requests",
  columns: {
    id: "id",
    deviceId: "device_id",
    taskId: "task_id",
    agent: "agent",
    kind: "kind",
    surface: "surface",
    targetSessionId: "target_session_id",
    targetFinishedAt: "target_finished_at",
    changes: "changes",
    requestedVia: "requested_via",
    requestedAt: "requested_at",
    expiresAt: "expires_at",
    freshCode: "fresh_code",
    status: "status",
    decidedAt: "decided_at",
    sessionId: "session_id",
    note: "note",
  },
  forms: { freshCode: "flag" },
};

/**
 * An unknown `kind` reads as "start" and an unknown `surface` as null. `Object.hasOwn` keeps
 * inherited names such as "toString" from passing as a surface. A `freshCode` that is missing or
 * null counts as true.
 */
export const launchRequestOf = (row: LaunchRequest): LaunchRequest => ({
  ...row,
  kind: row.kind === "resume" || row.kind === "changes" ? row.kind : "start",
  surface: row.surface && Object.hasOwn(SURFACE_LABEL, row.surface) ? row.surface : null,
  freshCode: row.freshCode !== false,
});

/**
 * `via` has to be renamed first: `pickColumns` ignores a field that the table doesn't name.
 */
export const newLaunchRequest = ({ via, ...input }: LaunchRequestInput): Columns =>
  pickColumns({ ...input, kind: input.kind ?? "start", requestedVia: via }, LAUNCH_REQUESTS.columns);

const TARGETS = { project: "project_id", area: "area_id", task: "task_id" } as const;

/**
 * `target` has no column of its own, so it can't be part of the table's type.
 */
type FolderRequestRow = Omit<FolderRequest, "target">;

export const FOLDER_REQUESTS: Table<FolderRequestRow> = {
  name: "folder_requests",
  columns: {
    id: "id",
    deviceId: "device_id",
    folder: "folder",
    requestedVia: "requested_via",
    requestedAt: "requested_at",
    expiresAt: "expires_at",
    status: "status",
    decidedAt: "decided_at",
    note: "note",
  },
  forms: {},
};

/** `columns` is the row itself: one of its columns says what the folder is for. */
export function folderRequestOf(row: FolderRequestRow, columns: Columns): FolderRequest {
  const kinds = Object.keys(TARGETS) as (keyof typeof TARGETS)[];
  // The first column that holds a value decides: with `project_id` null and `area_id` "work", the
  // kind is "area".
  const kind = kinds.find((kind) => columns[TARGETS[kind]] != null) ?? "task";
  // The id is text for each kind, so task 12 comes back as "12"; `newFolderRequest` makes it a
  // number again.
  return { ...row, target: { kind, id: String(columns[TARGETS[kind]]) } };
}

export const newFolderRequest = ({ deviceId, target, folder, via }: FolderRequestInput): Columns => ({
  device_id: deviceId,
  [TARGETS[target.kind]]: target.kind === "task" ? Number(target.id) : target.id,
  folder,
  requested_via: via,
});
