import { isOpenTask } from "../../domain/counts.ts";
import { fmtShort } from "../../domain/date-words.ts";
import { addDaysStr, dateOnly, mondayOf, parseLocal, toDateStr } from "../../domain/dates.ts";
import { isLiveSession } from "../../domain/sessions.ts";
import { tasksById } from "../../domain/tasks.ts";
import type { Translator } from "../../domain/translate.ts";
import type { EventOccurrence, Session, Settings, Task } from "../../domain/types.ts";
import type { WeekPlan } from "../../domain/week.ts";
import { byReadiness } from "./planning-pages.ts";
import type { TaskContext } from "./task-context.ts";

/** A time during which an agent worked. Without an end it still does. */
export type SessionRun = Pick<Session, "id" | "taskId" | "agent" | "status"> &
  Pick<Task, "key" | "title"> & { start: string; end: string | null };

/** What the week view draws. */
export type WeekData = {
  /** Monday first. */
  days: string[];
  subtitle: string;
  /** Whether today is one of the days. */
  current: boolean;
  events: EventOccurrence[];
  /** Null once the week is over. */
  plan: WeekPlan | null;
  runs: SessionRun[];
  tasks: Task[];
  /** Open tasks without a day: those that are among `tasks`, the most urgent first, and how many there are. */
  toPlace: { ids: number[]; total: number };
  rules: Settings;
  ctx: TaskContext;
  nav: { month: string; week: string };
};

/** The days from Monday to Sunday around one of them. */
export function weekOf(day: string): string[] {
  const monday = toDateStr(mondayOf(parseLocal(day)));
  return Array.from({ length: 7 }, (_, place) => addDaysStr(monday, place));
}

export function weekSubtitle(days: string[], t: Translator): string {
  const monday = parseLocal(days[0]!);
  const sunday = parseLocal(days[6]!);
  const sameMonth = monday.getMonth() === sunday.getMonth();
  const first = sameMonth ? monday.getDate() : fmtShort(days[0]!, t.language);
  return t("{0} to {1} · week {2}", [first, fmtShort(days[6]!, t.language), t.date(monday, "I")]);
}

/** The month and the week that the switch between them leads to. A week belongs to the month of its Thursday. */
export function weekLinks(days: string[], current: boolean): WeekData["nav"] {
  if (current) return { month: "/calendar", week: "/calendar/week" };
  return { month: `/calendar?m=${days[3]!.slice(0, 7)}`, week: `/calendar/week?w=${days[0]}` };
}

export function sessionRuns(
  sessions: readonly Session[],
  tasks: readonly Task[],
  days: string[],
): SessionRun[] {
  const shown = sessions
    .map((session) => ({ session, end: endOf(session) }))
    .filter(({ session: { status, startedAt }, end }) => {
      return (
        status !== "failed" && dateOnly(startedAt) <= days[6]! && (end === null || dateOnly(end) >= days[0]!)
      );
    });
  const byId = tasksById(tasks);
  return shown.flatMap(({ session: { id, taskId, agent, status, startedAt }, end }) => {
    const task = byId[taskId];
    return task
      ? [{ id, taskId, key: task.key, title: task.title, agent, start: startedAt, end, status }]
      : [];
  });
}

const endOf = (session: Session) =>
  session.finishedAt ?? session.endedAt ?? (isLiveSession(session) ? null : session.startedAt);

const SENT_TO_PLACE = 80;

/** The tasks that the week shows, and those that wait for a place in it. */
export function weekTasks(
  tasks: readonly Task[],
  plan: WeekPlan | null,
  runs: readonly SessionRun[],
  days: string[],
  today: string,
): Pick<WeekData, "tasks" | "toPlace"> {
  const inWeek = (date: string | null) =>
    date !== null && dateOnly(date) >= days[0]! && dateOnly(date) <= days[6]!;
  const inBlocks = new Set(plan?.blocks.map(({ taskId }) => taskId));
  const named = new Set([...inBlocks, ...[...(plan?.unplaced ?? []), ...runs].map(({ taskId }) => taskId)]);

  const ofWeek = tasks.filter(
    ({ id, status, plannedDate, dueDate }) =>
      named.has(id) || (status !== "canceled" && (inWeek(plannedDate) || inWeek(dueDate))),
  );
  const waiting = tasks
    .filter(
      (task) =>
        isOpenTask(task) &&
        !inBlocks.has(task.id) &&
        !inWeek(task.plannedDate) &&
        (task.plannedDate === null || task.plannedDate < today),
    )
    .sort(byReadiness);
  const shown = new Set([...ofWeek, ...waiting.slice(0, SENT_TO_PLACE)]);
  const sent = waiting.filter((task) => shown.has(task));
  return {
    tasks: [...shown],
    toPlace: { ids: sent.map(({ id }) => id), total: waiting.length },
  };
}
