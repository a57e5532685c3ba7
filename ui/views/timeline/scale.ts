import { addDaysStr, dateOnly, dayDiff, parseLocal } from "../../../server/domain/dates.ts";
import { axisStart, DAYS, DAYS_BEFORE, dayPos, ZOOMS, type Zoom } from "../../../server/domain/day-axis.ts";
import type { Translator } from "../../../server/domain/translate.ts";

const WIDEST_DAY = 4800;

/** From here on the axis shows hours. */
export const HOURS_FROM = 160;

export type TimelineScale = {
  from: string;
  /** The width of a day. */
  dayW: number;
  X: (position: number) => number;
  gridW: number;
  now: string;
  nowPos: number;
  today: string;
};

export function scaleOf(from: string, dayW: number, now: string): TimelineScale {
  return {
    from,
    dayW,
    X: (position) => Math.round(position * dayW),
    gridW: Math.round(DAYS * dayW),
    now,
    nowPos: dayPos(from, now),
    today: dateOnly(now),
  };
}

/** In a view of this width. All days together always fill it. */
export function dayWidth(zoom: Zoom, viewW: number): number {
  const wanted = typeof zoom === "number" ? zoom : Math.max(ZOOMS[zoom].minDay, viewW / ZOOMS[zoom].days);
  return Math.min(WIDEST_DAY, Math.max(4, viewW / DAYS, wanted));
}

/** The position at the view's left edge that puts today in its place. */
export function todayPlace({ dayW, nowPos }: TimelineScale, viewW: number): number {
  if (dayW >= HOURS_FROM) return nowPos - viewW / 3 / dayW;
  return dayPlace(Math.floor(nowPos), dayW, viewW);
}

/** The same for another day. */
export const dayPlace = (position: number, dayW: number, viewW: number) =>
  position - Math.min(viewW / 4 / dayW, 1);

/** So many days from either end the next ones are loaded. */
const MARGIN = 14;

export const hasRoomAround = (position: number) => position >= MARGIN && position <= DAYS - MARGIN;

/**
 * The day that the axis has to be laid around when the view begins at `left`, null while it has enough days there.
 * Far out, the view's middle would move the axis by more than it has left over: it moves by whole weeks instead.
 */
export function nextMiddle(from: string, left: number, shown: number): string | null {
  if (left > MARGIN && left + shown < DAYS - MARGIN) return null;
  const middle =
    shown <= 140
      ? Math.floor(left + shown / 2)
      : DAYS_BEFORE + 7 * Math.round((left - (DAYS - shown) / 2) / 7);
  const day = addDaysStr(from, middle);
  return axisStart(day) === from ? null : day;
}

/** So many days from the first, as a date or two. */
export function rangeTitle(first: string, count: number, isNarrow: boolean, t: Translator): string {
  const start = parseLocal(first);
  if (count <= 1) return t.date(start, isNarrow ? "EEE d MMM" : "EEEE, d MMMM yyyy");
  const last = addDaysStr(first, count - 1);
  const isShort = isNarrow || first.slice(0, 4) === last.slice(0, 4);
  return t("{0} to {1}", [
    t.date(start, isShort ? "d MMM" : "d MMM yyyy"),
    t.date(parseLocal(last), isNarrow ? "d MMM" : "d MMM yyyy"),
  ]);
}

/** Every how many hours a line fits. */
export const hourStep = (dayW: number) =>
  [1, 2, 3, 4, 6, 12].find((hours) => (hours * dayW) / 24 >= 44) ?? 24;

/** About how wide a text is. */
export const textWidth = (text: string) => 6 * text.length;

/** A day by its position, and back. */
export const dayAt = (from: string, position: number) => addDaysStr(from, Math.floor(position));

/** A point in time as it lies on some axis: the page may lay another one at any moment. */
export type Moment = { from: string; position: number };

export const positionOn = (from: string, moment: Moment) => moment.position + dayDiff(from, moment.from);

export const daysBetween = (one: Moment, other: Moment) => positionOn(one.from, other) - one.position;
