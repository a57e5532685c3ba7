import type { Area, Project, Task } from "./types.ts";

/** `loose` are the open tasks without a project. */
export type AreaCounts = { projects: number; tasks: number; open: number; done: number; loose: number };

/** `pct` is how much of it is done, canceled tasks aside. */
export type ProjectCounts = { tasks: number; open: number; done: number; pct: number };

export type UsageCounts = { areas: Map<string, AreaCounts>; projects: Map<string, ProjectCounts> };

export const isOpenTask = ({ status }: Pick<Task, "status">) => status !== "done" && status !== "canceled";

/** Another text each time that the task is ticked, so that one tick is told from the next; null while it is open. */
export const endingOf = (task: Pick<Task, "status" | "completedAt">): string | null =>
  isOpenTask(task) ? null : (task.completedAt ?? task.status);

/** How much there is in each project, and in each area with its projects. */
export function taskCounts(
  areas: readonly Area[],
  projects: readonly Project[],
  tasks: readonly Task[],
): UsageCounts {
  const inAreas = new Map(areas.map(({ id }) => [id, { projects: 0, tasks: 0, open: 0, done: 0, loose: 0 }]));
  const inProjects = new Map(projects.map(({ id }) => [id, { tasks: 0, open: 0, done: 0, pct: 0 }]));
  const areaOf = new Map(projects.map(({ id, areaId }) => [id, areaId]));
  for (const task of tasks) {
    const area = task.areaId ? inAreas.get(task.areaId) : undefined;
    count(task, area);
    if (!task.projectId) {
      if (area && isOpenTask(task)) area.loose++;
      continue;
    }
    count(task, inProjects.get(task.projectId));
    // A task may name another area than its project does. Both show it.
    const projectArea = areaOf.get(task.projectId);
    if (projectArea && projectArea !== task.areaId) count(task, inAreas.get(projectArea));
  }
  for (const { id, areaId } of projects) {
    const project = inProjects.get(id)!;
    project.pct = Math.round((100 * project.done) / (project.open + project.done || 1));
    const area = inAreas.get(areaId);
    if (area) area.projects++;
  }
  return { areas: inAreas, projects: inProjects };
}

function count(task: Task, counts: { tasks: number; open: number; done: number } | undefined): void {
  if (!counts) return;
  counts.tasks++;
  if (task.status === "done") counts.done++;
  else if (isOpenTask(task)) counts.open++;
}
