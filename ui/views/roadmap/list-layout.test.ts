import { expect, test } from "vitest";
import { barOf, monthLabelRoom, monthTicks, scaleOf } from "./list-layout.ts";

const at = scaleOf(100);

test("a bar begins and ends with the track, and can always be seen", () => {
  expect(barOf({ start: -20, end: 25 }, 100)).toEqual({ left: "0%", width: "max(6px, 25%)" });
  expect(barOf({ start: 90, end: 120 }, 100)).toEqual({ left: "90%", width: "max(6px, 10%)" });
});

test("the axis begins with a month's name, and months make way for today", () => {
  expect([monthTicks("2026-03-02", 98), monthTicks("2026-02-23", 98)]).toEqual([
    [0, 30, 60, 91],
    [6, 37, 67],
  ]);
  const room = (month: number) => monthLabelRoom(at, month, 30);
  const today = "clamp(24px, 30%, 100% - 24px)";
  expect([10, 20, 35].map(room)).toEqual([
    { left: "10%", right: `calc(100% - ${today} + 30px)` },
    null,
    { left: `max(35%, ${today} + 30px)` },
  ]);
});
