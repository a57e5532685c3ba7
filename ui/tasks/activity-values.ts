import { dateOnly, hhmm, minutesOf, parseLocal, timeOf } from "../../server/domain/dates.ts";
import { eventMinutes } from "../../server/domain/events.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { EventOccurrence } from "../../server/domain/types.ts";

/* What the activity editor changes about an activity, and how it says so. */

export type ActivityValues = {
  title: string;
  areaId: string | null;
  start: string;
  minutes: number;
  weekly: boolean;
};

const MIDNIGHT = 24 * 60;

export const activityValues = ({ title, areaId, start, end, weekly }: EventOccurrence): ActivityValues => ({
  title,
  areaId,
  start,
  minutes: eventMinutes({ start, end }),
  weekly,
});

export function isChanged(values: ActivityValues, occurrence: EventOccurrence): boolean {
  const before = activityValues(occurrence);
  const now = { ...values, title: values.title.trim() };
  return (Object.keys(before) as (keyof ActivityValues)[]).some((field) => now[field] !== before[field]);
}

/** An activity ends on the day it starts: one up to midnight a minute before it, a longer one not at all. */
export function endOf({ start, minutes }: ActivityValues): string | null {
  const end = minutesOf(timeOf(start) ?? "") + minutes;
  return end > MIDNIGHT ? null : `${dateOnly(start)}T${hhmm(Math.min(end, MIDNIGHT - 1))}`;
}

/** Its times as they were still hold, though one that was entered late may end on the next day. */
export function endToSave(values: ActivityValues, occurrence: EventOccurrence): string | null {
  const { start, minutes } = activityValues(occurrence);
  return values.start === start && values.minutes === minutes ? occurrence.end : endOf(values);
}

/** When it takes place, and what a change does to its other weeks. */
export function summaryOf(values: ActivityValues, wasWeekly: boolean, t: Translator): string {
  const { start, weekly } = values;
  const day = parseLocal(start);
  const from = timeOf(start) ?? "00:00";
  const end = endOf(values);
  const range = end ? `${from}–${timeOf(end)}` : t("{0}, past midnight", [from]);
  const firstDay = wasWeekly ? "" : t(" from {0}", [t.date(day, "d MMM")]);
  const when = weekly
    ? t("Every {0}{1}, {2}", [t.date(day, "EEEE"), firstDay, range])
    : `${t.date(day, "EEE d MMM")}, ${range}`;
  if (!wasWeekly) return when;
  return `${when} · ${weekly ? t("Changes apply to every week") : t("The other weeks will be removed")}`;
}
