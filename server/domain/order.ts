import type { Project } from "./types.ts";

/**
 * The rows in a new order: the ones named first, as named, then the others as they stood. Unknown and repeated
 * ids don't count, so an order made on an older page still fits.
 */
export function orderByIds<Id, Row extends { id: Id }>(rows: readonly Row[], ids: readonly Id[]): Row[] {
  const left = new Map(rows.map((row) => [row.id, row]));
  const named = ids.flatMap((id) => {
    const row = left.get(id);
    left.delete(id);
    return row ? [row] : [];
  });
  return [...named, ...left.values()];
}

/** By one place, down or up. */
export type Move = { id: number; step: -1 | 1 };

/** The ids with one of them moved; null where it has no neighbour on that side. */
export function movedBy(ids: readonly number[], { id, step }: Move): number[] | null {
  const index = ids.indexOf(id);
  const neighbour = ids[index + step];
  return index < 0 || !neighbour ? null : ids.with(index, neighbour).with(index + step, id);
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
export const sortChanges = (rows: readonly { id: string; sort: number }[], ids: readonly string[]) =>
  newPlaces(orderByIds(rows, ids), ({ sort }) => sort).map(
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
