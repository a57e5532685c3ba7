import type { Area, Project } from "../../server/domain/types.ts";

/* Where things land in the sidebar, and which of them are selected. Pure. */

export type Kind = "area" | "project";
export type Target = { id: string; after: boolean };

/** Puts the moving ids, in their given order, beside the target; without one, at the end. */
export function reorderIds(
  ids: readonly string[],
  moving: readonly string[],
  target?: Target | null,
): string[] {
  const rest = ids.filter((id) => !moving.includes(id));
  const at = target ? rest.indexOf(target.id) + (target.after ? 1 : 0) : rest.length;
  return rest.toSpliced(at, 0, ...moving);
}

export const sameOrder = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((id, index) => id === other[index]);

/** The new order of all projects when some are dropped on an area, or null when they lie there like that already. */
export function dropProjects(
  projects: readonly Project[],
  dragged: readonly string[],
  areaId: string,
  target: Target | null,
): string[] | null {
  const ids = projects.map(({ id }) => id);
  const inside = projects.filter((project) => project.areaId === areaId).map(({ id }) => id);
  const others = inside.filter((id) => !dragged.includes(id));
  const afterLast = others.length > 0 ? { id: others.at(-1)!, after: true } : null;
  const beside = target && others.includes(target.id) ? target : afterLast;
  const order = reorderIds(ids, dragged, beside);
  const insideThen = order.filter((id) => inside.includes(id) || dragged.includes(id));
  return sameOrder(insideThen, inside) ? null : order;
}

export type Selection = {
  kind: Kind;
  ids: string[];
  /** Where the next range starts. */
  from: string;
};

/** What a click with Shift, or with Ctrl, makes of the selection. `current` is the one whose page is open. */
export function selectionAfter(
  selection: Selection | null,
  clicked: { kind: Kind; id: string },
  range: boolean,
  visible: readonly string[],
  current: string | undefined,
): Selection | null {
  const { kind, id } = clicked;
  const before = selection?.kind === kind ? selection : null;
  if (range) {
    const from = before?.from ?? current ?? id;
    const [first, last] = [visible.indexOf(from), visible.indexOf(id)].sort((a, b) => a - b);
    return { kind, from, ids: first! < 0 ? [id] : visible.slice(first, last! + 1) };
  }
  const base = before?.ids ?? (current ? [current] : []);
  const ids = base.includes(id) ? base.filter((other) => other !== id) : [...base, id];
  return ids.length > 0 ? { kind, ids, from: id } : null;
}

/** The rows as they stand, without what is folded away. */
export function idsInSight(
  kind: Kind,
  areas: readonly Area[],
  projects: readonly Project[],
  folded: Record<string, boolean>,
): string[] {
  if (kind === "area") return areas.map(({ id }) => id);
  const open = areas.filter(({ id }) => !folded[id]);
  return open.flatMap((area) => projects.filter(({ areaId }) => areaId === area.id).map(({ id }) => id));
}
