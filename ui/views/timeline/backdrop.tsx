import { memo } from "react";
import { DAYS } from "../../../server/domain/day-axis.ts";
import { tint } from "../task-look.ts";
import { daysFrom, isWeekend } from "./axis-labels.ts";
import { barStyle, barTrail, rightOf, spanBox } from "./bars.ts";
import { HOURS_FROM, hourStep, type TimelineScale } from "./scale.ts";
import type { LinkDrag } from "./use-drags.ts";

type BackdropProps = {
  scale: TimelineScale;
  first: number;
  end: number;
};

/** What lies under all rows: weekends and hours. */
export const Backdrop = memo(function Backdrop({ scale, first, end }: BackdropProps) {
  const { X, dayW } = scale;
  const days = daysFrom(first, end);
  const step = hourStep(dayW);
  const hours = dayW < HOURS_FROM ? [] : daysFrom(0, 24 / step).map((index) => index * step);
  return (
    <div className="pointer-events-none absolute inset-0 *:absolute *:inset-y-0">
      {days.filter(isWeekend).map((day) => (
        <span key={day} className="bg-shade" style={{ left: X(day), width: X(day + 1) - X(day) }} />
      ))}
      {days.flatMap((day) =>
        hours.map((hour) => (
          <span
            key={`${day}-${hour}`}
            className={hour === 0 ? "w-px bg-line2" : "w-px bg-line"}
            style={{ left: X(day + hour / 24) }}
          />
        )),
      )}
    </div>
  );
});

/** Over the rows, but under their bars. */
export function NowLine({ scale: { X, nowPos } }: { scale: TimelineScale }) {
  if (nowPos < 0 || nowPos > DAYS) return null;
  return (
    <span
      className="pointer-events-none absolute inset-y-0 z-1 w-px"
      style={{ left: X(nowPos), background: tint("var(--accent)", 70) }}
    />
  );
}

/** At most. */
const PROBLEM_WIDTH = 300;

type PreviewProps = {
  drag: LinkDrag;
  deadlines: boolean;
  scale: TimelineScale;
  /** Where the view ends on the axis. */
  viewEnd: number;
};

/** The line from a bar's end to the pointer, or to the task that it may be dropped on. */
export function LinkPreview({ drag, deadlines, scale, viewEnd }: PreviewProps) {
  const { row, side, target, problem } = drag;
  const way = side === "end" ? 1 : -1;
  const own = spanBox(row.span, scale);
  const { dot } = barStyle(row.task, row.sessions.at(-1), row.color);
  const { after } = barTrail(row.span, own, scale, { deadlines, dot });
  const from = { x: side === "end" ? after + 3 : own.left - 7, y: row.y + 13 };
  let to = { x: drag.x, y: drag.y };
  if (target && !problem) {
    const box = spanBox(target.span, scale);
    to = { x: side === "end" ? box.left - 1 : rightOf(box) + 1, y: target.y + 13 };
  }
  const color = problem ? "var(--ctl)" : tint("var(--accent)", 70);
  return (
    <>
      <svg
        aria-hidden="true"
        className="pointer-events-none absolute top-0 left-0 z-2 size-px overflow-visible fill-none"
      >
        <path
          d={`M${from.x} ${from.y}C${from.x + 36 * way} ${from.y} ${to.x - 36 * way} ${to.y} ${to.x} ${to.y}`}
          stroke={color}
          strokeWidth="1.5"
          strokeDasharray="5 4"
        />
        <circle cx={from.x} cy={from.y} r="4" fill={color} />
      </svg>
      {problem && (
        <div
          className="pointer-events-none absolute z-3 w-max max-w-75 rounded-mark border border-line2 bg-raised px-2 py-1 text-caption text-fg2 shadow-menu"
          style={{
            top: drag.y + 12,
            ...(drag.x + 14 + PROBLEM_WIDTH > viewEnd
              ? { right: scale.gridW - drag.x + 14 }
              : { left: drag.x + 14 }),
          }}
        >
          {problem}
        </div>
      )}
    </>
  );
}
