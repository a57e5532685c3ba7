import type { DrawnTask } from "../../../server/domain/spans.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { TaskEdge } from "../../../server/domain/types.ts";

/** Why `waiting` can't wait for `first`, null when it can. */
export function linkProblem(
  first: DrawnTask,
  waiting: DrawnTask,
  edges: readonly TaskEdge[],
  t: Translator,
): string | null {
  if (edges.some(({ fromTaskId, toTaskId }) => fromTaskId === first.id && toTaskId === waiting.id)) {
    return t("{0} already waits for {1}", [waiting.key, first.key]);
  }
  if (waiting.status === "done") return t("{0} is done already", [waiting.key]);
  if (waiting.status === "canceled") return t("{0} is canceled already", [waiting.key]);
  if (first.projectId !== waiting.projectId) {
    return t("{0} and {1} are in different projects. Dependencies stay within one project.", [
      first.key,
      waiting.key,
    ]);
  }
  if (leadsTo(waiting.id, first.id, edges)) {
    return t("{0} already waits for {1}, so this would make a loop", [first.key, waiting.key]);
  }
  return null;
}

function leadsTo(from: number, to: number, edges: readonly TaskEdge[]): boolean {
  const edgesFrom = Map.groupBy(edges, ({ fromTaskId }) => fromTaskId);
  const reached = new Set([from]);
  // What is added on the way is gone through as well.
  for (const id of reached) for (const { toTaskId } of edgesFrom.get(id) ?? []) reached.add(toTaskId);
  return reached.has(to);
}

/** Adds a dependency, or removes one by its id. */
export type EdgeChange = { add: TaskEdge } | { remove: number };

export const changedEdges = (edges: TaskEdge[], change: EdgeChange): TaskEdge[] =>
  "add" in change ? [...edges, change.add] : edges.filter(({ id }) => id !== change.remove);
