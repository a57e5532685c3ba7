import { dateOnly, timeOf } from "../../../server/domain/dates.ts";
import type { Task } from "../../../server/domain/types.ts";
import { withTimeOfDay } from "../../tasks/date-values.ts";
import type { TaskEdit } from "../task-edits.ts";

/** Which of a task's dates a chip shows. The rows beside the month have none. */
export type DateKind = "due" | "plan" | "none";

const isPlannedWhenDue = ({ plannedDate, dueDate }: Task) =>
  plannedDate !== null && dueDate !== null && plannedDate === dateOnly(dueDate);

type Move = {
  /** The day becomes the deadline, whatever was moved. */
  toDue?: boolean;
  /** The deadline's new time, empty for none. Otherwise it keeps the one it has. */
  time?: string;
};

export function movedTo(task: Task, kind: DateKind, day: string, { toDue, time }: Move = {}): TaskEdit {
  if (kind !== "due" && !toDue) return { plannedDate: day };
  const dueDate = withTimeOfDay(day, time ?? timeOf(task.dueDate) ?? "");
  return kind === "plan" || (kind === "due" && isPlannedWhenDue(task))
    ? { dueDate, plannedDate: day }
    : { dueDate };
}

export function withoutDate(task: Task, kind: "due" | "plan"): TaskEdit {
  if (kind === "plan") return { plannedDate: null };
  return isPlannedWhenDue(task) ? { dueDate: null, plannedDate: null } : { dueDate: null };
}
