import { serviceTime } from "../../account/service-clock.ts";
import { cut } from "../../domain/text.ts";
import type { FolderRequest, LaunchRequest } from "../../domain/types.ts";
import type { StoreFacade } from "../contract.ts";
import { NOTE_REQUESTS, newNoteRequest } from "../records/note-request.ts";
import {
  FOLDER_REQUESTS,
  folderRequestOf,
  LAUNCH_REQUESTS,
  launchRequestOf,
  newFolderRequest,
  newLaunchRequest,
} from "../records/request.ts";
import type { Columns } from "../records/table.ts";
import { cloudClient, mustSucceed, recordOf, rowsOf } from "./frame.ts";
import { addRow } from "./together.ts";

const noteOf = (note: string | null | undefined) => (note ? cut(note, 500) : null);

const NEWEST_FIRST = { ascending: false };

const launchRequestIn = (row: Columns): LaunchRequest => launchRequestOf(recordOf(LAUNCH_REQUESTS, row));

export const listLaunchRequests: StoreFacade["listLaunchRequests"] = async (filter = {}) => {
  const { deviceId, status, taskId, targetSessionId, since, limit = 200 } = filter;
  const cloud = await cloudClient();
  let requests = cloud.from("launch_requests").select();
  if (deviceId) requests = requests.eq("device_id", deviceId);
  if (status) requests = requests.in("status", status);
  if (taskId !== undefined) requests = requests.eq("task_id", taskId);
  if (targetSessionId) requests = requests.eq("target_session_id", targetSessionId);
  if (since) requests = requests.gte("requested_at", serviceTime(Date.parse(since)));
  return (await rowsOf(requests.order("requested_at", NEWEST_FIRST).limit(limit))).map(launchRequestIn);
};

export const createLaunchRequest: StoreFacade["createLaunchRequest"] = async (input) =>
  launchRequestIn(await addRow("launch_requests", newLaunchRequest(input)));

/** Changes nothing once the request was decided, so that each is carried out once. */
export const settleLaunchRequest: StoreFacade["settleLaunchRequest"] = async (id, status, outcome = {}) => {
  const cloud = await cloudClient();
  const columns = {
    status,
    session_id: outcome.sessionId ?? null,
    note: noteOf(outcome.note),
  };
  await mustSucceed(cloud.from("launch_requests").update(columns).eq("id", id).eq("status", "pending"));
};

const folderRequestIn = (row: Columns): FolderRequest => folderRequestOf(recordOf(FOLDER_REQUESTS, row), row);

export const createFolderRequest: StoreFacade["createFolderRequest"] = async (input) =>
  folderRequestIn(await addRow("folder_requests", newFolderRequest(input)));

export const listFolderRequests: StoreFacade["listFolderRequests"] = async (filter = {}) => {
  const { deviceId, status, ids } = filter;
  const cloud = await cloudClient();
  let requests = cloud.from("folder_requests").select();
  if (deviceId) requests = requests.eq("device_id", deviceId);
  if (status) requests = requests.in("status", status);
  if (ids) requests = requests.in("id", ids);
  return (await rowsOf(requests.order("requested_at", NEWEST_FIRST).limit(100))).map(folderRequestIn);
};

export const settleFolderRequest: StoreFacade["settleFolderRequest"] = async (id, status, note) => {
  const cloud = await cloudClient();
  const columns = { status, note: noteOf(note) };
  await mustSucceed(cloud.from("folder_requests").update(columns).eq("id", id).eq("status", "pending"));
};

const MINUTE = 60_000;

export const listTaskNoteRequests: StoreFacade["listTaskNoteRequests"] = async (deviceId) => {
  const cloud = await cloudClient();
  const since = serviceTime(Date.now() - 10 * MINUTE);
  const requests = cloud.from("task_note_requests").select().eq("device_id", deviceId);
  const rows = await rowsOf(
    requests.gte("requested_at", since).order("requested_at", NEWEST_FIRST).limit(40),
  );
  return rows.map((row) => recordOf(NOTE_REQUESTS, row));
};

export const createTaskNoteRequest: StoreFacade["createTaskNoteRequest"] = async (input) =>
  recordOf(NOTE_REQUESTS, await addRow("task_note_requests", newNoteRequest(input)));

/** Changes nothing when the request has moved on from the expected status, so that each step happens once. */
export const settleTaskNoteRequest: StoreFacade["settleTaskNoteRequest"] = async (
  id,
  expected,
  status,
  note,
) => {
  const cloud = await cloudClient();
  const requests = cloud.from("task_note_requests").update({ status, note: noteOf(note) });
  return (await rowsOf(requests.eq("id", id).eq("status", expected).select("id"))).length > 0;
};
