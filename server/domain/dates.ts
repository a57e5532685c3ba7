import type { Language } from "./types.ts";

// Dates are local wall-clock texts without a zone: a date "2026-03-05", a date-time "2026-03-05T14:30", a stamp
// "2026-03-05T14:30:07". Texts of the same form sort and compare as they stand.

const two = (number: number) => String(number).padStart(2, "0");

export const toDateStr = (point: Date) =>
  `${point.getFullYear()}-${two(point.getMonth() + 1)}-${two(point.getDate())}`;

export const toDateTimeStr = (point: Date) =>
  `${toDateStr(point)}T${two(point.getHours())}:${two(point.getMinutes())}`;

export const toStamp = (point: Date) => `${toDateTimeStr(point)}:${two(point.getSeconds())}`;

export const nowStamp = () => toStamp(new Date());
export const todayStr = () => toDateStr(new Date());

/**
 * The local point of a date, date-time or stamp. A zone is ignored, and fields out of range carry over:
 * a date that doesn't exist is one that `toDateStr` gives back changed.
 */
export function parseLocal(text: string): Date {
  const [date = "", time = ""] = text.split("T");
  const [year = 0, month = 0, day = 0] = date.split("-").map(Number);
  const [hour = 0, minute = 0, second = 0] = time.split(":").map((field) => Math.trunc(Number(field)) || 0);
  return new Date(year, month - 1, day, hour, minute, second);
}

/**
 * When it was, in milliseconds, as a stamp says. The end of summer time repeats an hour: a stamp of that means the one
 * nearer to `now`.
 */
export function momentOf(stamp: string, now = Date.now()): number {
  const first = parseLocal(stamp).getTime();
  const second = first + 3_600_000;
  const isTwofold = toStamp(new Date(second)) === toStamp(new Date(first));
  return isTwofold && Math.abs(second - now) < Math.abs(first - now) ? second : first;
}

/** A day that exists, unlike 30 February. */
export const isDay = (value: unknown): value is string =>
  typeof value === "string" && /^\d{4}-\d\d-\d\d$/.test(value) && toDateStr(parseLocal(value)) === value;

export const isTime = (value: unknown): value is string =>
  typeof value === "string" && /^(?:[01]\d|2[0-3]):[0-5]\d$/.test(value);

export const dateOnly = (text: string) => text.slice(0, 10);

/** The HH:MM of a text that has a time. */
export const timeOf = (text: string | null | undefined) =>
  text && text.length > 10 ? text.slice(11, 16) : null;

/** Whole days from the first text's day to the second's. */
export function dayDiff(first: string, second: string): number {
  return dayNumber(second) - dayNumber(first);
}

/** Counted from 1970. Days are counted in UTC, where each has 24 hours. */
export function dayNumber(text: string): number {
  // Pages with thousands of tasks ask tens of thousands of times: a tenth of what a Date takes. Years that begin in
  // March have their leap day last.
  const month = numberIn(text, 5, 7);
  const year = numberIn(text, 0, 4) - (month < 3 ? 1 : 0);
  const monthsBefore = (month + 9) % 12;
  const leapDays = Math.floor(year / 4) - Math.floor(year / 100) + Math.floor(year / 400);
  return year * 365 + leapDays + Math.floor((153 * monthsBefore + 2) / 5) + numberIn(text, 8, 10) - 719_469;
}

function numberIn(text: string, start: number, end: number): number {
  let number = 0;
  for (let place = start; place < end; place++) number = number * 10 + text.charCodeAt(place) - 48;
  return number;
}

export function addDaysStr(text: string, days: number): string {
  // In UTC, which is far quicker to work out than local time.
  const point = new Date((dayNumber(text) + Math.trunc(days)) * 86_400_000);
  return `${point.getUTCFullYear()}-${two(point.getUTCMonth() + 1)}-${two(point.getUTCDate())}`;
}

/** 1 for Monday to 7 for Sunday. */
export const workDayOf = (date: string) => parseLocal(date).getDay() || 7;

/** Local midnight of the Monday on or before the point's day. */
export function mondayOf(point: Date): Date {
  const daysSince = (point.getDay() + 6) % 7;
  return new Date(point.getFullYear(), point.getMonth(), point.getDate() - daysSince);
}

export function minutesOf(time: string): number {
  // HH:MM, which the planner reads thousands of times for a page.
  if (time.length === 5) return numberIn(time, 0, 2) * 60 + numberIn(time, 3, 5);
  const [hours = 0, minutes = 0] = time.split(":").map(Number);
  return hours * 60 + minutes;
}

/** Minutes of the day as HH:MM; past midnight the hours go on, 25:00. */
export const hhmm = (minutes: number) => `${two(Math.floor(minutes / 60))}:${two(minutes % 60)}`;

/** A time of day as people type it: 9, 930, 14.30, 14h30, 9 p.m. */
export function parseTime(typed: string): string | null {
  const parts = /^(\d{1,2})(?:[:.h]?(\d{2}))?(?:\s*([ap])\.?m?\.?)?$/.exec(typed.trim().toLowerCase());
  if (!parts) return null;
  const [, hour, minute, half] = parts;
  let hours = Number(hour);
  const minutes = Number(minute ?? 0);
  if (half) {
    if (hours < 1 || hours > 12) return null;
    hours = (hours % 12) + (half === "p" ? 12 : 0);
  }
  return hours > 23 || minutes > 59 ? null : hhmm(hours * 60 + minutes);
}

/** A length of time in words that are the same in every language: 40 s, 45 min, 1 h 30 min. */
export function fmtSpan(ms: number): string {
  if (ms < 59_500) return `${Math.max(1, Math.round(ms / 1000))} s`;
  const minutes = Math.round(ms / 60_000);
  if (minutes < 60) return `${minutes} min`;
  const rest = minutes % 60;
  return `${Math.floor(minutes / 60)} h${rest ? ` ${rest} min` : ""}`;
}

/** Hours with at most one decimal: 7.5 for 450 minutes. */
export function fmtHours(minutes: number, language: Language): string {
  const hours = String(Math.round(minutes / 6) / 10);
  return language === "pl" ? hours.replace(".", ",") : hours;
}

export const fmtTime = (text: string) => toDateTimeStr(parseLocal(text)).slice(-5);

export const firstOfMonth = (day: string) => `${day.slice(0, 7)}-01`;

export function monthsFrom(day: string, months: number): string {
  const first = parseLocal(firstOfMonth(day));
  first.setMonth(first.getMonth() + months);
  return toDateStr(first);
}
