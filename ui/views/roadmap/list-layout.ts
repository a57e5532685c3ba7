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

/** Where a month's label stands. What today's would cover moves to its right, or goes. */
export function monthLabelAt(at: Share, month: number, today: number | null): string | null {
  if (today === null || Math.abs(month + 3.5 - today) >= 13) return at(month);
  return month <= today ? null : `max(${at(month)}, ${todayLabelAt(at, today)} + 24px)`;
}

export function barOf({ start, end }: Span, days: number) {
  const left = shareOf(start, days);
  return { left: `${left}%`, width: `max(6px, ${shareOf(end, days) - left}%)` };
}
