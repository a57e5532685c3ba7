import { tasksById } from "./tasks.ts";
import type { Outcome, Task, TaskEdge } from "./types.ts";

/** What the agents of tasks handed back only partly done or blocked: such a task holds its followers up. */
export type HeldOutcomes = ReadonlyMap<number, Outcome>;

/** Whether the task at the start of a dependency still keeps the other one waiting. */
export function holdsUp(task: Task | undefined, held: HeldOutcomes): task is Task {
  if (!task || task.status === "done") return false;
  return task.status !== "review" || held.has(task.id);
}

/** The first open task in the project's own order that waits for no other. */
export function firstReadyTask(
  projectId: string,
  tasks: readonly Task[],
  edges: readonly TaskEdge[],
  held: HeldOutcomes,
): Task | null {
  const byId = tasksById(tasks);
  const waiting = new Set<number>();
  for (const { fromTaskId, toTaskId } of edges) {
    if (holdsUp(byId[fromTaskId], held)) waiting.add(toTaskId);
  }
  const ready = tasks.filter(
    ({ id, projectId: project, status }) =>
      project === projectId && (status === "todo" || status === "backlog") && !waiting.has(id),
  );
  return ready.sort((a, b) => a.sortOrder - b.sortOrder)[0] ?? null;
}
