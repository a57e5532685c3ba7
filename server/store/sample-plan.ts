/*
 * Builds the rows of a starting plan, either with just the areas or filled with the sample data.
 * `samplePlan` begins with `emptyPlan` and turns the relative days and minutes of the sample into
 * dates around one `now`. Tasks get their numbers before anything that refers to them is built:
 * sub-tasks, edges, sessions, events and reports look up or reuse those numbers.
 */
import { randomId } from "../device/random-id.ts";
import { addDaysStr, mondayOf, nowStamp, parseLocal, toDateStr, toStamp } from "../domain/dates.ts";
import { noRows, type PlanRows } from "./records/plan.ts";
import type { Columns } from "./records/table.ts";
import { EDGES, type Hours, ONE_OFF, PREFERENCES, PROJECTS, SESSIONS, TASKS, WEEKLY } from "./sample.ts";

/**
 * The `key` is the prefix of the task keys in that area, and the position becomes `sort`.
 */
const AREAS = [
  { id: "work", name: "Work", key: "WRK", color: "#6A8DC3" },
  { id: "personal", name: "Personal", key: "PER", color: "#70B192" },
  { id: "health", name: "Health", key: "HLT", color: "#B97C97" },
  { id: "learning", name: "Learning", key: "LRN", color: "#9485C0" },
  { id: "dev", name: "Dev", key: "DEV", color: "#68AAB9" },
];

/** Nothing but the areas that everybody begins with. */
export const emptyPlan = (): PlanRows => ({
  ...noRows(),
  areas: AREAS.map((area, sort) => ({ ...area, sort })),
});

/**
 * `day` counts forward from today, `ago` counts back from now: with -1, `day` gives yesterday,
 * while `ago(90)` lies an hour and a half in the past.
 */
const moments = (now: Date) => ({
  day: (days: number) => addDaysStr(toDateStr(now), days),
  ago: (minutes: number) => toStamp(new Date(now.getTime() - minutes * 60_000)),
});

/** The same for the same stamp, by which it is known again: also in the hour that comes twice as summer time ends. */
export function samplePlan(now = parseLocal(nowStamp())): PlanRows {
  const { day, ago } = moments(now);
  const plan = emptyPlan();

  // The defaults turn a missing `agent` or `after` into null, so that each row has the same
  // columns.
  plan.projects = PROJECTS.map(({ area, start, target, agent = null, after = null, ...project }, sort) => ({
    ...project,
    area_id: area,
    start_date: day(start),
    target_date: day(target),
    agent,
    after_project_id: after,
    sort,
  }));

  // Numbers follow the order of `TASKS`, from 1: "WRK-27" is 1 and "WRK-31" is 2. Moving an entry
  // changes the ids.
  const ids = new Map(Object.keys(TASKS).map((key, at) => [key, at + 1]));
  for (const [key, task] of Object.entries(TASKS)) {
    const id = ids.get(key)!;
    // The area comes from the key: "PER-39" begins with "PER" and belongs to "personal". A key
    // without a matching area throws. `due` and `planned` are compared with undefined because 0 is
    // a valid value that means today.
    plan.tasks.push({
      id,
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
      labels: task.label ? [task.label] : [],
      agent: task.agent ?? null,
      sort_order: task.sort ?? 0,
      created_at: ago(4320),
      updated_at: ago(0),
      completed_at: task.status === "done" ? ago(90) : null,
      done_when: task.doneWhen ?? [],
    });
    for (const [sort, [title, state]] of (task.subtasks ?? []).entries()) {
      plan.subtasks.push({ task_id: id, title, done: state === "done", sort });
    }
  }
  plan.edges = EDGES.map(([first, then]) => ({ from_task_id: ids.get(first), to_task_id: ids.get(then) }));

  const event = (
    title: string,
    area: string,
    on: string,
    [start, end]: Hours,
    recurrence: string | null,
  ) => ({
    title,
    area_id: area,
    start_at: `${on}T${start}`,
    end_at: `${on}T${end}`,
    recurrence,
  });
  // Weekly events start in the current week, so their first date can lie before today.
  const monday = toDateStr(mondayOf(now));
  plan.events = [
    ...WEEKLY.map(({ title, area, weekday, hours }) =>
      event(title, area, addDaysStr(monday, weekday), hours, "weekly"),
    ),
    ...ONE_OFF.map(({ title, area, on, hours }) => event(title, area, day(on), hours, null)),
  ];

  for (const { task, started, finished, ended, note, events = [], report } of SESSIONS) {
    // The id is made up front because the session, its events and its report share it. The names
    // are those of the referring columns, which lets the report spread this object.
    const session = { session_id: randomId(), task_id: ids.get(task) };
    // A session without `ended` is "finished" and still open; one with it is "done". The branch of
    // "DEV-21" is `agent/dev-21`.
    plan.sessions.push({
      id: session.session_id,
      task_id: session.task_id,
      agent: "claude",
      branch: `agent/${task.toLowerCase()}`,
      status: ended === undefined ? "finished" : "done",
      started_at: ago(started),
      finished_at: ago(finished),
      ended_at: ended === undefined ? null : ago(ended),
      note,
    });
    for (const [minutes, kind, text] of events) {
      plan.session_events.push({ session_id: session.session_id, at: ago(minutes), kind, text });
    }
    // The session's note doubles as the report's summary, and the report dates from the moment the
    // session finished.
    if (report) plan.reports.push({ ...session, ...report, summary: note, created_at: ago(finished) });
  }
  return plan;
}

/**
 * `ago(0)` is `now` itself, written as a stamp.
 */
export const samplePreferences = (now = new Date()): Columns[] =>
  PREFERENCES.map(([topic, source, text]) => ({ topic, source, text, updated_at: moments(now).ago(0) }));
