import { dateOnly, timeOf } from "../../../server/domain/dates.ts";
import { urgencyOf } from "../../../server/domain/tasks.ts";
import type { EventOccurrence, Project, Task } from "../../../server/domain/types.ts";
import { isOverdue } from "../task-look.ts";

export type Filter = "due" | "event" | "plan" | "target";

/** What stands on a day of the month: one line about a task, a project's target or an activity. */
export type MonthChip = {
  /** The filter that shows and hides it. */
  filter: Filter;
  /** Orders chips of one kind. */
  sort: string;
} & (
  | { kind: "due"; task: Task; time: string | null; overdue: boolean }
  | { kind: "target"; project: Project }
  | { kind: "plan" | "done"; task: Task }
  | { kind: "event"; activity: EventOccurrence; past: boolean }
);

export type TaskChip = Extract<MonthChip, { task: Task }>;

const KINDS: MonthChip["kind"][] = ["due", "target", "plan", "event", "done"];

const { compare } = new Intl.Collator();

/** The chips of each day, in order. */
export function chipsByDay(
  tasks: readonly Task[],
  events: readonly EventOccurrence[],
  projects: readonly Project[],
  now: string,
): Map<string, MonthChip[]> {
  const days = new Map<string, MonthChip[]>();
  const add = (day: string, chip: MonthChip) => {
    const chips = days.get(day);
    if (chips) chips.push(chip);
    else days.set(day, [chip]);
  };

  for (const task of tasks) {
    const { status, dueDate, plannedDate } = task;
    if (status === "canceled") continue;
    const dueDay = dueDate && dateOnly(dueDate);
    if (status === "done") {
      const day = dueDay || plannedDate;
      if (day) add(day, { kind: "done", task, filter: dueDay ? "due" : "plan", sort: task.key });
      continue;
    }
    const urgency = String(urgencyOf(task));
    if (dueDay) {
      const time = timeOf(dueDate);
      const sort = `${time ?? "24:00"}|${urgency}`;
      add(dueDay, { kind: "due", task, time, overdue: isOverdue(dueDate, now), filter: "due", sort });
    }
    if (plannedDate && plannedDate !== dueDay) {
      add(plannedDate, { kind: "plan", task, filter: "plan", sort: urgency });
    }
  }
  for (const project of projects) {
    if (!project.targetDate) continue;
    add(project.targetDate, { kind: "target", project, filter: "target", sort: project.name });
  }
  for (const activity of events) {
    const { start, end } = activity;
    add(dateOnly(start), { kind: "event", activity, past: end <= now, filter: "event", sort: start });
  }

  for (const chips of days.values()) {
    chips.sort(
      (one, other) => KINDS.indexOf(one.kind) - KINDS.indexOf(other.kind) || compare(one.sort, other.sort),
    );
  }
  return days;
}

/** How many chips fit under each other in a day, in a grid of so many weeks. */
export const fittingChips = (gridHeight: number, weeks: number): number =>
  Math.max(1, Math.floor((gridHeight / weeks - 37) / 25));

const MOST = 3;

/** How many of a day's chips it shows; the others wait behind a button, which needs a line too. */
export const shownChips = (count: number, fitting: number): number =>
  count <= Math.min(fitting, MOST) ? count : Math.min(fitting - 1, MOST);
