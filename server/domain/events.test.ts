import { expect, test } from "vitest";
import { doneDaysOf, expandOccurrences, withDoneDay } from "./events.ts";
import type { CalendarEvent } from "./types.ts";

const activity = (start: string, end: string, change: Partial<CalendarEvent> = {}): CalendarEvent => ({
  id: 1,
  title: "Gym",
  areaId: null,
  start,
  end,
  recurrence: "weekly",
  doneOn: [],
  ...change,
});

test("a weekly activity falls on its weekday from its first day on", () => {
  const gym = activity("2026-03-04T18:00", "2026-03-04T19:00", { doneOn: ["2026-03-11"] });
  const days = (first: string, last: string) =>
    expandOccurrences([gym], first, last).map(({ start, done }) => `${start}${done ? " done" : ""}`);
  expect(days("2026-03-02", "2026-03-08")).toEqual(["2026-03-04T18:00"]);
  expect(days("2026-02-23", "2026-03-01")).toEqual([]);
  expect(days("2026-03-05", "2026-03-18")).toEqual(["2026-03-11T18:00 done", "2026-03-18T18:00"]);
  expect(days("9999-12-28", "9999-12-31")).toEqual(["9999-12-29T18:00"]);
});

test("an activity keeps its length past midnight and when the clocks go forward", () => {
  const ends = (start: string, end: string, day: string) =>
    expandOccurrences([activity(start, end)], day, day).map((occurrence) => occurrence.end);
  expect(ends("2026-03-02T23:30", "2026-03-03T00:30", "2026-03-09")).toEqual(["2026-03-10T00:30"]);
  expect(ends("2026-03-22T01:30", "2026-03-22T03:30", "2026-03-29")).toEqual(["2026-03-29T04:30"]);
});

test("one-off activities in the range join the weekly ones, by start", () => {
  const once = (id: number, start: string) =>
    activity(start, start, { id, recurrence: null, doneOn: ["2026-03-08"] });
  const events = [
    once(1, "2026-03-08T20:00"),
    once(2, "2026-03-09T08:00"),
    activity("2026-03-01T08:00", "2026-03-01T09:00", { id: 3 }),
    once(4, "2026-03-08T08:00"),
  ];
  const found = expandOccurrences(events, "2026-03-02", "2026-03-08");
  expect(found.map(({ eventId, weekly, done }) => [eventId, weekly, done])).toEqual([
    [3, true, false],
    [4, false, true],
    [1, false, true],
  ]);
});

test("done days are kept in order, the newest 2000", () => {
  expect(doneDaysOf('["2025-03-02", "2025-03-01", "soon", "2025-03-02", 5]')).toEqual([
    "2025-03-01",
    "2025-03-02",
  ]);
  expect(doneDaysOf("[")).toEqual([]);
  const full = Array.from({ length: 2000 }, (_, i) => `${2000 + i}-01-01`);
  expect(withDoneDay(full, "1999-01-01", true)).toEqual(full);
  expect(withDoneDay(full, "1999-01-01", false)).toEqual(full);
  expect(withDoneDay(["2026-03-01", "2026-03-02"], "2026-03-01", false)).toEqual(["2026-03-02"]);
});
