import { expect, test } from "vitest";
import { placeDates, placeMenu, placePicker, placePopover } from "./layers.ts";

const window = { width: 1000, height: 700 };
const box = (left: number, top: number, width = 100, height = 28) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
});
const height = (pixels: number, width = 220) => ({ width, height: pixels });

test.each([
  [
    "below its trigger",
    box(50, 100),
    height(200),
    "left",
    { left: 50, top: 132, width: 220, maxHeight: 320 },
  ],
  ["by the trigger's right edge", box(500, 100), height(200), "right", { left: 380, top: 132 }],
  ["8 px inside the window", box(950, 100), height(200), "left", { left: 772 }],
  ["above where it doesn't fit below", box(50, 600), height(200), "left", { top: 396, maxHeight: 320 }],
  ["below where both sides are as short", box(50, 336), height(400), "left", { top: 368, maxHeight: 320 }],
  ["with the side's room as its height", box(50, 500), height(900), "left", { top: 176, maxHeight: 320 }],
] as const)("a menu stands %s", (_, trigger, content, align, place) => {
  expect(placeMenu(trigger, content, window, align)).toMatchObject(place);
});

test.each([
  ["under its trigger", box(50, 100), 400, { top: 132 }],
  ["under it, where it scrolls, with no more room above", box(50, 300), 400, { top: 332, maxHeight: 360 }],
  ["above it", box(50, 500), 400, { top: 96 }],
  ["over it, from the window's edge", box(50, 380), 400, { top: 8, maxHeight: 684 }],
])("a date picker stands %s", (_, trigger, tall, place) => {
  expect(placeDates(trigger, height(tall), window, "left")).toMatchObject(place);
});

test("a menu in a tiny window is as wide as that and at least 80 px high", () => {
  const place = placeMenu(box(5, 40), height(300), { width: 200, height: 110 });
  expect(place).toEqual({ left: 8, top: 72, width: 184, maxHeight: 80 });
});

test.each([
  [
    "right of its anchor",
    { x: 100, y: 50, w: 30, h: 30 },
    height(300, 232),
    { left: 136, top: 50, maxHeight: 684 },
  ],
  ["right of a point", { x: 100, y: 50 }, height(300, 232), { left: 106, top: 50 }],
  ["left where the window ends", { x: 800, y: 50, w: 30 }, height(300, 232), { left: 562 }],
  ["at the left edge where neither side has room", { x: 200, y: 50, w: 700 }, height(300, 232), { left: 8 }],
  ["higher up to end inside the window", { x: 100, y: 600 }, height(300, 232), { top: 392 }],
  ["at the top when it is taller than the window", { x: 100, y: 600 }, height(900, 232), { top: 8 }],
  ["as wide as the window allows", { x: 2, y: 0 }, height(300, 2000), { left: 8, width: 984 }],
])("a popover stands %s", (_, anchor, content, place) => {
  expect(placePopover(anchor, content, window)).toMatchObject(place);
});

test.each([
  ["under its field", box(50, 100), 500, { left: 50, top: 132, width: 300, height: 340 }],
  ["as wide as a wide field", box(50, 100, 500), 500, { width: 500 }],
  ["inside the window", box(900, 100), 500, { left: 692 }],
  ["above where there is more room", box(50, 600), 500, { top: 256, height: 340 }],
  ["close above its field when it is short", box(50, 600), 90, { top: 506, height: 90 }],
])("a picker's list stands %s", (_, field, tall, place) => {
  expect(placePicker(field, height(tall), window)).toMatchObject(place);
});

test("a picker's list takes the larger side when neither has its full height", () => {
  const place = placePicker(box(50, 250), height(500), { width: 1000, height: 500 });
  expect(place).toMatchObject({ top: 8, height: 238 });
});
