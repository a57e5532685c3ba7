import { noteCorner, noteMinimum, noteSpacePreview } from "../../server/domain/note-layout.ts";
import { normalRegion, pixelRegion, spacesOverlap } from "../../server/domain/note-workspace.ts";
import type { NoteRegion } from "../../server/domain/types.ts";
import type { NoteScreen } from "./workspace.ts";

/* Where the user draws the spaces and cards of a screen, in fractions of it. */

type Group = NoteScreen["groups"][number];
export type Regions = Record<string, NoteRegion>;
type Least = { width: number; height: number };

/** The sides that a handle moves, by their first letters. */
export type Edge = "n" | "s" | "w" | "e" | "nw" | "ne" | "sw" | "se";

const regionOf = ({ x, y, width, height }: NoteRegion): NoteRegion => ({ x, y, width, height });

const within = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

export const SMALLEST_SPACE: Least = { width: 0.01, height: 0.01 };

export function smallestCard({ settings, width, height }: NoteScreen): Least {
  const least = noteMinimum(settings.size);
  return { width: Math.min(1, least.width / width), height: Math.min(1, least.height / height) };
}

/** The nearest region that is large enough and lies on the screen. */
export function clamped({ x, y, width, height }: NoteRegion, least: Least): NoteRegion {
  const wide = within(width, least.width, 1);
  const high = within(height, least.height, 1);
  return { x: within(x, 0, 1 - wide), y: within(y, 0, 1 - high), width: wide, height: high };
}

/** A region whose handle has been dragged so far; without a handle it moves as a whole. */
export function dragged(
  from: NoteRegion,
  edge: Edge | null,
  across: number,
  down: number,
  least: Least,
): NoteRegion {
  if (!edge) return clamped({ ...from, x: from.x + across, y: from.y + down }, least);
  const [x, width] = pulled(
    [from.x, from.width],
    across,
    edge.includes("w"),
    edge.includes("e"),
    least.width,
  );
  const [y, height] = pulled(
    [from.y, from.height],
    down,
    edge.includes("n"),
    edge.includes("s"),
    least.height,
  );
  return { x, y, width, height };
}

function pulled(
  [start, length]: [number, number],
  by: number,
  isStart: boolean,
  isEnd: boolean,
  least: number,
): [start: number, length: number] {
  const end = start + length;
  if (isStart) {
    const moved = within(start + by, 0, Math.max(0, end - least));
    return [moved, end - moved];
  }
  return [start, isEnd ? within(end + by, Math.min(1, start + least), 1) - start : length];
}

const same = (one: number, other: number) => Math.abs(one - other) <= 0.001;

/**
 * The spaces as they were drawn. The desktop tells where they lie in whole pixels: drawn on from there, they would
 * lose some with every change, until their edges no longer met.
 */
export function drawnGroups({ groups, settings, width, height }: NoteScreen): Group[] {
  const area = { x: 0, y: 0, width, height };
  return groups.map((group) => {
    const drawn = settings.regions[group.key];
    if (!drawn) return group;
    const told = normalRegion(area, pixelRegion(area, drawn));
    const isThere = (["x", "y", "width", "height"] as const).every((side) => same(told[side], group[side]));
    return isThere ? { ...group, ...drawn } : group;
  });
}

/** Every space once one of them has another region. Those that share a whole edge with it follow that edge. */
export function withSpace(groups: readonly Group[], key: string | null, next: NoteRegion | null): Regions {
  const before = groups.find((group) => group.key === key);
  if (!before || !next) return Object.fromEntries(groups.map((group) => [group.key, regionOf(group)]));
  const isResized = before.width !== next.width || before.height !== next.height;
  return Object.fromEntries(
    groups.map((group) => {
      if (group === before) return [group.key, regionOf(next)];
      return [group.key, isResized ? beside(regionOf(group), before, next) : regionOf(group)];
    }),
  );
}

function beside(other: NoteRegion, before: NoteRegion, next: NoteRegion): NoteRegion {
  if (same(other.y, before.y) && same(other.height, before.height)) {
    const [x, width] = following([other.x, other.width], [before.x, before.width], [next.x, next.width]);
    return { ...other, x, width };
  }
  if (same(other.x, before.x) && same(other.width, before.width)) {
    const [y, height] = following([other.y, other.height], [before.y, before.height], [next.y, next.height]);
    return { ...other, y, height };
  }
  return other;
}

type Span = [start: number, length: number];

function following([start, length]: Span, before: Span, next: Span): Span {
  const end = start + length;
  if (same(start, before[0] + before[1])) {
    const edge = next[0] + next[1];
    return [edge, Math.max(0, end - edge)];
  }
  return same(end, before[0]) ? [start, Math.max(0, next[0] - start)] : [start, length];
}

/** How a space fills: by itself in the direction of the arrangement. */
export const fillOf = ({ settings }: NoteScreen, key: string) =>
  settings.fills[key] ?? {
    corner: "auto" as const,
    axis: settings.arrangement === "columns" ? ("vertical" as const) : ("horizontal" as const),
  };

/** What the desktop would do with the spaces: the cards of each in the screen's pixels, and what is wrong with it. */
export function previewSpaces(screen: NoteScreen, regions: Regions) {
  const { settings, groups } = screen;
  const area = { x: 0, y: 0, width: screen.width, height: screen.height };
  return groups.map((group) => {
    const region = regions[group.key]!;
    const space = pixelRegion(area, region);
    const fill = fillOf(screen, group.key);
    const corner = noteCorner(area, space, fill.corner, groups.length);
    return {
      ...group,
      ...region,
      preview: noteSpacePreview(space, group.count, settings.size, settings.arrangement, corner, fill.axis),
      isOverlapping: groups.some(
        ({ key }) => key !== group.key && spacesOverlap(area, space, pixelRegion(area, regions[key]!)),
      ),
    };
  });
}

export type SpacePreview = ReturnType<typeof previewSpaces>[number];

export const isSound = ({ preview, isOverlapping }: SpacePreview) => preview.fits && !isOverlapping;
