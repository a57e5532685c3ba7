import { activeDevice } from "../../account/connection.ts";
import { removeImageFiles } from "../../device/images.ts";
import { DEFAULT_AGENT } from "../../domain/agents.ts";
import type { Agent, Attachment, ImageMime, SessionReport } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import type { StoreFacade } from "../contract.ts";
import { noteWithoutId } from "../on-this-computer.ts";
import { ATTACHMENTS, newAttachment } from "../records/attachment.ts";
import { BRIEFS, briefOf, followUpKeys, newReport, REPORTS, reportsOf } from "../records/report.ts";
import type { Columns } from "../records/table.ts";
import { TASKS } from "../records/task.ts";
import { cloudClient, countOf, inChunks, recordOf, rowOf, rowsOf } from "./frame.ts";
import { allPages } from "./lists.ts";
import { type Changes, removeRow } from "./together.ts";

/** Its images stay with the session, for its next report. */
export const deleteReport: StoreFacade["deleteReport"] = (reportId) => removeRow("reports", reportId);

const ATTACHMENT = `${Object.values(ATTACHMENTS.columns)}, place`;
const REPORT = `*, session:sessions(agent), attachments(${ATTACHMENT})`;

const imagesIn = (rows: Columns[]): Attachment[] =>
  rows.sort((a, b) => Number(a.place) - Number(b.place)).map((row) => recordOf(ATTACHMENTS, row));

async function reportsIn(rows: Columns[]): Promise<SessionReport[]> {
  const reports = rows.map((row) => ({
    ...recordOf(REPORTS, row),
    agent: ((row.session as Columns | null)?.agent ?? DEFAULT_AGENT) as Agent,
  }));
  const cloud = await cloudClient();
  const { key, title, areaId, projectId } = TASKS.columns;
  const named = await inChunks(followUpKeys(reports), (keys) =>
    rowsOf(cloud.from("tasks").select(`${key}, ${title}, ${areaId}, ${projectId}`).in("key", keys)),
  );
  const images = imagesIn(rows.flatMap((row) => row.attachments as Columns[]));
  return reportsOf(
    reports,
    images,
    named.map((row) => recordOf(TASKS, row)),
  );
}

/** The reports of tasks or sessions, newest first. */
async function readReports(column: string, ids: readonly (string | number)[], columns = REPORT) {
  if (ids.length === 0) return [];
  const cloud = await cloudClient();
  const rows = await inChunks(ids, (chunk) =>
    allPages(() => cloud.from("reports").select(columns).in(column, chunk).order("id", { ascending: false })),
  );
  return rows.sort((a, b) => Number(b.id) - Number(a.id));
}

async function latest(column: string, id: string | number): Promise<SessionReport | null> {
  const cloud = await cloudClient();
  const reports = cloud.from("reports").select(REPORT).eq(column, id);
  const rows = await rowsOf(reports.order("id", { ascending: false }).limit(1));
  return (await reportsIn(rows))[0] ?? null;
}

export const latestReport: StoreFacade["latestReport"] = (taskId) => latest("task_id", taskId);

export const latestSessionReport: StoreFacade["latestSessionReport"] = (sessionId) =>
  latest("session_id", sessionId);

export const reportBriefs: StoreFacade["reportBriefs"] = async (sessionIds) => {
  const columns = `${Object.values(BRIEFS.columns)}, attachments(id)`;
  const rows = await readReports("session_id", sessionIds, columns);
  return new Map(
    rows
      // The newest one of each session comes last, and stays.
      .toReversed()
      .map((row) => [
        String(row.session_id),
        briefOf(recordOf(BRIEFS, row), (row.attachments as Columns[]).length),
      ]),
  );
};

export const reportsForSessions: StoreFacade["reportsForSessions"] = async (sessionIds) =>
  Map.groupBy(await reportsIn(await readReports("session_id", sessionIds)), (report) => report.sessionId);

export const reportsForTasks: StoreFacade["reportsForTasks"] = async (taskIds, each = 5) => {
  const byTask = Map.groupBy(await readReports("task_id", taskIds), (row) => row.task_id);
  const newest = [...byTask.values()].flatMap((rows) => rows.slice(0, each));
  return Map.groupBy(await reportsIn(newest), (report) => report.taskId);
};

/** This computer's id in the account; null on the hosted service, where no images lie. */
const ownId = async () => (MODE === "desktop" ? (await activeDevice()).deviceId : null);

export const changes = {
  /** It takes in the images that its session has without one. */
  createReport: async (_shared, input) => ({
    steps: [
      { table: "reports", add: newReport(input) },
      {
        table: "attachments",
        set: {},
        of: { report_id: 0 },
        where: { session_id: input.sessionId, report_id: null },
      },
    ],
    answer: ([[report]]) => Number(report!.id),
  }),

  /** What the user asked to have changed after reading the report. */
  setReportChanges: async (_shared, id, changes, changesAt) => ({
    steps: [{ table: "reports", set: { changes, changes_at: changesAt }, where: { id } }],
  }),

  /** Records an image that is already on the disk. Its file goes again when that fails. */
  async addAttachment(_shared, image, input) {
    const remove = () => removeImageFiles([image.file]);
    const deviceId = await ownId().catch((failure) => {
      remove();
      throw failure;
    });
    const add = { ...newAttachment(image, input), device_id: deviceId };
    return {
      steps: [{ table: "attachments", add, whole: true }],
      answer([[row]]) {
        noteWithoutId(deviceId);
        return recordOf(ATTACHMENTS, row!);
      },
      here: () => remove,
    };
  },
} satisfies Partial<Changes>;

export const attachmentFile: StoreFacade["attachmentFile"] = async (attachmentId) => {
  const cloud = await cloudClient();
  const attachments = cloud.from("attachments").select("file, mime, device_id");
  const row = await rowOf(attachments.eq("id", attachmentId).maybeSingle());
  if (!row) return null;
  // No computer is named while the one that has the image isn't registered.
  const here = MODE === "desktop" && [null, await ownId()].includes(row.device_id as string | null);
  return { file: String(row.file), mime: row.mime as ImageMime, here };
};

export const countSessionImages: StoreFacade["countSessionImages"] = async (sessionId) => {
  const cloud = await cloudClient();
  const attachments = cloud.from("attachments").select("id", { count: "exact", head: true });
  return countOf(attachments.eq("session_id", sessionId));
};

/** Images that wait for their session's next report. */
export const pendingImages: StoreFacade["pendingImages"] = async (sessionIds) => {
  if (sessionIds.length === 0) return new Map();
  const cloud = await cloudClient();
  const rows = await inChunks(sessionIds, (ids) =>
    rowsOf(cloud.from("attachments").select(ATTACHMENT).in("session_id", ids).is("report_id", null)),
  );
  return Map.groupBy(imagesIn(rows), (image) => image.sessionId!);
};
