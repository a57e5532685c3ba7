import { oneLine } from "./text.ts";
import type { Priority, Task, TaskStatus } from "./types.ts";

// Menus list the values in the order of these tables. A label is English and goes through the translator
// where it is shown.

export const STATUS_LABEL: Record<TaskStatus, string> = {
  backlog: "Backlog",
  todo: "Todo",
  progress: "In progress",
  review: "In review",
  done: "Done",
  canceled: "Canceled",
};

/** What is said of a change to a task that is deleted by now. */
export const TASK_GONE = "Task not found";

export const PRIORITY_LABEL: Record<Priority, string> = {
  0: "No priority",
  1: "Urgent",
  2: "High",
  3: "Medium",
  4: "Low",
};

/** Sorts the most urgent first and what has no priority last. */
export const urgencyOf = ({ priority }: Pick<Task, "priority">): number => priority || 5;

/** Each task at its id. To fill a Map with ten thousand takes a hundred times as long. */
export function tasksById<One extends Pick<Task, "id">>(tasks: readonly One[]): readonly (One | undefined)[] {
  const byId: One[] = [];
  for (const task of tasks) byId[task.id] = task;
  return byId;
}

export function taskHref(task: Pick<Task, "key" | "areaId" | "projectId">): string {
  if (task.projectId) return `/project/${task.projectId}?task=${task.key}`;
  if (task.areaId) return `/area/${task.areaId}?task=${task.key}`;
  return `/inbox?task=${task.key}`;
}

/** Keys become a part of paths and commands. */
export const isTaskKey = (key: string): boolean => /^[A-Z][A-Z0-9]{1,7}-[1-9]\d{0,8}$/.test(key);

export function cleanDoneWhen(items: readonly string[]): string[] {
  const clean = items.map((item) => oneLine(item, 400)).filter((item) => item !== "");
  return [...new Set(clean)].slice(0, 50);
}
