import { addDaysStr, dayDiff, minutesOf, mondayOf, parseLocal, timeOf, toDateStr } from "./dates.ts";

/* Charts whose axis counts days from a first one: day 2 ends where day 3 begins. */

/** Where a day begins or a moment lies: noon of the third day is 2.5. */
export function dayPos(from: string, moment: string): number {
  const time = timeOf(moment);
  return dayDiff(from, moment) + (time ? minutesOf(time) / 1440 : 0);
}

/** The positions after the first day at which a month begins. */
export function monthStarts(from: string, days: number): number[] {
  const positions = Array.from({ length: days }, (_, position) => position);
  return positions.filter((position) => position > 0 && addDaysStr(from, position).endsWith("-01"));
}

/* The axis: which days it has, how wide they are and which of them are in view. A position counts days from its first. */

export const DAYS = 252;

/** The days before the one that the axis is laid around. */
export const DAYS_BEFORE = 84;

export const ZOOMS = {
  day: { label: "Day", days: 1, minDay: 480 },
  week: { label: "Week", days: 7, minDay: 72 },
  month: { label: "Month", days: 28, minDay: 18 },
  quarter: { label: "Quarter", days: 91, minDay: 5 },
} as const;

/** So many days side by side, or a day so many pixels wide. */
export type Zoom = keyof typeof ZOOMS | number;

/** The Monday on which the axis around a day begins. */
export const axisStart = (day: string) => toDateStr(mondayOf(parseLocal(addDaysStr(day, -DAYS_BEFORE))));
