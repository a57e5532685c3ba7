import {
  addDaysStr,
  firstOfMonth,
  hhmm,
  minutesOf,
  mondayOf,
  parseLocal,
  toDateStr,
} from "../../server/domain/dates.ts";
import type { TypedDate } from "../../server/domain/parse.ts";

/* What the date picker makes of days and times. Where there is none, the text is empty. */

export const withTimeOfDay = (day: string, time: string) => (time ? `${day}T${time}` : day);

/** A time typed alone changes only the time of the chosen day. */
export function typedValue(typed: TypedDate, day: string, time: string, withTime: boolean): string {
  const typedDay = typed.dayGiven || !day ? typed.day : day;
  return withTimeOfDay(typedDay, withTime ? (typed.time ?? time) : "");
}

/** Whether it may be on the way to another date: "fri 1" to "fri 10:00", "14 march 203" to 2030, "31 d" to "31 dec". */
export const isHalfTyped = (text: string, { time }: TypedDate): boolean =>
  /^\S+ \p{L}$/u.test(text) || (time !== null && /(?<!\b(?:at|o)) [12](\d\d)?$/i.test(text));

export type QuickPick = { label: string; day: string /** The pattern of its short date. */; hint: string };

export function quickPicks(today: string): QuickPick[] {
  const weekday = parseLocal(today).getDay();
  return [
    { label: "Today", days: 0 },
    { label: "Tomorrow", days: 1 },
    { label: "Weekend", days: (6 - weekday + 7) % 7 },
    { label: "Next week", days: 8 - (weekday || 7) },
  ].map(({ label, days }) => ({ label, day: addDaysStr(today, days), hint: days < 2 ? "EEE" : "EEE d" }));
}

/** Six weeks from the Monday on or before the month's first day, so that every month is as high. */
export function daysAround(month: string): string[] {
  const first = toDateStr(mondayOf(parseLocal(firstOfMonth(month))));
  return Array.from({ length: 42 }, (_, index) => addDaysStr(first, index));
}

/** Every half hour of a day. */
export const TIMES = Array.from({ length: 48 }, (_, index) => hhmm(index * 30));

/** The place in `TIMES` that is nearest, 00:00 for a time shortly before midnight. */
export const nearestTime = (time: string) => Math.round(minutesOf(time) / 30) % TIMES.length;
