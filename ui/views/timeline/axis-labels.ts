import { dayDiff, hhmm, parseLocal } from "../../../server/domain/dates.ts";
import { DAYS } from "../../../server/domain/day-axis.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import { dayAt, HOURS_FROM, hourStep, type TimelineScale, textWidth } from "./scale.ts";

/* What stands on the two lines of the axis: days over hours, or months over days. */

type Label = { id: string; x: number; text: string };

export type AxisLabels = {
  top: (Label & { isToday?: boolean })[];
  hours: Label[];
  days: { day: string; x: number; width: number; number: number; weekday: string | null; look: DayLook }[];
};

type DayLook = "today" | "weekend" | "past" | "later";

/** The days to draw, up to the second without it: those in view and one more on each side. */
export function drawnDays(scrollLeft: number, viewW: number, { dayW }: TimelineScale): [number, number] {
  return [
    Math.max(0, Math.floor(scrollLeft / dayW) - 1),
    Math.min(DAYS, Math.ceil((scrollLeft + viewW) / dayW) + 1),
  ];
}

export const daysFrom = (first: number, end: number) =>
  Array.from({ length: Math.max(0, end - first) }, (_, index) => first + index);

/** The axis begins on a Monday. */
export const isWeekend = (position: number) => position % 7 >= 5;

export function axisLabels(
  scale: TimelineScale,
  [first, end]: readonly [number, number],
  scrollLeft: number,
  t: Translator,
): AxisLabels {
  const days = daysFrom(first, end);
  if (scale.dayW >= HOURS_FROM) return hourLabels(scale, days, scrollLeft, t);
  const inWords = showsWeekdays(scale, t) ? t : null;
  return {
    top: days.flatMap((position) => monthLabel(scale, position, position === first, scrollLeft, t)),
    hours: [],
    days: days
      .filter((position) => isNumbered(scale, position))
      .map((position) => dayCell(scale, position, inWords)),
  };
}

/** Those that the view's left edge doesn't cut: the 4 of "24" would be another day. */
export function wholeLabels({ top, hours, days }: AxisLabels, scrollLeft: number): AxisLabels {
  // Places on the axis are rounded, and widths of texts guessed.
  const edge = scrollLeft - 2;
  const isWhole = (middle: number, text: string) => middle - textWidth(text) / 2 >= edge;
  return {
    top: top.filter(({ x }) => x >= edge),
    hours: hours.filter(({ x, text }) => isWhole(x, text)),
    days: days.filter(({ x, width, weekday, number }) =>
      isWhole(x + width / 2, weekday ? `${weekday} ${number}` : `${number}`),
    ),
  };
}

function hourLabels(scale: TimelineScale, days: number[], scrollLeft: number, t: Translator): AxisLabels {
  const { from, X, today, dayW } = scale;
  const step = hourStep(dayW);
  const hours = Array.from({ length: Math.ceil(24 / step) - 1 }, (_, index) => (index + 1) * step);
  const top = days.map((position) => {
    const day = dayAt(from, position);
    const [x, end] = [X(position), X(position + 1)];
    const text = t.date(parseLocal(day), end - x >= 260 ? "EEEE, d MMMM" : "EEE d MMM");
    // It stays in view for as long as its day does.
    const left = Math.max(x, Math.min(scrollLeft, end - textWidth(text) - 16));
    return { id: day, x: left, text, isToday: day === today };
  });
  return {
    top,
    hours: days.flatMap((position) =>
      hours.map((hour) => ({
        id: `${position}-${hour}`,
        x: X(position + hour / 24),
        text: hhmm(hour * 60),
      })),
    ),
    days: [],
  };
}

/** Below this width of a day there may be no room for a month's whole name. */
const MONTHS_FROM = 10;
/** Below this one only Mondays have a number: those of all days would run into each other. */
export const NUMBERS_FROM = 16;
/** From the middle of today's mark to that of the next number beside it. */
const ROOM_OF_TODAY = 20;

/** On the first of a month, and at the left edge unless the next month begins right after it. */
function monthLabel(
  { from, X, dayW }: TimelineScale,
  position: number,
  isFirst: boolean,
  scrollLeft: number,
  t: Translator,
): Label[] {
  const day = dayAt(from, position);
  const date = Number(day.slice(8));
  const isClose = dayW < MONTHS_FROM;
  if (date !== 1 && !(isFirst && date < (isClose ? 22 : 25))) return [];
  const point = parseLocal(day);
  const name = t.date(point, "MMMM");
  const daysLeft = new Date(point.getFullYear(), point.getMonth() + 1, 0).getDate() - date + 1;
  const isTight = isClose && daysLeft * dayW < textWidth(name) + 12;
  return [
    {
      id: day.slice(0, 7),
      x: isFirst ? Math.max(X(position), scrollLeft) : X(position),
      text: isTight ? t.date(point, "MMM") : name,
    },
  ];
}

function isNumbered({ from, dayW, today }: TimelineScale, position: number): boolean {
  if (dayW >= NUMBERS_FROM) return true;
  const day = dayAt(from, position);
  if (day === today) return true;
  // Today's number stands in place of its Monday's, and of the next one's when that begins under it.
  const ahead = dayDiff(today, day);
  return position % 7 === 0 && (ahead < -6 || ahead * dayW >= ROOM_OF_TODAY);
}

/** The widest name of a weekday decides, so that they show or go together. */
const showsWeekdays = ({ from, dayW }: TimelineScale, t: Translator) =>
  dayW >= Math.max(40, textWidth(`${weekdayOf(dayAt(from, 6), t)} 31`));

const weekdayOf = (day: string, t: Translator) => t.date(parseLocal(day), "EEE");

function dayCell({ from, X, today }: TimelineScale, position: number, t: Translator | null) {
  const day = dayAt(from, position);
  const look: DayLook =
    day === today ? "today" : isWeekend(position) ? "weekend" : day < today ? "past" : "later";
  return {
    day,
    x: X(position),
    width: X(position + 1) - X(position),
    number: Number(day.slice(8)),
    weekday: t && weekdayOf(day, t),
    look,
  };
}
