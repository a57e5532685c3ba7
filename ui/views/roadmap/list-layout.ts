import { monthStarts } from "../../../server/domain/day-axis.ts";
import type { Span } from "./placement.ts";

/* The narrow list in shares of its tracks, as CSS lengths: where bars and the months' labels stand. */

/** Where a day begins on the track. */
export type Share = (day: number) => string;

const shareOf = (day: number, days: number) => (100 * Math.min(Math.max(day, 0), days)) / days;

export const scaleOf =
  (days: number): Share =>
  (day) =>
    `${shareOf(day, days)}%`;

/** Where today's label has its middle: whole within the axis. */
export const todayLabelAt = (at: Share, today: number) => `clamp(24px, ${at(today)}, 100% - 24px)`;

/** The days on which months begin, for their labels and lines. */
export function monthTicks(from: string, days: number): number[] {
  const months = monthStarts(from, days);
  return months.length === 0 || months[0]! > 10 ? [0, ...months] : months;
}

/** The room for a month's label. Beside today's it begins right of that, or ends left of it. */
export function monthLabelRoom(at: Share, month: number, today: number | null) {
  if (today === null) return { left: at(month) };
  const label = todayLabelAt(at, today);
  if (month > today) return { left: `max(${at(month)}, ${label} + 30px)` };
  return today - month < 16.5 ? null : { left: at(month), right: `calc(100% - ${label} + 30px)` };
}

export function barOf({ start, end }: Span, days: number) {
  const left = shareOf(start, days);
  return { left: `${left}%`, width: `max(6px, ${shareOf(end, days) - left}%)` };
}
