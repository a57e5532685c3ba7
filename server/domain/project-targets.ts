import { dayDiff } from "./dates.ts";
import type { Project, Task } from "./types.ts";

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

export type ProjectStats = { done: number; total: number; started: boolean };

/** Counts each project's tasks, canceled ones aside. */
export function projectStats(
  projects: readonly Project[],
  tasks: readonly Task[],
): Record<string, ProjectStats> {
  const stats = new Map(projects.map(({ id }) => [id, { done: 0, total: 0, started: false }]));
  for (const { projectId, status } of tasks) {
    const project = projectId !== null && stats.get(projectId);
    if (!project || status === "canceled") continue;
    project.total += 1;
    if (status === "done") project.done += 1;
    if (status === "done" || status === "progress" || status === "review") project.started = true;
  }
  return Object.fromEntries(stats);
}
