/*
 * Pins the card geometry to exact pixels: how many cards fit, how large they grow, where they
 * start and what a preview reports. The expected numbers follow from a margin of 16 and a gap of
 * 12.
 */
import { expect, test } from "vitest";
import { noteCapacity, noteCorner, noteLayout, noteSpacePreview } from "./note-layout.ts";

const screen = { x: 0, y: 0, width: 1920, height: 1040 };
const left = { x: -1366, y: 120, width: 1366, height: 728 };

test("cards are as large as they can be read, from the corner on", () => {
  // Medium cards need at least 280 by 200: (1920 - 32 + 12) / 292 gives 6 columns and (1040 - 32 +
  // 12) / 212 gives 4 rows, so 24.
  expect([noteCapacity(screen, "medium"), noteCapacity(screen, "xs"), noteCapacity(left, "large")]).toEqual([
    24, 96, 12,
  ]);
  const five = noteLayout(screen, 5, "medium");
  expect(five?.map(({ x }) => x)).toEqual([1544, 1172, 800, 428, 56]);
  expect(five?.[4]).toEqual({ x: 56, y: 16, width: 360, height: 280 });

  // Reduces a layout to its columns, rows and card size by counting the distinct x and y values.
  const shape = (cards: ReturnType<typeof noteLayout>) =>
    cards && [
      new Set(cards.map(({ x }) => x)).size,
      new Set(cards.map(({ y }) => y)).size,
      cards[0]!.width,
      cards[0]!.height,
    ];
  expect(shape(noteLayout(screen, 24, "medium"))).toEqual([6, 4, 304, 243]);
  // One column would leave five cards 192 pixels of height each, below the least of 200, so two
  // columns are the fewest.
  expect(shape(noteLayout(screen, 5, "medium", "columns"))).toEqual([2, 3, 360, 280]);
  expect(shape(noteLayout(screen, 5, "medium", "rows"))).toEqual([5, 1, 360, 280]);
  expect(shape(noteLayout({ x: 0, y: 0, width: 700, height: 500 }, 3, "large"))).toEqual([2, 2, 328, 228]);
  // A screen left of the main one.
  expect(noteLayout(left, 12, "medium")?.[0]).toEqual({ x: -340, y: 136, width: 324, height: 224 });
  expect([0, 1.5, 25].map((count) => noteLayout(screen, count, "medium"))).toEqual([null, null, null]);

  // Six cards make three columns of two rows, so the second card stands right above the first: 744
  // - 280 - 12 = 452.
  const upward = noteLayout(screen, 6, "medium", "grid", "bottom-right", "vertical");
  expect(upward?.slice(0, 2)).toEqual([
    { x: 1544, y: 744, width: 360, height: 280 },
    { x: 1544, y: 452, width: 360, height: 280 },
  ]);
});

test("a space begins at its screen's edge unless the user chose a corner", () => {
  const space = { ...left, width: 600 };
  expect(noteCorner(left, space, "auto", 2)).toBe("top-left");
  expect(noteCorner(left, space, undefined, 1)).toBe("top-right");
  expect(noteCorner(left, space, "bottom-right", 2)).toBe("bottom-right");
});

test("a preview shows the cards that would spill over and the room that is left", () => {
  const space = { x: 100, y: 50, width: 620, height: 260 };
  const preview = noteSpacePreview(space, 3, "small", "grid", "top-left");
  expect(preview).toMatchObject({ capacity: 2, fits: false, gap: 12 });
  // The second row starts at 66 + 200 + 12 = 278 and would end at 478, far below the space's lower
  // edge at 310.
  expect(preview.cards.map(({ x, y, overflow }) => [x, y, overflow])).toEqual([
    [116, 66, false],
    [408, 66, false],
    [116, 278, true],
  ]);
  expect(noteSpacePreview(space, 1, "small").clearance).toEqual({
    left: 324,
    top: 16,
    right: 16,
    bottom: 44,
  });
  // noteLayout gives null for a count of zero, yet an empty space still counts as fitting.
  expect(noteSpacePreview(space, 0, "small")).toMatchObject({ cards: [], fits: true, clearance: null });
});
