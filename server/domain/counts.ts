import type { Area, Project, Task } from "./types.ts";

/** `loose` are the open tasks without a project. */
export type AreaCounts = { projects: number; tasks: number; open: number; loose: number };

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
  const inAreas = new Map(areas.map(({ id }) => [id, { projects: 0, tasks: 0, open: 0, loose: 0 }]));
  const inProjects = new Map(projects.map(({ id }) => [id, { tasks: 0, open: 0, done: 0, pct: 0 }]));
  const areaOf = new Map(projects.map(({ id, areaId }) => [id, areaId]));
  for (const areaId of areaOf.values()) {
    const area = inAreas.get(areaId);
    if (area) area.projects++;
  }
  for (const task of tasks) {
    const isOpen = isOpenTask(task);
    const project = task.projectId ? inProjects.get(task.projectId) : undefined;
    if (project) {
      project.tasks++;
      if (isOpen) project.open++;
      if (task.status === "done") project.done++;
    }
    const areaId = (task.projectId && areaOf.get(task.projectId)) ?? task.areaId;
    const area = areaId ? inAreas.get(areaId) : undefined;
    if (area) {
      area.tasks++;
      if (isOpen) area.open++;
      if (isOpen && !task.projectId) area.loose++;
    }
  }
  for (const project of inProjects.values()) {
    project.pct = Math.round((100 * project.done) / (project.open + project.done || 1));
  }
  return { areas: inAreas, projects: inProjects };
}
