import { expect, test } from "vitest";
import { createTranslator } from "../../server/domain/translate.ts";
import type { EventOccurrence } from "../../server/domain/types.ts";
import { activityValues, endOf, endToSave, isChanged, summaryOf } from "./activity-values.ts";

const gym = (start: string, end: string, weekly = false): EventOccurrence => ({
  ...{ eventId: 1, title: "Gym", areaId: "health", done: false, weekly },
  start: `2025-03-14T${start}`,
  end: `2025-03-14T${end}`,
});

test("an activity ends on the day it starts, at midnight a minute early", () => {
  const lasting = (start: string, minutes: number) =>
    endOf({ ...activityValues(gym(start, start)), minutes })?.slice(8);
  expect([lasting("23:00", 60), lasting("22:30", 60), lasting("23:30", 60)]).toEqual([
    "14T23:59",
    "14T23:30",
    undefined,
  ]);
  expect(activityValues(gym("23:00", "23:59")).minutes).toBe(59);
  const shift = { ...gym("", ""), start: "2027-03-28T01:00", end: "2027-03-28T05:00" };
  expect(activityValues(shift).minutes).toBe(240);
});

test("times that nobody changed are saved as they are, past midnight too", () => {
  const night = { ...gym("23:30", ""), end: "2025-03-15T00:30" };
  const values = { ...activityValues(night), title: "Swim" };
  expect(endToSave(values, night)).toBe(night.end);
  expect(endToSave({ ...values, start: "2025-03-14T23:15" }, night)).toBe(null);
});

test("blanks around the title change nothing", () => {
  const before = gym("07:00", "08:00");
  const values = activityValues(before);
  expect(isChanged({ ...values, title: " Gym " }, before)).toBe(false);
  expect(isChanged({ ...values, minutes: 45 }, before)).toBe(true);
});

test("the summary says when, and what a change does to the other weeks", () => {
  const summary = (wasWeekly: boolean, weekly: boolean, end = "08:00") =>
    summaryOf({ ...activityValues(gym("07:00", end)), weekly }, wasWeekly, createTranslator("en"));
  expect(summary(false, false)).toBe("Fri 14 Mar, 07:00–08:00");
  expect(summary(false, true)).toBe("Every Friday from 14 Mar, 07:00–08:00");
  expect(summary(true, true)).toBe("Every Friday, 07:00–08:00 · Changes apply to every week");
  expect(summary(true, false)).toBe("Fri 14 Mar, 07:00–08:00 · The other weeks will be removed");
});
