import type { Project } from "./types.ts";

/**
 * The rows in a new order: the ones named first, as named, then the others as they stood. Unknown and repeated
 * ids don't count, so an order made on an older page still fits. Where only some of them were `moved`, each of these goes
 * behind the one that it follows there, and the others stay as they are by now.
 */
export function orderByIds<Id, Row extends { id: Id }>(
  rows: readonly Row[],
  ids: readonly Id[],
  moved: readonly Id[] = ids,
): Row[] {
  const known = new Map(rows.map((row) => [row.id, row]));
  const order = [...new Set(ids)].filter((id) => known.has(id));
  const moving = new Set(order.filter((id) => moved.includes(id)));
  const ordered = rows.filter(({ id }) => !moving.has(id));
  for (const id of moving) {
    const before = order[order.indexOf(id) - 1];
    ordered.splice(ordered.findIndex((row) => row.id === before) + 1, 0, known.get(id)!);
  }
  return ordered;
}

/**
 * The rows that aren't in their place yet, each with its new one, counted from 1. Where some share a place, it is all of
 * them: two orders set at once could otherwise each move others, and mix.
 */
export function newPlaces<Row>(order: readonly Row[], placeOf: (row: Row) => number | undefined) {
  const places = order.map((row, index) => ({ row, place: index + 1 }));
  const isShared = new Set(order.map(placeOf)).size < order.length;
  return places.filter(({ row, place }) => isShared || placeOf(row) !== place);
}

/** Of each area or project that moves in such an order: its id, its new place, and the one that it had. */
export const sortChanges = (
  rows: readonly { id: string; sort: number }[],
  ...order: [ids: readonly string[], moved?: readonly string[]]
) =>
  newPlaces(orderByIds(rows, ...order), ({ sort }) => sort).map(
    ({ row: { id, sort }, place }) => [id, { sort: place }, { sort }] as const,
  );

/** The project with all those that it starts after, directly or through others. */
export function withEarlierProjects(
  projects: readonly Pick<Project, "id" | "afterProjectId">[],
  projectId: string,
): Set<string> {
  const before = new Map(projects.map(({ id, afterProjectId }) => [id, afterProjectId]));
  const chain = new Set<string>();
  for (let id: string | null | undefined = projectId; id && !chain.has(id); id = before.get(id))
    chain.add(id);
  return chain;
}
