import { isOpenTask } from "../../domain/counts.ts";
import type { ProjectStats } from "../../domain/project-targets.ts";
import type { LatestSessions, TaskState } from "../../domain/task-states.ts";
import { tasksById } from "../../domain/tasks.ts";
import type { Project, Task, TaskEdge } from "../../domain/types.ts";
import type { TaskContext } from "./task-context.ts";

/** A task of the selected project, with what the roadmap says about it. */
export type RoadmapItem = {
  task: Task;
  /** The keys of the tasks that it waits for. */
  after: string[];
  state: TaskState;
  /** Of its newest session. */
  sessionId: string | null;
};

/** What the roadmap draws. Its areas and projects are those of `ctx`. */
export type RoadmapData = {
  /** The first day of the axis, and how many it has. */
  from: string;
  days: number;
  stats: Record<string, ProjectStats>;
  /** Null only while there are no projects. */
  selectedId: string | null;
  items: RoadmapItem[];
  /** How many sessions are finished and wait for the user. */
  waiting: number;
  /** What agents' sessions open in. */
  terminal: string;
  ctx: TaskContext;
};

/** The project that was asked for, else the first that has something left to do. */
export function selectedProject(
  projects: readonly Project[],
  tasks: readonly Task[],
  asked: string | null,
): Project | null {
  const withWork = new Set(tasks.filter(isOpenTask).map(({ projectId }) => projectId));
  return (
    projects.find(({ id }) => id === asked) ??
    projects.find(({ id }) => withWork.has(id)) ??
    projects[0] ??
    null
  );
}

const byOrder = (one: Task, other: Task) => one.sortOrder - other.sortOrder || one.id - other.id;

/** The tasks of a project in the order in which they are to be done, canceled ones aside. */
export function roadmapItems(
  projectId: string,
  tasks: readonly Task[],
  edges: readonly TaskEdge[],
  states: Record<number, TaskState>,
  latest: LatestSessions,
): RoadmapItem[] {
  const shown = tasks
    .filter((task) => task.projectId === projectId && task.status !== "canceled")
    .sort(byOrder);
  const ids = new Set(shown.map(({ id }) => id));
  const shownEdges = edges.filter(({ toTaskId }) => ids.has(toTaskId));
  const byId = tasksById(tasks);
  const edgesTo = Map.groupBy(shownEdges, ({ toTaskId }) => toTaskId);

  return shown.map((task) => ({
    task,
    after: (edgesTo.get(task.id) ?? [])
      .flatMap(({ fromTaskId }) => byId[fromTaskId] ?? [])
      .sort(byOrder)
      .map(({ key }) => key),
    state: states[task.id]!,
    sessionId: latest.get(task.id)?.id ?? null,
  }));
}
