import { withEarlierProjects } from "../domain/order.ts";
import { store } from "../store/facade.ts";

/** Whether `waiting` can't wait for `first`, since that waits for it already or is the same task. */
export async function edgeWouldLoop(first: number, waiting: number): Promise<boolean> {
  const followers = Map.groupBy(await store.listEdges(), ({ fromTaskId }) => fromTaskId);
  // A set can grow while it is walked through, and takes each task once.
  const reached = new Set([waiting]);
  for (const task of reached) {
    for (const { toTaskId } of followers.get(task) ?? []) reached.add(toTaskId);
  }
  return reached.has(first);
}

/** Whether the project can't start after the other one, since that starts after it already or is the same. */
export async function startsAfterWouldLoop(projectId: string, afterId: string): Promise<boolean> {
  return withEarlierProjects(await store.listProjects(), afterId).has(projectId);
}
