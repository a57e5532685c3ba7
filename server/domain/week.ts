import { dateOnly, parseLocal, toDateStr, toDateTimeStr } from "./dates.ts";
import {
  daysToReach,
  freeMinutes,
  type Plan,
  type PlanRequest,
  planTimeBlocks,
  totalMinutes,
  type Unplaced,
} from "./planner.ts";
import type { Task } from "./types.ts";

/** The planner's result for one week, and the time of day at which it was made. */
export type WeekPlan = Plan & { at: string };

export type WeekRequest = Omit<PlanRequest, "days"> & {
  /** The week's first and last day. */
  start: string;
  end: string;
};

/**
 * What one pass of the planner, from now to the week's end, puts into the week: a later week holds what the
 * days before it have no room for. Null once the week is over. The activities are those from today to the
 * week's end. Before a week that is too far ahead for such a pass there is room for all else: it holds what is
 * planned for it.
 */
export function weekPlan({ start, end, ...request }: WeekRequest): WeekPlan | null {
  const today = toDateStr(request.now);
  if (end < today) return null;
  const days = daysToReach(end, today);
  const ofWeek = () => request.tasks.filter(({ plannedDate }) => (plannedDate ?? "") >= start);
  const plan = planTimeBlocks(
    days > 0
      ? { ...request, days }
      : { ...request, tasks: ofWeek(), sessions: [], now: parseLocal(start), days: 7 },
  );

  const blocks = plan.blocks.filter((block) => dateOnly(block.start) >= start);
  return {
    blocks,
    unplaced: leftOver(plan, request.tasks, end),
    plannedMinutes: totalMinutes(blocks),
    capacityMinutes:
      start > today ? freeMinutes({ ...request, now: parseLocal(start), days: 7 }) : plan.capacityMinutes,
    at: toDateTimeStr(request.now).slice(11),
  };
}

/** What found no room and concerns the days up to `end`: a planned day counts before a due date. */
export function leftOver({ unplaced }: Plan, tasks: readonly Task[], end: string): Unplaced[] {
  const left = new Set(unplaced.map(({ taskId }) => taskId));
  const wanted = new Set<number>();
  for (const { id, plannedDate, dueDate } of tasks) {
    if (left.has(id) && dateOnly(plannedDate ?? dueDate ?? "") <= end) wanted.add(id);
  }
  return unplaced.filter(({ taskId }) => wanted.has(taskId));
}
