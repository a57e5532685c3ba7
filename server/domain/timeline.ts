import { addDaysStr, dateOnly, dayDiff, minutesOf, toDateStr } from "./dates.ts";
import { lengthOf, type TimeBlock } from "./planner.ts";
import type { Settings, Task } from "./types.ts";

/** Minutes by day; a day without any has no entry. */
export type DayLoads = Record<string, { planned: number; done: number }>;

const FARTHEST_PLAN = 400;

/** How many days from today on are planned for a range of `span` days; none when it ends before today. */
export function daysToPlan(from: string, span: number, now: Date): number {
  return Math.max(0, Math.min(FARTHEST_PLAN, dayDiff(toDateStr(now), addDaysStr(from, span))));
}

/** The planner's blocks on their days, and what the user finished from the day `from` up to yesterday. */
export function loadsByDay(
  blocks: readonly TimeBlock[],
  tasks: readonly Task[],
  from: string,
  now: Date,
): DayLoads {
  const loads: DayLoads = {};
  const add = (day: string, kind: "planned" | "done", minutes: number) => {
    if (minutes <= 0) return;
    loads[day] ??= { planned: 0, done: 0 };
    loads[day][kind] += minutes;
  };
  for (const block of blocks) add(dateOnly(block.start), "planned", lengthOf(block));
  const today = toDateStr(now);
  for (const { status, completedAt, agent, estimateMin } of tasks) {
    if (status !== "done" || !completedAt || (agent && agent !== "human")) continue;
    if (completedAt >= from && completedAt < today) add(dateOnly(completedAt), "done", estimateMin);
  }
  return loads;
}

export function workdayMinutes({ workStart, workEnd, lunchStart, lunchEnd }: Settings): number {
  const lunch = minutesOf(lunchEnd) - minutesOf(lunchStart);
  return Math.max(60, minutesOf(workEnd) - minutesOf(workStart) - lunch);
}
