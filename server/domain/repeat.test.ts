/*
 * Checks the next date of a repeating task and how far its due date moves along with the planned
 * one.
 */
import { expect, test } from "vitest";
import { dueAfterRepeat, nextRepeatDate } from "./repeat.ts";
import type { Repeat } from "./types.ts";

test("a task comes back on its next date after today", () => {
  // 31 January comes back on 28 April, or on the 29th in a leap year: the days lost in February
  // aren't regained. Null means that no next date can be given.
  const cases: [Repeat, base: string, today: string, next: string | null][] = [
    ["day", "2026-03-04", "2026-03-05", "2026-03-06"],
    ["day", "2026-03-06", "2026-03-05", "2026-03-07"],
    ["weekday", "2026-03-06", "2026-03-06", "2026-03-09"],
    ["week", "2026-02-03", "2026-03-05", "2026-03-10"],
    ["month", "2026-01-31", "2026-01-31", "2026-02-28"],
    ["month", "2026-01-31", "2026-04-15", "2026-04-28"],
    ["month", "2028-01-31", "2028-04-15", "2028-04-29"],
    ["weekday", "2026-02-02", "2026-03-06", "2026-03-09"],
    ["month", "9999-12-31", "2026-03-05", null],
  ];
  for (const [repeat, base, today, next] of cases) {
    // Base and today stand on both sides so that a failure shows which case it was.
    expect([base, today, nextRepeatDate(repeat, base, today)]).toEqual([base, today, next]);
  }
});

test("a due date moves with the planned one, in months where it repeats monthly", () => {
  // One month on, 3 February becomes 3 March; the 31 days between the planned dates would give 6
  // March.
  expect(dueAfterRepeat("month", "2026-02-03", "2026-01-28", "2026-02-28")).toBe("2026-03-03");
  expect(dueAfterRepeat("month", "2026-12-31", "2026-12-28", "2027-02-28")).toBe("2027-02-28");
  expect(dueAfterRepeat("week", "2026-02-03", "2026-01-28", "2026-02-11")).toBe("2026-02-17");
});
