import { expect, test } from "vitest";
import { dayPos, monthStarts } from "./day-axis.ts";

test("days and moments have their places, also where a day has 23 hours", () => {
  expect(dayPos("2026-03-28", "2026-03-30T12:00:00")).toBe(2.5);
  expect(dayPos("2026-03-28", "2026-03-27")).toBe(-1);
  expect(monthStarts("2026-01-01", 91)).toEqual([31, 59, 90]);
});
