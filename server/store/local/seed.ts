import { randomId } from "../../device/random-id.ts";
import { addDaysStr, mondayOf, toDateStr, toStamp } from "../../domain/dates.ts";
import {
  EDGES,
  type Hours,
  ONE_OFF,
  PREFERENCES,
  PROJECTS,
  type SampleSession,
  SESSIONS,
  TASKS,
  WEEKLY,
} from "../sample.ts";
import type { Connection } from "./sqlite.ts";

const AREAS = [
  { id: "work", name: "Work", key: "WRK", color: "#6A8DC3" },
  { id: "personal", name: "Personal", key: "PER", color: "#70B192" },
  { id: "health", name: "Health", key: "HLT", color: "#B97C97" },
  { id: "learning", name: "Learning", key: "LRN", color: "#9485C0" },
  { id: "dev", name: "Dev", key: "DEV", color: "#68AAB9" },
];

/** Fills an empty file with the default areas, and with the sample plan unless it should stay empty. */
export function seedLocal(connection: Connection, mode: "sample" | "empty"): void {
  AREAS.forEach((area, sort) => {
    connection.insert("areas", { ...area, sort });
  });
  if (mode === "sample") seedSample(connection, new Date());
}

function seedSample(connection: Connection, now: Date): void {
  const today = toDateStr(now);
  const monday = toDateStr(mondayOf(now));
  const day = (days: number) => addDaysStr(today, days);
  const ago = (minutes: number) => toStamp(new Date(now.getTime() - minutes * 60_000));

  PROJECTS.forEach(({ area, start, target, agent = null, after = null, ...project }, sort) => {
    connection.insert("projects", {
      ...project,
      area_id: area,
      start_date: day(start),
      target_date: day(target),
      agent,
      after_project_id: after,
      sort,
    });
  });

  const taskIds = new Map<string, number>();
  for (const [key, task] of Object.entries(TASKS)) {
    const taskId = connection.insert("tasks", {
      key,
      area_id: AREAS.find((area) => key.startsWith(area.key))!.id,
      project_id: task.project ?? null,
      title: task.title,
      description: task.text ?? "",
      status: task.status ?? "todo",
      priority: task.priority ?? 0,
      due_date: task.due === undefined ? null : day(task.due) + (task.at ? `T${task.at}` : ""),
      planned_date: task.planned === undefined ? null : day(task.planned),
      estimate_min: task.minutes ?? 60,
      labels: JSON.stringify(task.label ? [task.label] : []),
      agent: task.agent ?? null,
      sort_order: task.sort ?? 0,
      created_at: ago(4320),
      updated_at: ago(0),
      completed_at: task.status === "done" ? ago(90) : null,
      done_when: JSON.stringify(task.doneWhen ?? []),
    });
    taskIds.set(key, taskId);
    task.subtasks?.forEach(([title, done], sort) => {
      connection.insert("subtasks", { task_id: taskId, title, done: done === "done", sort });
    });
  }
  for (const [first, then] of EDGES) {
    connection.insert("edges", { from_task_id: taskIds.get(first)!, to_task_id: taskIds.get(then)! });
  }

  const addEvent = (title: string, area: string, on: string, [start, end]: Hours, weekly: boolean) => {
    connection.insert("events", {
      title,
      area_id: area,
      start_at: `${on}T${start}`,
      end_at: `${on}T${end}`,
      recurrence: weekly ? "weekly" : null,
    });
  };
  for (const { title, area, weekday, hours } of WEEKLY) {
    addEvent(title, area, addDaysStr(monday, weekday), hours, true);
  }
  for (const { title, area, on, hours } of ONE_OFF) addEvent(title, area, day(on), hours, false);

  for (const session of SESSIONS) seedSession(connection, session, taskIds.get(session.task)!, ago);

  // They outlive a plan: the samples of an earlier one may still be there.
  const saved = new Set(
    connection.all<{ text: string }>("SELECT text FROM preferences").map(({ text }) => text),
  );
  for (const [topic, source, text] of PREFERENCES) {
    if (saved.has(text)) continue;
    connection.insert("preferences", { topic, source, text, updated_at: ago(0) });
  }
}

function seedSession(
  connection: Connection,
  session: SampleSession,
  taskId: number,
  ago: (minutes: number) => string,
): void {
  const sessionId = randomId();
  connection.insert("sessions", {
    id: sessionId,
    task_id: taskId,
    agent: "claude",
    branch: `agent/${session.task.toLowerCase()}`,
    status: session.ended === undefined ? "finished" : "done",
    started_at: ago(session.started),
    finished_at: ago(session.finished),
    ended_at: session.ended === undefined ? null : ago(session.ended),
    note: session.note,
  });
  for (const [minutes, kind, text] of session.events ?? []) {
    connection.insert("session_events", { session_id: sessionId, at: ago(minutes), kind, text });
  }
  if (!session.report) return;
  const { details, criteria, verify, questions } = session.report;
  connection.insert("reports", {
    session_id: sessionId,
    task_id: taskId,
    summary: session.note,
    details,
    criteria: JSON.stringify(criteria),
    verify: JSON.stringify(verify),
    questions: JSON.stringify(questions),
    created_at: ago(session.finished),
  });
}
