import { removeImageFiles } from "../../device/images.ts";
import type {
  Attachment,
  ImageMime,
  Outcome,
  ReportBrief,
  SessionReport,
  StoredImage,
} from "../../domain/types.ts";
import type { AttachmentInput, ReportInput } from "../contract.ts";
import { ATTACHMENTS, newAttachment } from "../records/attachment.ts";
import {
  BRIEFS,
  type BriefRow,
  briefOf,
  followUpKeys,
  type NamedTask,
  newReport,
  REPORTS,
  type ReportRow,
  reportsOf,
} from "../records/report.ts";
import { db, tx } from "./db.ts";
import { IN_LIST, insertRow, rowsOf, updateRow } from "./rows.ts";
import { listSessions } from "./sessions.ts";
import { isBusy, type Value } from "./sqlite.ts";

export function createReport(input: ReportInput): number {
  return tx(() => {
    const id = insertRow("reports", newReport(input));
    db().run(
      "UPDATE attachments SET report_id = ? WHERE session_id = ? AND report_id IS NULL",
      id,
      input.sessionId,
    );
    return id;
  });
}

/** What the user asked to have changed after reading the report. */
export function setReportChanges(reportId: number, changes: string | null, changesAt: string | null): void {
  updateRow("reports", reportId, { changes, changes_at: changesAt });
}

/** Its images stay with the session, for its next report. */
export function deleteReport(reportId: number): void {
  tx(() => {
    db().run("UPDATE attachments SET report_id = NULL WHERE report_id = ?", reportId);
    db().run("DELETE FROM reports WHERE id = ?", reportId);
  });
}

export function latestReport(taskId: number): SessionReport | null {
  return readReports("WHERE task_id = ? ORDER BY id DESC LIMIT 1", taskId)[0] ?? null;
}

export function latestSessionReport(sessionId: string): SessionReport | null {
  return readReports("WHERE session_id = ? ORDER BY id DESC LIMIT 1", sessionId)[0] ?? null;
}

const briefRows = rowsOf<BriefRow, { images: number }>(BRIEFS, {
  images: "(SELECT count(*) FROM attachments WHERE task_id = reports.task_id AND report_id = reports.id)",
});

export function reportBriefs(sessionIds: string[]): Map<string, ReportBrief> {
  if (sessionIds.length === 0) return new Map();
  const rows = briefRows(
    `WHERE id IN (SELECT max(id) FROM reports WHERE session_id ${IN_LIST} GROUP BY session_id)`,
    JSON.stringify(sessionIds),
  );
  return new Map(rows.map((row) => [row.sessionId, briefOf(row, row.images)]));
}

export function reportsForSessions(sessionIds: string[]): Map<string, SessionReport[]> {
  if (sessionIds.length === 0) return new Map();
  const reports = readReports(`WHERE session_id ${IN_LIST} ORDER BY id DESC`, JSON.stringify(sessionIds));
  return Map.groupBy(reports, (report) => report.sessionId);
}

export function reportsForTasks(taskIds: number[], each = 5): Map<number, SessionReport[]> {
  if (taskIds.length === 0) return new Map();
  const reports = readReports(
    `WHERE id IN (
      SELECT id FROM (
        SELECT id, row_number() OVER (PARTITION BY task_id ORDER BY id DESC) AS place
        FROM reports WHERE task_id ${IN_LIST}
      ) WHERE place <= ?
    ) ORDER BY id DESC`,
    JSON.stringify(taskIds),
    each,
  );
  return Map.groupBy(reports, (report) => report.taskId);
}

/** The tasks that their newest session handed back unfinished, with what it said. */
export function heldOutcomes(): Map<number, Outcome> {
  const unfinished = db().all<{ taskId: number; sessionId: string; outcome: Outcome }>(
    `SELECT task_id AS taskId, session_id AS sessionId, outcome FROM reports
    WHERE outcome <> 'done'
      AND id = (SELECT max(id) FROM reports AS others WHERE others.task_id = reports.task_id)`,
  );
  const byTask = new Map(unfinished.map((report) => [report.taskId, report]));
  const held = new Map<number, Outcome>();
  for (const { id, taskId } of listSessions()) {
    const report = byTask.get(taskId);
    // Only the newest session of each task counts.
    byTask.delete(taskId);
    if (report?.sessionId === id) held.set(taskId, report.outcome);
  }
  return held;
}

const reportRows = rowsOf<ReportRow, Pick<SessionReport, "agent">>(REPORTS, {
  agent: "(SELECT agent FROM sessions WHERE id = reports.session_id)",
});

/** Three reads, however many reports. */
function readReports(rest: string, ...values: Value[]): SessionReport[] {
  const rows = reportRows(rest, ...values);
  if (rows.length === 0) return [];
  const images = readImages(`WHERE report_id ${IN_LIST}`, JSON.stringify(rows.map((row) => row.id)));
  const tasks = db().all<NamedTask>(
    `SELECT key, title, area_id AS areaId, project_id AS projectId FROM tasks WHERE key ${IN_LIST}`,
    JSON.stringify(followUpKeys(rows)),
  );
  return reportsOf(rows, images, tasks);
}

/** Ids are random: images of one second, such as "before" and "after", keep the order in which they came. */
const readImages = (conditions: string, ...values: Value[]): Attachment[] =>
  imageRows(`${conditions} ORDER BY created_at, rowid`, ...values);

const imageRows = rowsOf(ATTACHMENTS);

/** Records an image that is already on the disk. Its file goes again when that fails. */
export function addAttachment(image: StoredImage, input: AttachmentInput): Attachment {
  try {
    insertRow("attachments", newAttachment(image, input));
  } catch (error) {
    // While another program holds the plan's file, this is tried again.
    if (!isBusy(error)) removeImageFiles([image.file]);
    throw error;
  }
  return readImages("WHERE id = ?", image.id)[0]!;
}

export function attachmentFile(
  attachmentId: string,
): { file: string; mime: ImageMime; here: boolean } | null {
  const found = db().one<{ file: string; mime: ImageMime }>(
    "SELECT file, mime FROM attachments WHERE id = ?",
    attachmentId,
  );
  return found ? { ...found, here: true } : null;
}

export function countSessionImages(sessionId: string): number {
  const sql = "SELECT count(*) AS images FROM attachments WHERE session_id = ?";
  return db().one<{ images: number }>(sql, sessionId)!.images;
}

/** Images that wait for their session's next report. */
export function pendingImages(sessionIds: string[]): Map<string, Attachment[]> {
  if (sessionIds.length === 0) return new Map();
  const images = readImages(`WHERE report_id IS NULL AND session_id ${IN_LIST}`, JSON.stringify(sessionIds));
  return Map.groupBy(images, (image) => image.sessionId!);
}
