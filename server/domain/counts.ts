import type { Area, Project, Task } from "./types.ts";

/** `loose` are the open tasks without a project. */
export type AreaCounts = { projects: number; tasks: number; open: number; done: number; loose: number };

/** `pct` is how much of it is done, canceled tasks aside. */
export type ProjectCounts = { tasks: number; open: number; done: number; pct: number };

export type UsageCounts = { areas: Map<string, AreaCounts>; projects: Map<string, ProjectCounts> };

export const isOpenTask = ({ status }: Pick<Task, "status">) => status !== "done" && status !== "canceled";

/** How much there is in each project, and in each area with its projects. */
export function taskCounts(
  areas: readonly Area[],
  projects: readonly Project[],
  tasks: readonly Task[],
): UsageCounts {
  const inAreas = new Map(areas.map(({ id }) => [id, { projects: 0, tasks: 0, open: 0, done: 0, loose: 0 }]));
  const inProjects = new Map(projects.map(({ id }) => [id, { tasks: 0, open: 0, done: 0, pct: 0 }]));
  for (const { projectId, areaId, status } of tasks) {
    const counts = (projectId && inProjects.get(projectId)) || (areaId && inAreas.get(areaId));
    if (!counts) continue;
    counts.tasks++;
    if (status === "done") counts.done++;
    else if (status !== "canceled") counts.open++;
  }
  for (const area of inAreas.values()) area.loose = area.open;
  for (const { id, areaId } of projects) {
    const project = inProjects.get(id)!;
    project.pct = Math.round((100 * project.done) / (project.open + project.done || 1));
    const area = inAreas.get(areaId);
    if (!area) continue;
    area.projects++;
    area.tasks += project.tasks;
    area.open += project.open;
    area.done += project.done;
  }
  return { areas: inAreas, projects: inProjects };
}
