import { dateOnly, dayDiff, parseLocal, toDateStr, toDateTimeStr } from "./dates.ts";
import { freeMinutes, type Plan, type PlanRequest, planTimeBlocks, totalMinutes } from "./planner.ts";
import { type ProjectStats, projectStats } from "./timeline.ts";
import type { Project, Task } from "./types.ts";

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
 * week's end.
 */
export function weekPlan({ start, end, ...request }: WeekRequest): WeekPlan | null {
  const today = toDateStr(request.now);
  if (end < today) return null;
  const plan = planTimeBlocks({ ...request, days: dayDiff(today, end) + 1 });

  const blocks = plan.blocks.filter((block) => dateOnly(block.start) >= start);
  const tasks = new Map(request.tasks.map((task) => [task.id, task]));
  return {
    blocks,
    unplaced: plan.unplaced.filter(({ taskId }) => isWanted(tasks.get(taskId), end)),
    plannedMinutes: totalMinutes(blocks),
    capacityMinutes:
      start > today ? freeMinutes({ ...request, now: parseLocal(start), days: 7 }) : plan.capacityMinutes,
    at: toDateTimeStr(request.now).slice(11),
  };
}

/** Whether a task concerns the days up to `end`: a planned day counts before a due date. */
function isWanted(task: Task | undefined, end: string): boolean {
  if (!task) return false;
  const day = task.plannedDate ?? task.dueDate;
  return day === null || dateOnly(day) <= end;
}

/** How far a project with a target date is, and whether its work keeps pace with its days. */
export type ProjectTarget = Pick<Project, "id" | "name" | "areaId" | "color"> & {
  targetDate: string;
  done: number;
  total: number;
  /** Negative once the target date has passed. */
  daysLeft: number;
  health: "ok" | "risk" | "behind";
};

/** The projects with a target date, the nearest first, without those that were finished before it passed. */
export function projectTargets(
  projects: readonly Project[],
  tasks: readonly Task[],
  today: string,
): ProjectTarget[] {
  const stats = projectStats(projects, tasks);
  return projects
    .flatMap((project) => {
      const { id, name, areaId, color, targetDate } = project;
      const { done, total } = stats[id]!;
      if (!targetDate || (targetDate < today && total > 0 && done === total)) return [];
      const daysLeft = dayDiff(today, targetDate);
      const health = healthOf(project.startDate, targetDate, today, stats[id]!);
      return { id, name, areaId, color, targetDate, done, total, daysLeft, health };
    })
    .sort((a, b) => dayDiff(b.targetDate, a.targetDate));
}

function healthOf(
  startDate: string | null,
  targetDate: string,
  today: string,
  { done, total }: ProjectStats,
): ProjectTarget["health"] {
  if (total > 0 && done === total) return "ok";
  if (today > targetDate) return "behind";
  if (!startDate || startDate >= targetDate) return "ok";
  const days = dayDiff(startDate, targetDate);
  const passed = Math.max(0, dayDiff(startDate, today));
  // One division, so that a lag of exactly 0.3 isn't a hair more.
  const lag = total > 0 ? (passed * total - done * days) / (days * total) : passed / days;
  return lag > 0.3 ? "behind" : lag > 0.15 ? "risk" : "ok";
}
