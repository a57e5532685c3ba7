import { parseLocal, toDateStr } from "../../domain/dates.ts";
import { urgencyOf } from "../../domain/tasks.ts";
import type { Task, TaskStatus } from "../../domain/types.ts";
import { type QueryValue, textOf } from "../query.ts";

/* What the pages that show the plan in time share. */

/** The day that an address names. One past its month's end is a day of the next month. */
export function dayOf(value: QueryValue): string | null {
  const text = textOf(value);
  return text && /^\d{4}-\d\d-\d\d$/.test(text) ? toDateStr(parseLocal(text)) : null;
}

const STATUS_ORDER: TaskStatus[] = ["progress", "review", "todo", "backlog", "done", "canceled"];

/** Sorts open tasks that have no day: what is under way first, then the most urgent. */
export function byReadiness(one: Task, other: Task): number {
  return (
    STATUS_ORDER.indexOf(one.status) - STATUS_ORDER.indexOf(other.status) ||
    urgencyOf(one) - urgencyOf(other) ||
    one.sortOrder - other.sortOrder ||
    one.id - other.id
  );
}
