import { expect, test } from "vitest";
import { projectOf } from "../../../server/domain/records.testing.ts";
import type { Project } from "../../../server/domain/types.ts";
import { arrowsBetween, monthLabels, scaleOf, todayLabelAt, wordsPlace } from "./chart-layout.ts";
import { placeProjects } from "./placement.ts";

const from = "2026-03-02";
const x = scaleOf(1200, 98);

test("the axis fills its box, with 5 px a day at least", () => {
  expect([x(98), scaleOf(400, 98)(98)]).toEqual([980, 490]);
});

test("today's label stays on the axis, and months make way for it", () => {
  expect([0, 14, 98].map((today) => todayLabelAt(x, today, 98))).toEqual([26, 140, 954]);
  const labels = (today: number | null) =>
    monthLabels(x, from, 98, today).map(({ day, left }) => [day, left]);
  expect(labels(null)).toEqual([
    [0, 0],
    [30, 300],
    [60, 600],
    [91, 910],
  ]);
  expect(labels(280)[1]).toEqual([30, 310]);
  expect(labels(310).map(([day]) => day)).toEqual([0, 60, 91]);
  // March's first day is on the axis, so close to its start that February has no room.
  expect(monthLabels(x, "2026-02-23", 98, null)[0]).toEqual({ day: 6, left: 60 });
});

test("words stand in their bar, else beside it on the axis", () => {
  const place = (left: number, width: number, beside = { target: true, arrow: true }) =>
    wordsPlace("Ten signs.", { left, width }, 980, beside).style;
  expect(place(100, 78)).toEqual({ left: 108 });
  expect(place(100, 77)).toEqual({ left: 191 });
  expect(place(900, 20)).toEqual({ right: 98 });
  expect(place(900, 20, { target: false, arrow: false })).toEqual({ right: 88 });
});

test("arrows lead straight on where there is room, else around", () => {
  const project = (
    id: string,
    startDate: string | null,
    targetDate: string | null,
    after?: string,
  ): Project => projectOf(id, { startDate, targetDate, afterProjectId: after ?? null });
  const projects = [
    project("close", "2026-03-13", "2026-03-20", "first"),
    project("first", "2026-03-02", "2026-03-11"),
    project("later", "2026-03-16", null, "first"),
    project("dateless", null, null, "first"),
    project("after dateless", "2026-03-16", null, "dateless"),
  ];
  const placements = placeProjects({ areas: [], projects }, {}, { from, days: 98, now: `${from}T10:00:00` });
  expect(arrowsBetween(placements, x).map(({ id, line }) => [id, line])).toEqual([
    ["close", "M107 60H114V40H98V20H105"],
    ["later", "M107 60H118V100H135"],
  ]);
});
