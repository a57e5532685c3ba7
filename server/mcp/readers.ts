import {
  addDaysStr,
  dateOnly,
  hhmm,
  minutesOf,
  parseLocal,
  parseTime,
  timeOf,
  toDateStr,
} from "../domain/dates.ts";
import { areaIconOf, findAreaIcons } from "../domain/icons.ts";
import { PALETTE } from "../domain/palette.ts";
import { dateOf, datesIn } from "../domain/parse/english-dates.ts";
import type { Subtask, Task } from "../domain/types.ts";
import { EXAMPLE_ICONS, PALETTE_NAMES } from "./fields.ts";
import { refuse } from "./refusal.ts";

// Agents write dates, colours and the rest as people do. What can't be read is refused with what would do.

const DATE = /^(\d{4}-\d\d-\d\d)(?:[T ](\d{1,2}):(\d\d)(?::\d\d)?)?$/;
const TIME = /^(\d{1,2}):(\d\d)$/;

/** Reading words takes longer the more there are, and a date needs few. */
const LONGEST_DATE = 100;
/** May stand beside a date without making it another, like the weekday that our own answers add in brackets. */
const BESIDE_DATE = /\b(?:around|at|by|due|from|on|since|the|until)\b|\(.*\)|[\s,.]/gi;

/**
 * A date, or a date-time where a time is given. `required` insists on the time, `drop` leaves it out. A time alone is on
 * the day given, or else when it comes next.
 */
export function readDate(
  text: string,
  now: Date,
  time: "optional" | "required" | "drop" = "optional",
  day: string | null = null,
): string {
  const read = readExactDate(text.trim()) ?? readWords(text.trim(), now, day);
  if (!read) {
    refuse(
      `Couldn't read the date "${text}". Use YYYY-MM-DD, YYYY-MM-DDTHH:mm or words like "tomorrow 9:00".`,
    );
  }
  if (time === "drop") return dateOnly(read);
  if (time === "required" && !timeOf(read)) {
    refuse(`"${text}" needs a time, such as "2026-09-26T14:00" or "friday 14:00".`);
  }
  return read;
}

function readExactDate(text: string): string | null {
  const [, date, hours, minutes] = DATE.exec(text) ?? [];
  if (!date) return null;
  if (toDateStr(parseLocal(date)) !== date) refuse(`${date} is not a real date.`);
  return hours && minutes ? `${date}T${realTime(hours, minutes)}` : date;
}

function readWords(written: string, now: Date, day: string | null): string | null {
  // People mean the afternoon by 3:30, agents don't.
  const text = written.replace(/(?<![\d:])(?=\d:\d\d)/g, "0");
  const [found] = text.length > LONGEST_DATE ? [] : datesIn(text, now, true);
  // "Freitag 10:00" is no 10:00 today, and "first monday of may" not the coming one.
  if (!found || text.replace(found.text, "").replace(BESIDE_DATE, "")) return null;
  // "This evening at 7" is today.
  const isTimeAlone = found.hasHour && !found.hasDay && !/\bthis\b/i.test(text);
  if (isTimeAlone && day) return readWords(`${dateOnly(day)} ${text}`, now, null);
  return dateOf(found, found.hasHour ? found : undefined, now);
}

function realTime(hours: string, minutes: string): string {
  if (Number(hours) > 23 || Number(minutes) > 59) refuse(`${hours}:${minutes} is not a real time.`);
  return `${hours.padStart(2, "0")}:${minutes}`;
}

export function plannedParts(text: string, now: Date, day?: string | null) {
  const planned = readDate(text, now, "optional", day);
  return { plannedDate: dateOnly(planned), plannedTime: timeOf(planned) };
}

/** The day of an optional field; none where it is left out or blank. */
export const readDay = (text: string | null | undefined, now: Date) =>
  clearable(text, (given) => readDate(given, now, "drop"));

/** A date-time. A time alone, in figures as short as "17" too, is on the day given. */
export function readMoment(day: string, text: string, now: Date): string {
  const [, hours, minutes] = TIME.exec(text.trim()) ?? [];
  const time = hours && minutes ? realTime(hours, minutes) : parseTime(text);
  return time ? `${dateOnly(day)}T${time}` : readDate(text, now, "required", day);
}

export function readTime(field: string, text: string): string {
  const [, hours = "", minutes = ""] = TIME.exec(text.trim()) ?? [];
  if (!hours || Number(hours) > 23 || Number(minutes) > 59) refuse(`${field} needs a time like 09:00.`);
  return `${hours.padStart(2, "0")}:${minutes}`;
}

/** When an event ends that starts at the date-time `start`. */
export function eventEnd(start: string, end: string | undefined, duration: number | undefined, now: Date) {
  const ends = end?.trim() ? readMoment(start, end, now) : endAfter(start, duration ?? 60);
  if (dateOnly(ends) !== dateOnly(start)) refuse("An event starts and ends on the same day.");
  if (ends <= start) refuse("The end has to be after the start.");
  return ends;
}

const MIDNIGHT = 24 * 60;

function endAfter(start: string, duration: number): string {
  const end = minutesOf(timeOf(start) ?? "") + duration;
  if (end > MIDNIGHT) refuse("The event would run past midnight. Events stay within one day.");
  return `${dateOnly(start)}T${hhmm(Math.min(end, MIDNIGHT - 1))}`;
}

/** Moves a date or date-time by whole days. */
export function shiftDate(date: string, days: number): string {
  const moved = addDaysStr(date, days);
  if (!DATE.test(moved)) refuse(`${moved} is not a real date.`);
  return moved + date.slice(10);
}

export function resolveColour(text: string): string {
  const wanted = text.trim().toLowerCase();
  const named = PALETTE.find(({ name }) => name.toLowerCase() === wanted);
  if (named) return named.value;
  const [, digits] = /^#?([\da-f]{3}|[\da-f]{6})$/.exec(wanted) ?? [];
  if (!digits) refuse(`Unknown color "${text}". Use one of ${PALETTE_NAMES}, or a hex color like #68AAB9.`);
  const full = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits;
  return `#${full.toUpperCase()}`;
}

export function resolveIcon(given: string): string {
  // No icon is called so long, and each further word would be looked up.
  const text = given.trim().slice(0, 100);
  const icon = text.toLowerCase();
  if (areaIconOf(icon)) return icon;
  const found = findAreaIcons(icon.replaceAll("-", " ")).slice(0, 15);
  if (found.length > 0) refuse(`Unknown icon "${text}". Matching icons: ${found.join(", ")}.`);
  refuse(`Unknown icon "${text}". Use a Lucide icon name from the area menu, such as ${EXAMPLE_ICONS}.`);
}

/** Sub-tasks by their number, title or a part of it. */
export function findSubtasks(task: Task, texts: readonly string[]): Subtask[] {
  return texts.map((text) => {
    const wanted = text.trim().toLowerCase();
    const titled = (fits: (title: string) => boolean) =>
      task.subtasks.find(({ title }) => fits(title.toLowerCase()));
    const found =
      wanted &&
      ((/^\d+$/.test(wanted) && task.subtasks[Number(wanted) - 1]) ||
        titled((title) => title === wanted) ||
        titled((title) => title.includes(wanted)));
    return (
      found || refuse(`${task.key} has no sub-task "${text}". Its sub-tasks: ${numbered(task.subtasks)}.`)
    );
  });
}

const numbered = (subtasks: readonly Subtask[]) =>
  subtasks.map(({ title }, index) => `${index + 1}. ${title}`).join("; ") || "none";

/** A field left out changes nothing, null or a blank text clears it. */
export function clearable<T>(
  text: string | null | undefined,
  read: (text: string) => T,
): T | null | undefined {
  if (text === undefined) return undefined;
  return text?.trim() ? read(text) : null;
}

export function cleanLabels(labels: readonly string[]): string[] {
  const clean = labels.map((label) => label.trim().replace(/^#\s*/, "").toLowerCase());
  return [...new Set(clean)].filter(Boolean);
}
