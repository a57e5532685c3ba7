import type { WeekData } from "../../../server/app/data/week.ts";
import { isOpenTask } from "../../../server/domain/counts.ts";
import type { Task } from "../../../server/domain/types.ts";
import { taskName } from "../task-look.ts";

/**
 * The tasks that wait for a day: first those that lost theirs since the page was made or that the planner placed
 * where it isn't shown, then the page's own.
 */
export function tasksToPlace(
  ids: WeekData["toPlace"]["ids"],
  tasks: readonly Task[],
  days: readonly string[],
  inShownBlocks: ReadonlySet<number | undefined>,
): Task[] {
  const listed = new Set(ids);
  const byId = new Map(tasks.map((task) => [task.id, task]));
  const unplanned = tasks.filter(
    (task) => !listed.has(task.id) && isOpenTask(task) && !task.plannedDate && !inShownBlocks.has(task.id),
  );
  const waiting = ids
    .map((id) => byId.get(id))
    .filter((task) => task !== undefined)
    .filter((task) => isOpenTask(task) && !days.includes(task.plannedDate ?? ""));
  return [...unplanned, ...waiting];
}

export const wordsOf = (typed: string): string[] => typed.toLowerCase().split(/\s+/).filter(Boolean);

export function hasWords(task: Task, words: readonly string[]): boolean {
  const name = taskName(task).toLowerCase();
  return words.every((word) => name.includes(word));
}
