import { nowStamp } from "../../domain/dates.ts";
import { diffOf } from "../../domain/diffs.ts";
import { criteriaOf, linksOf } from "../../domain/reports.ts";
import { isAnswers } from "../../domain/sessions.ts";
import { taskHref } from "../../domain/tasks.ts";
import { strings } from "../../domain/text.ts";
import type { Attachment, ReportBrief, SessionReport, Task } from "../../domain/types.ts";
import type { ReportInput } from "../contract.ts";
import type { Columns, Table } from "./table.ts";

/** Its agent is the session's, and the follow-ups are stored as the keys of their tasks. */
export type ReportRow = Omit<SessionReport, "agent" | "images" | "followUps"> & { followUps: string[] };

export const REPORTS: Table<ReportRow> = {
  name: "reports",
  columns: {
    id: "id",
    sessionId: "session_id",
    taskId: "task_id",
    outcome: "outcome",
    summary: "summary",
    details: "details",
    criteria: "criteria",
    verify: "verify",
    questions: "questions",
    links: "links",
    followUps: "follow_ups",
    createdAt: "created_at",
    changes: "changes",
    changesAt: "changes_at",
    diff: "diff",
  },
  forms: {
    criteria: "json",
    verify: "json",
    questions: "json",
    links: "json",
    followUps: "json",
    diff: "json",
  },
};

export type NamedTask = Pick<Task, "key" | "title" | "areaId" | "projectId">;

/** The keys of the tasks that the reports name, each once. */
export const followUpKeys = (rows: readonly ReportRow[]): string[] => [
  ...new Set(rows.flatMap((row) => strings(row.followUps))),
];

/** `images` are those of all reports, `followUps` the tasks that are left of those that they name. */
export function reportsOf(
  rows: readonly (ReportRow & Pick<SessionReport, "agent">)[],
  images: readonly Attachment[],
  followUps: readonly NamedTask[],
): SessionReport[] {
  const imagesOf = Map.groupBy(images, (image) => image.reportId);
  const tasks = new Map(followUps.map((task) => [task.key, task]));
  return rows.map((row) => ({
    ...row,
    details: row.details ?? "",
    criteria: criteriaOf(row.criteria),
    verify: strings(row.verify),
    questions: strings(row.questions),
    links: linksOf(row.links),
    followUps: strings(row.followUps).map((key) => {
      const task = tasks.get(key);
      return { key, title: task?.title ?? null, href: task ? taskHref(task) : null };
    }),
    images: imagesOf.get(row.id) ?? [],
    diff: diffOf(row.diff),
  }));
}

export type BriefRow = Pick<
  ReportRow,
  "id" | "sessionId" | "outcome" | "questions" | "changes" | "changesAt"
>;

const { id, sessionId, outcome, questions, changes, changesAt } = REPORTS.columns;

/** Only what a brief needs: a report can be long. */
export const BRIEFS: Table<BriefRow> = {
  name: "reports",
  columns: { id, sessionId, outcome, questions, changes, changesAt },
  forms: { questions: "json" },
};

export const briefOf = (row: BriefRow, images: number): ReportBrief => ({
  id: row.id,
  outcome: row.outcome,
  questions: strings(row.questions).length,
  images,
  changes: row.changes && row.changesAt ? { at: row.changesAt, answers: isAnswers(row.changes) } : null,
});

export const newReport = (input: ReportInput): Columns => ({
  session_id: input.sessionId,
  task_id: input.taskId,
  outcome: input.outcome ?? "done",
  summary: input.summary.trim(),
  details: input.details?.trim() ?? "",
  criteria: input.criteria ?? [],
  verify: input.verify ?? [],
  questions: input.questions ?? [],
  links: input.links ?? [],
  follow_ups: input.followUps ?? [],
  created_at: input.createdAt ?? nowStamp(),
  diff: input.diff ?? null,
});
