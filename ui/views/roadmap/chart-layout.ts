import { monthStarts } from "../../../server/domain/day-axis.ts";
import type { Placement, Span } from "./placement.ts";

/* The wide chart in pixels: where its bars, their words and the arrows between them stand. */

/** The width of the column with the projects' names. */
export const NAMES_WIDTH = 220;
export const ROW_HEIGHT = 40;
export const HEAD_HEIGHT = 32;

/** Where a day begins. */
export type Scale = (day: number) => number;

export function scaleOf(boxWidth: number, days: number): Scale {
  const dayWidth = Math.max(5, (boxWidth - NAMES_WIDTH) / days);
  return (day) => Math.round(day * dayWidth);
}

/** Where today's label has its middle: whole within the axis. */
export const todayLabelAt = (x: Scale, today: number, days: number) =>
  Math.min(Math.max(x(today), 26), x(days) - 26);

/** The months' labels. What today's would cover moves to its right, or goes. */
export function monthLabels(x: Scale, from: string, days: number, todayAt: number | null) {
  const months = monthStarts(from, days);
  if (months.length === 0 || x(months[0]!) > 90) months.unshift(0);
  return months.flatMap((day) => {
    const left = x(day);
    const isFree = todayAt === null || left + 72 <= todayAt - 30 || left >= todayAt + 30;
    if (isFree) return { day, left };
    return left <= todayAt ? [] : { day, left: todayAt + 30 };
  });
}

export type Bar = { left: number; width: number };

export function barOf({ start, end }: Span, x: Scale, days: number): Bar {
  const left = x(Math.max(start, 0));
  return { left, width: Math.max(8, x(Math.min(end, days)) - left) };
}

/** Where a bar's words stand: in it, right of it, or left of it where the axis ends too soon. */
export function wordsPlace(
  words: string,
  { left, width }: Bar,
  axisWidth: number,
  beside: { target: boolean; arrow: boolean },
) {
  const length = 6.2 * words.length;
  if (width >= length + 16) return { inside: true, style: { left: left + 8 } };
  const right = left + width + (beside.target ? 14 : 8);
  if (right + length <= axisWidth) return { inside: false, style: { left: right } };
  return { inside: false, style: { right: axisWidth - left + (beside.arrow ? 18 : 8) } };
}

/** From each project that another starts after to that one, as paths over the rows. */
export function arrowsBetween(placements: readonly Placement[], x: Scale) {
  const rows = new Map(placements.map(({ project }, row) => [project.id, row]));
  const middle = (row: number) => ROW_HEIGHT * row + ROW_HEIGHT / 2;
  return placements.flatMap(({ project, span, after }, row) => {
    const first = after && placements[rows.get(after.id)!];
    if (!first?.span || !span) return [];
    const start = { x: x(first.span.end) + (after!.targetDate ? 7 : 1), y: middle(rows.get(after!.id)!) };
    return { id: project.id, ...arrow(start, { x: x(span.start), y: middle(row) }) };
  });
}

type Point = { x: number; y: number };

function arrow(from: Point, to: Point) {
  const turn = to.y - Math.sign(to.y - from.y) * 20;
  const way = to.x - from.x >= 18 ? `H${from.x + 11}V${to.y}` : `H${from.x + 7}V${turn}H${to.x - 12}V${to.y}`;
  return {
    line: `M${from.x} ${from.y}${way}H${to.x - 5}`,
    head: `M${to.x - 6} ${to.y - 4}L${to.x + 1} ${to.y}L${to.x - 6} ${to.y + 4}Z`,
  };
}
