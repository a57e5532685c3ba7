import { addMonths } from "date-fns/addMonths";
import { differenceInCalendarMonths } from "date-fns/differenceInCalendarMonths";
import { addDaysStr, dayDiff, parseLocal, toDateStr, workDayOf } from "./dates.ts";
import type { Repeat } from "./types.ts";

export const REPEATS: readonly Repeat[] = ["day", "weekday", "week", "month"];

export const REPEAT_LABEL: Record<Repeat, string> = {
  day: "Every day",
  weekday: "Every weekday",
  week: "Every week",
  month: "Every month",
};

export const repeatOf = (value: unknown): Repeat | null => REPEATS.find((repeat) => repeat === value) ?? null;

/**
 * The date after `base` on which a task comes back that is done on the day `today`: always a later one. Null
 * past the year 9999, whose dates no longer compare as texts.
 */
export function nextRepeatDate(repeat: Repeat, base: string, today: string): string | null {
  const isDaily = repeat === "day" || repeat === "weekday";
  let next = step(repeat, isDaily && base < today ? today : base);
  while (base <= today && next <= today) next = step(repeat, next);
  return next.length > base.length ? null : next;
}

function step(repeat: Repeat, date: string): string {
  // A month that lacks the day gives its last one.
  if (repeat === "month") return toDateStr(addMonths(parseLocal(date), 1));
  if (repeat === "week") return addDaysStr(date, 7);
  const next = addDaysStr(date, 1);
  return repeat === "weekday" && workDayOf(next) > 5 ? step(repeat, next) : next;
}

/** The day on which a task is due that was planned for `from` and comes back on `to`. Rent stays due on the 3rd. */
export function dueAfterRepeat(repeat: Repeat, due: string, from: string, to: string): string {
  if (repeat !== "month") return addDaysStr(due, dayDiff(from, to));
  const months = differenceInCalendarMonths(parseLocal(to), parseLocal(from));
  return toDateStr(addMonths(parseLocal(due), months));
}
