import { expect, test } from "vitest";
import { addDaysStr, dayDiff } from "../../../server/domain/dates.ts";
import { axisStart } from "../../../server/domain/day-axis.ts";
import { createTranslator } from "../../../server/domain/translate.ts";
import { axisLabels } from "./axis-labels.ts";
import { dayWidth, nextMiddle, rangeTitle, scaleOf } from "./scale.ts";

const from = "2026-03-02";
const t = createTranslator("en");

test("days are as wide as the zoom asks, never too wide to use nor too narrow to fill the view", () => {
  const widths = (["day", "week", "month", "quarter", 1, 30, 9999] as const).map((zoom) =>
    dayWidth(zoom, 910),
  );
  expect(widths).toEqual([910, 130, 32.5, 10, 4, 30, 4800]);
  expect(dayWidth("quarter", 280)).toBe(5);
  expect(dayWidth(1, 2520)).toBe(10);
});

test.each([
  ["enough on both sides", 100, 28, 0],
  ["near the beginning", 10, 28, -63],
  ["near the end", 215, 28, 140],
  ["far out, as many whole weeks as are missing", 40, 200, 14],
  ["far out, in the middle already", 16, 224, 0],
  ["everything in view", 0, 252, 0],
])("the axis moves: %s", (_, left, shown, moved) => {
  const middle = nextMiddle(from, left, shown);
  expect(middle ? dayDiff(from, axisStart(middle)) : 0).toBe(moved);
});

test("the title names the days in view", () => {
  const titles = (isNarrow: boolean) => [
    rangeTitle("2026-12-30", 1, isNarrow, t),
    rangeTitle("2026-12-30", 7, isNarrow, t),
    rangeTitle("2026-03-02", 7, isNarrow, t),
  ];
  expect(titles(false)).toEqual([
    "Wednesday, 30 December 2026",
    "30 Dec 2026 to 5 Jan 2027",
    "2 Mar to 8 Mar 2026",
  ]);
  expect(titles(true)).toEqual(["Wed 30 Dec", "30 Dec to 5 Jan", "2 Mar to 8 Mar"]);
});

test.each([
  ["hours", 480, [0, 2], 600, "Monday, 2 March@374 Tuesday, 3 March@600", "03:00 06:00"],
  ["days with their names", 50, [20, 32], 1050, "March@1050 April@1500", "Sun 22 Mon 23"],
  ["Mondays where the days' numbers would touch", 11, [0, 20], 0, "March@0", "2 9 18"],
  ["Mondays and today", 5, [0, 40], 30, "March@30 April@150", "2 9 18 23"],
] as const)("the axis shows %s", (_, dayW, days, scrollLeft, top, second) => {
  const scale = scaleOf(from, dayW, `${addDaysStr(from, 16)}T10:00:00`);
  const labels = axisLabels(scale, days, scrollLeft, t);
  const below = [
    ...labels.hours.map(({ text }) => text),
    ...labels.days.map(({ weekday, number }) => (weekday ? `${weekday} ${number}` : number)),
  ];
  expect(labels.top.map(({ text, x }) => `${text}@${x}`).join(" ")).toBe(top);
  expect(below.join(" ").startsWith(second)).toBe(true);
});
