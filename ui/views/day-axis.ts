import { addDaysStr, dayDiff, minutesOf, timeOf } from "../../server/domain/dates.ts";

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

/** So much of a colour, see-through. */
export const tint = (color: string, percent: number) =>
  `color-mix(in srgb, ${color} ${percent}%, transparent)`;
