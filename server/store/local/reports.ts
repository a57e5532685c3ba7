import { removeImageFiles } from "../../device/images.ts";
import { nowStamp } from "../../domain/dates.ts";
import { diffOf } from "../../domain/diffs.ts";
import { readJson } from "../../domain/json.ts";
import { criteriaOf, linksOf } from "../../domain/reports.ts";
import { isAnswers } from "../../domain/sessions.ts";
import { taskHref } from "../../domain/tasks.ts";
import { cut, strings } from "../../domain/text.ts";
import type {
  Attachment,
  ImageMime,
  Outcome,
  ReportBrief,
  SessionReport,
  StoredImage,
  Task,
} from "../../domain/types.ts";
import type { AttachmentInput, ReportInput } from "../contract.ts";
import { IN_LIST, updateRow } from "./core.ts";
import { db, tx } from "./db.ts";
import { listSessions } from "./sessions.ts";
import { isBusy, type Value } from "./sqlite.ts";

export function createReport(input: ReportInput): number {
  return tx(() => {
    const id = db().insert("reports", {
      session_id: input.sessionId,
      task_id: input.taskId,
      outcome: input.outcome ?? "done",
      summary: input.summary.trim(),
      details: input.details?.trim() ?? "",
      criteria: JSON.stringify(input.criteria ?? []),
      verify: JSON.stringify(input.verify ?? []),
      questions: JSON.stringify(input.questions ?? []),
      links: JSON.stringify(input.links ?? []),
      follow_ups: JSON.stringify(input.followUps ?? []),
      created_at: input.createdAt ?? nowStamp(),
      diff: input.diff ? JSON.stringify(input.diff) : null,
    });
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
  return readReports("WHERE reports.task_id = ? ORDER BY reports.id DESC LIMIT 1", taskId)[0] ?? null;
}

export function latestSessionReport(sessionId: string): SessionReport | null {
  return readReports("WHERE reports.session_id = ? ORDER BY reports.id DESC LIMIT 1", sessionId)[0] ?? null;
}

type BriefRow = Pick<SessionReport, "id" | "sessionId" | "outcome" | "changes" | "changesAt"> & {
  questions: string;
  images: number;
};

export function reportBriefs(sessionIds: string[]): Map<string, ReportBrief> {
  if (sessionIds.length === 0) return new Map();
  const rows = db().all<BriefRow>(
    `SELECT id, session_id AS sessionId, outcome, questions, changes, changes_at AS changesAt,
      (SELECT count(*) FROM attachments WHERE task_id = reports.task_id AND report_id = reports.id) AS images
    FROM reports
    WHERE id IN (SELECT max(id) FROM reports WHERE session_id ${IN_LIST} GROUP BY session_id)`,
    JSON.stringify(sessionIds),
  );
  return new Map(
    rows.map(({ id, sessionId, outcome, questions, images, changes, changesAt }) => [
      sessionId,
      {
        id,
        outcome,
        questions: strings(readJson(questions)).length,
        images,
        changes: changes && changesAt ? { at: changesAt, answers: isAnswers(changes) } : null,
      },
    ]),
  );
}

export function reportsForSessions(sessionIds: string[]): Map<string, SessionReport[]> {
  if (sessionIds.length === 0) return new Map();
  const reports = readReports(
    `WHERE reports.session_id ${IN_LIST} ORDER BY reports.id DESC`,
    JSON.stringify(sessionIds),
  );
  return Map.groupBy(reports, (report) => report.sessionId);
}

export function reportsForTasks(taskIds: number[], each = 5): Map<number, SessionReport[]> {
  if (taskIds.length === 0) return new Map();
  const reports = readReports(
    `WHERE reports.id IN (
      SELECT id FROM (
        SELECT id, row_number() OVER (PARTITION BY task_id ORDER BY id DESC) AS place
        FROM reports WHERE task_id ${IN_LIST}
      ) WHERE place <= ?
    ) ORDER BY reports.id DESC`,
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

type ListField = "criteria" | "verify" | "questions" | "links" | "followUps";
type ReportRow = Omit<SessionReport, ListField | "diff" | "images"> &
  Record<ListField | "diff", string | null>;

/** Three reads, however many reports. */
function readReports(conditions: string, ...values: Value[]): SessionReport[] {
  const rows = db().all<ReportRow>(
    `SELECT reports.id, reports.session_id AS sessionId, reports.task_id AS taskId, sessions.agent, outcome,
      summary, details, criteria, verify, questions, links, follow_ups AS followUps, created_at AS createdAt,
      changes, changes_at AS changesAt, diff
    FROM reports JOIN sessions ON sessions.id = reports.session_id ${conditions}`,
    ...values,
  );
  if (rows.length === 0) return [];
  const images = Map.groupBy(
    readImages(`WHERE report_id ${IN_LIST}`, JSON.stringify(rows.map((row) => row.id))),
    (image) => image.reportId,
  );
  const followUps = new Map(rows.map((row) => [row.id, strings(readJson(row.followUps))]));
  const tasks = tasksByKey([...followUps.values()].flat());
  return rows.map((row) => ({
    ...row,
    criteria: criteriaOf(readJson(row.criteria)),
    verify: strings(readJson(row.verify)),
    questions: strings(readJson(row.questions)),
    links: linksOf(readJson(row.links)),
    followUps: followUps.get(row.id)!.map((key) => {
      const task = tasks.get(key);
      return { key, title: task?.title ?? null, href: task ? taskHref(task) : null };
    }),
    images: images.get(row.id) ?? [],
    diff: diffOf(row.diff),
  }));
}

type NamedTask = Pick<Task, "key" | "title" | "areaId" | "projectId">;

function tasksByKey(keys: string[]): Map<string, NamedTask> {
  if (keys.length === 0) return new Map();
  const tasks = db().all<NamedTask>(
    `SELECT key, title, area_id AS areaId, project_id AS projectId FROM tasks WHERE key ${IN_LIST}`,
    JSON.stringify(keys),
  );
  return new Map(tasks.map((task) => [task.key, task]));
}

/** Ids are random: images of one second, such as "before" and "after", keep the order in which they came. */
function readImages(conditions: string, ...values: Value[]): Attachment[] {
  return db().all<Attachment>(
    `SELECT id, task_id AS taskId, session_id AS sessionId, report_id AS reportId, mime, bytes, width, height,
      caption, created_at AS createdAt
    FROM attachments ${conditions} ORDER BY created_at, rowid`,
    ...values,
  );
}

/** Records an image that is already on the disk. Its file goes again when that fails. */
export function addAttachment(image: StoredImage, input: AttachmentInput): Attachment {
  const { id, file, mime, bytes, width, height } = image;
  try {
    db().insert("attachments", {
      id,
      file,
      mime,
      bytes,
      width,
      height,
      task_id: input.taskId,
      session_id: input.sessionId ?? null,
      report_id: input.reportId ?? null,
      caption: cut(input.caption?.trim() ?? "", 500),
      created_at: nowStamp(),
    });
  } catch (error) {
    // While another program holds the plan's file, this is tried again.
    if (!isBusy(error)) removeImageFiles([file]);
    throw error;
  }
  return readImages("WHERE id = ?", id)[0]!;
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
