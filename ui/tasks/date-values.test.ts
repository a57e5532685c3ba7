import { expect, test } from "vitest";
import { monthsFrom } from "../../server/domain/dates.ts";
import { parseWhen } from "../../server/domain/parse.ts";
import { daysAround, isHalfTyped, nearestTime, quickPicks, TIMES, typedValue } from "./date-values.ts";

test("quick picks lie where people expect them on every day of the week", () => {
  const days = (today: string) => quickPicks(today).map(({ day, hint }) => `${day.slice(8)} ${hint}`);
  expect(days("2026-10-05")).toEqual(["05 EEE", "06 EEE", "10 EEE d", "12 EEE d"]); // Monday
  expect(days("2026-10-10")).toEqual(["10 EEE", "11 EEE", "10 EEE", "12 EEE d"]); // Saturday
  expect(days("2026-10-11")).toEqual(["11 EEE", "12 EEE", "17 EEE d", "12 EEE"]); // Sunday
});

test("a month is shown in six whole weeks, and months follow each other over the year's end", () => {
  const june = daysAround("2026-06-17");
  expect([june.length, june[0], june.at(-1)]).toEqual([42, "2026-06-01", "2026-07-12"]);
  expect(daysAround("2026-10-31")[0]).toBe("2026-09-28");
  expect([monthsFrom("2026-01-31", 1), monthsFrom("2026-01-31", -1)]).toEqual(["2026-02-01", "2025-12-01"]);
});

test("a typed time moves the time of the chosen day, a typed day keeps it", () => {
  const time = { day: "2026-10-08", time: "10:00", dayGiven: false };
  const day = { day: "2026-10-09", time: null, dayGiven: true };
  expect(typedValue(time, "2026-12-24", "18:00", true)).toBe("2026-12-24T10:00");
  expect(typedValue(time, "", "", true)).toBe("2026-10-08T10:00");
  expect(typedValue(day, "2026-12-24", "18:00", true)).toBe("2026-10-09T18:00");
  expect(typedValue({ ...day, time: "10:00" }, "", "", false)).toBe("2026-10-09");
});

test("a date that is still being typed is told from a short one", () => {
  const now = new Date("2026-10-05T09:00");
  const halfTyped = (text: string) => isHalfTyped(text, parseWhen(text, now)!);
  const half = ["fri 1", "pt 2", "14 march 2", "14 march 203", "31 d", "14 m", "next m"];
  const whole = ["fri 9", "fri 10", "fri 1030", "dec 1", "tomorrow at 2", "o 1", "in 2 h", "31 dec"];
  expect([...half, ...whole].filter(halfTyped)).toEqual(half);
});

test("a time stands at the nearest half hour of the list", () => {
  const nearest = (time: string) => TIMES[nearestTime(time)];
  expect(["10:14", "10:15", "23:45"].map(nearest)).toEqual(["10:00", "10:30", "00:00"]);
});
