import type { NoteRegion, NoteSettings } from "./types.ts";

// Packs the cards of task notes into a part of a screen. What the desktop does and what the planner previews follow
// the same rules. Rectangles are in the screen's pixels; those of a screen left of the main one start below 0.

export type Rectangle = NoteRegion;
type Size = NoteSettings["size"];
type Fill = NoteSettings["fills"][string];
export type Corner = Exclude<Fill["corner"], "auto">;

const MARGIN = 16;
const GAP = 12;

/** The largest that cards grow to. */
const PREFERRED: Record<Size, { width: number; height: number }> = {
  xs: { width: 280, height: 88 },
  small: { width: 280, height: 200 },
  medium: { width: 360, height: 280 },
  large: { width: 440, height: 380 },
};

/** The smallest card that can be read. */
export const noteMinimum = (size: Size) =>
  size === "xs" ? { width: 220, height: 72 } : { width: 280, height: 200 };

/** How many cards of at least that size a side takes. */
const fitting = (side: number, least: number) =>
  Math.max(0, Math.floor((side - 2 * MARGIN + GAP) / (least + GAP)));

/** How long each of `count` cards can be along a side. */
const share = (side: number, count: number) => Math.floor((side - 2 * MARGIN - (count - 1) * GAP) / count);

/** How many readable cards a rectangle takes. */
export function noteCapacity({ width, height }: Rectangle, size: Size): number {
  const least = noteMinimum(size);
  return fitting(width, least.width) * fitting(height, least.height);
}

/** Where a space's first card goes: by itself at the screen's edge, so that the middle stays free the longest. */
export function noteCorner(
  screen: Rectangle,
  region: Rectangle,
  corner: Fill["corner"] | undefined,
  groups: number,
): Corner {
  if (corner && corner !== "auto") return corner;
  const isLeft = region.x + region.width / 2 < screen.x + screen.width / 2;
  return groups > 1 && isLeft ? "top-left" : "top-right";
}

type Grid = { columns: number; rows: number; width: number; height: number };

/** One place for each card, all of the same size, or null when they can't all be read there. */
export function noteLayout(
  rectangle: Rectangle,
  count: number,
  size: Size,
  flow: NoteSettings["arrangement"] = "grid",
  corner: Corner = "top-right",
  axis: Fill["axis"] = "horizontal",
): Rectangle[] | null {
  if (!Number.isInteger(count) || count < 1 || count > noteCapacity(rectangle, size)) return null;
  const grid = bestGrid(rectangle, count, size, flow);
  return grid && cells(rectangle, count, grid, corner, axis);
}

function bestGrid(
  { width, height }: Rectangle,
  count: number,
  size: Size,
  flow: NoteSettings["arrangement"],
): Grid | null {
  const least = noteMinimum(size);
  const most = PREFERRED[size];
  let best: { grid: Grid; score: number; empty: number } | null = null;
  for (let columns = 1; columns <= count; columns++) {
    const rows = Math.ceil(count / columns);
    const grid = {
      columns,
      rows,
      width: Math.min(most.width, share(width, columns)),
      height: Math.min(most.height, share(height, rows)),
    };
    if (grid.width < least.width || grid.height < least.height) continue;
    // Few columns or rows count for more than any size.
    const lines = flow === "columns" ? columns : flow === "rows" ? rows : 0;
    const score = grid.width * grid.height - 1_000_000 * lines;
    const empty = columns * rows - count;
    const isBetter =
      !best ||
      score > best.score ||
      (score === best.score && (empty < best.empty || (empty === best.empty && rows < best.grid.rows)));
    if (isBetter) best = { grid, score, empty };
  }
  return best?.grid ?? null;
}

function cells(
  { x, y, width, height }: Rectangle,
  count: number,
  grid: Grid,
  corner: Corner,
  axis: Fill["axis"],
): Rectangle[] {
  return Array.from({ length: count }, (_, index) => {
    const [column, row] =
      axis === "vertical"
        ? [Math.floor(index / grid.rows), index % grid.rows]
        : [index % grid.columns, Math.floor(index / grid.columns)];
    const across = MARGIN + column * (grid.width + GAP);
    const down = MARGIN + row * (grid.height + GAP);
    return {
      x: corner.endsWith("left") ? x + across : x + width - across - grid.width,
      y: corner.startsWith("top") ? y + down : y + height - down - grid.height,
      width: grid.width,
      height: grid.height,
    };
  });
}

/** The smallest cards in full sight and side by side, in rows that lie over each other as little as can be. */
export function noteCrowd(rectangle: Rectangle, count: number): Rectangle[] {
  const { width, height } = noteMinimum("xs");
  const columns = Math.max(1, fitting(rectangle.width, width));
  const rows = Math.ceil(count / columns);
  const room = rectangle.height - 2 * MARGIN - height;
  return Array.from({ length: count }, (_, index) => {
    const row = Math.floor(index / columns);
    return {
      x: rectangle.x + rectangle.width - MARGIN - width - (index % columns) * (width + GAP),
      y: rectangle.y + MARGIN + Math.floor((room * row) / Math.max(1, rows - 1)),
      width,
      height,
    };
  });
}

/** The cards of a space as they would stand, also where some would spill over. */
export function noteSpacePreview(
  rectangle: Rectangle,
  count: number,
  size: Size,
  flow?: NoteSettings["arrangement"],
  corner: Corner = "top-right",
  axis: Fill["axis"] = "horizontal",
) {
  const fitted = noteLayout(rectangle, count, size, flow, corner, axis);
  const right = rectangle.x + rectangle.width;
  const bottom = rectangle.y + rectangle.height;
  const cards = (fitted ?? spilling(rectangle, count, size, corner, axis)).map((card) => ({
    ...card,
    overflow:
      card.x < rectangle.x + MARGIN ||
      card.y < rectangle.y + MARGIN ||
      card.x + card.width > right - MARGIN ||
      card.y + card.height > bottom - MARGIN,
  }));
  return {
    cards,
    capacity: noteCapacity(rectangle, size),
    fits: count === 0 || fitted !== null,
    gap: GAP,
    clearance:
      cards.length === 0
        ? null
        : {
            left: Math.min(...cards.map((card) => card.x)) - rectangle.x,
            top: Math.min(...cards.map((card) => card.y)) - rectangle.y,
            right: right - Math.max(...cards.map((card) => card.x + card.width)),
            bottom: bottom - Math.max(...cards.map((card) => card.y + card.height)),
          },
  };
}

function spilling(rectangle: Rectangle, count: number, size: Size, corner: Corner, axis: Fill["axis"]) {
  const least = noteMinimum(size);
  const columns = Math.max(1, fitting(rectangle.width, least.width));
  const rows = Math.max(1, fitting(rectangle.height, least.height));
  return cells(rectangle, count, { columns, rows, ...least }, corner, axis);
}
