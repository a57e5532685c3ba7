import { dayDiff, monthsFrom } from "../../../server/domain/dates.ts";
import type { Translator } from "../../../server/domain/translate.ts";

/** The track of the project targets reaches this many days ahead. */
const TRACK_DAYS = 90;

/** Where a day stands on the track, in percent. */
export const placeOnTrack = (daysLeft: number) => Math.min(100, Math.max(0, (daysLeft / TRACK_DAYS) * 100));

/** The months that begin on the track. */
export function monthMarks(today: string): { day: string; left: number }[] {
  return [1, 2, 3, 4]
    .map((ahead) => monthsFrom(today, ahead))
    .map((day) => ({ day, left: (dayDiff(today, day) / TRACK_DAYS) * 100 }))
    .filter(({ left }) => left <= 100);
}

export function relativeDay(days: number, t: Translator): string {
  if (days === -1) return t("yesterday");
  if (days < 0) return t("{0} days ago", [-days]);
  if (days === 0) return t("today");
  if (days === 1) return t("tomorrow");
  return days < 14 ? t("in {0} days", [days]) : t("in {0} weeks", [Math.round(days / 7)]);
}
