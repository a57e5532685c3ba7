import { isOpenTask } from "../../domain/counts.ts";
import {
  addDaysStr,
  dateOnly,
  dayDiff,
  isDay,
  mondayOf,
  monthsFrom,
  parseLocal,
  toDateStr,
} from "../../domain/dates.ts";
import type { Translator } from "../../domain/translate.ts";
import type { EventOccurrence, Task } from "../../domain/types.ts";
import { byReadiness } from "./planning-pages.ts";
import type { TaskContext } from "./task-context.ts";

/** What the month view draws. */
export type MonthData = {
  /** The month's name and year. */
  title: string;
  /** As YYYY-MM. */
  month: string;
  /** Whole weeks, Monday first. */
  days: string[];
  /** Those with a date among the days. */
  tasks: Task[];
  /** Open tasks without any date: the first of them, and how many there are. */
  undated: Task[];
  undatedCount: number;
  events: EventOccurrence[];
  ctx: TaskContext;
  /** How the month's deadlines stand. */
  summary: { text: string; danger: boolean };
  nav: { prev: string; next: string; month: string; week: string };
};

/** The month that an address names. */
export const monthOf = (value: string | null): string | null => (isDay(`${value}-01`) ? value : null);

/** The first and the last day of a month. */
const bounds = (month: string) => [`${month}-01`, addDaysStr(monthsFrom(month, 1), -1)] as const;

/** The weeks that a month touches, at least five. */
export function monthDays(month: string): string[] {
  const [first, last] = bounds(month);
  const monday = toDateStr(mondayOf(parseLocal(first)));
  const weeks = Math.max(5, Math.ceil((dayDiff(monday, last) + 1) / 7));
  return Array.from({ length: weeks * 7 }, (_, place) => addDaysStr(monday, place));
}

export function monthLinks(month: string, current: boolean): MonthData["nav"] {
  const other = (months: number) => `/calendar?m=${monthsFrom(month, months).slice(0, 7)}`;
  return {
    prev: other(-1),
    next: other(1),
    month: current ? "/calendar" : `/calendar?m=${month}`,
    week: current ? "/calendar/week" : `/calendar/week?w=${month}-01`,
  };
}

export function monthSummary(
  tasks: readonly Task[],
  month: string,
  today: string,
  t: Translator,
): MonthData["summary"] {
  const [first, last] = bounds(month);
  const name = t.date(parseLocal(first), "MMMM");
  const current = month === today.slice(0, 7);
  const from = current ? today : first;
  const deadlines = tasks.filter((task) => {
    const day = task.dueDate && dateOnly(task.dueDate);
    return day && day >= from && day <= last && isOpenTask(task);
  }).length;
  if (last < today) {
    return deadlines > 0
      ? { text: t("{0} overdue from {1}", [deadlines, name]), danger: true }
      : { text: t("Nothing left open from {0}", [name]), danger: false };
  }
  const phrase = deadlines > 0 ? t.count(deadlines, "deadline") : t("No deadlines");
  return {
    text: current ? t("{0} left this month", [phrase]) : t("{0} in {1}", [phrase, name]),
    danger: false,
  };
}

const SENT_UNDATED = 15;

/** The tasks that the month shows, and the most pressing of those without a date. */
export function monthTasks(
  tasks: readonly Task[],
  days: readonly string[],
): Pick<MonthData, "tasks" | "undated" | "undatedCount"> {
  const [first, last] = [days[0]!, days.at(-1)!];
  const isShown = (date: string | null) => date !== null && dateOnly(date) >= first && dateOnly(date) <= last;
  const undated = tasks
    .filter((task) => !task.dueDate && !task.plannedDate && isOpenTask(task))
    .sort(byReadiness);
  return {
    tasks: tasks.filter(
      (task) => task.status !== "canceled" && (isShown(task.dueDate) || isShown(task.plannedDate)),
    ),
    undated: undated.slice(0, SENT_UNDATED),
    undatedCount: undated.length,
  };
}
