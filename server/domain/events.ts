import { addDaysStr, dateOnly, dayDiff, minutesOf, parseLocal, timeOf, toDateTimeStr } from "./dates.ts";
import { readJson } from "./json.ts";
import { strings } from "./text.ts";
import type { CalendarEvent, EventOccurrence } from "./types.ts";

const MAX_DONE_DAYS = 2000;
export const EVENT_TITLE_MAX = 200;

/** In minutes. */
export const DAY = 24 * 60;

/**
 * How long it takes by the clock: the night in which summer time begins lacks an hour, which the other weeks have.
 * Activities that the user enters may go on past midnight.
 */
export function eventMinutes({ start, end }: Pick<CalendarEvent, "start" | "end">): number {
  const time = (date: string) => minutesOf(timeOf(date) ?? "");
  return dayDiff(start, end) * DAY + time(end) - time(start);
}

/** The activities as they fall from the day `first` to the day `last`, both included, by their start. */
export function expandOccurrences(
  events: readonly CalendarEvent[],
  first: string,
  last: string,
): EventOccurrence[] {
  return events
    .flatMap((event) =>
      event.recurrence === "weekly" ? weekly(event, first, last) : once(event, first, last),
    )
    .sort((a, b) => (a.start < b.start ? -1 : a.start > b.start ? 1 : 0));
}

function once(event: CalendarEvent, first: string, last: string): EventOccurrence[] {
  const day = dateOnly(event.start);
  return day >= first && day <= last ? [occurrence(event, day, event.start, event.end)] : [];
}

function weekly(event: CalendarEvent, first: string, last: string): EventOccurrence[] {
  const start = parseLocal(event.start);
  const duration = parseLocal(event.end).getTime() - start.getTime();
  const [year, month, date] = [start.getFullYear(), start.getMonth(), start.getDate()];
  const startDay = dateOnly(event.start);
  const weeksUntil = (day: string) => dayDiff(startDay, day) / 7;
  const found: EventOccurrence[] = [];
  // Counted, since days past the year 9999 no longer compare as texts.
  for (let week = Math.max(0, Math.ceil(weeksUntil(first))); week <= weeksUntil(last); week++) {
    const day = addDaysStr(startDay, week * 7);
    const from = new Date(year, month, date + week * 7, start.getHours(), start.getMinutes());
    const to = new Date(from.getTime() + duration);
    found.push(occurrence(event, day, toDateTimeStr(from), toDateTimeStr(to)));
  }
  return found;
}

function occurrence(event: CalendarEvent, day: string, start: string, end: string): EventOccurrence {
  return {
    eventId: event.id,
    title: event.title,
    areaId: event.areaId,
    start,
    end,
    weekly: event.recurrence === "weekly",
    done: event.doneOn.includes(day),
  };
}

/** The days on which an activity was marked done, from a list or its stored JSON: the newest, in order. */
export function doneDaysOf(value: unknown): string[] {
  const days = strings(readJson(value)).filter((day) => /^\d{4}-\d{2}-\d{2}$/.test(day));
  return [...new Set(days)].sort().slice(-MAX_DONE_DAYS);
}

export function withDoneDay(days: readonly string[], day: string, done: boolean): string[] {
  return doneDaysOf(done ? [...days, day] : days.filter((other) => other !== day));
}
