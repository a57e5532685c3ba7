import { memo } from "react";
import { fmtDay } from "../../../server/domain/date-words.ts";
import { fmtHours } from "../../../server/domain/dates.ts";
import type { DayLoads } from "../../../server/domain/timeline.ts";
import type { Language } from "../../../server/domain/types.ts";
import { useTranslation } from "../../shell/language.tsx";
import { cx } from "../../shell/ui.tsx";
import { daysFrom } from "./axis-labels.ts";
import { dayAt, type TimelineScale, textWidth } from "./scale.ts";

type LoadProps = {
  loads: DayLoads;
  dayMinutes: number;
  scale: TimelineScale;
  first: number;
  end: number;
  /** The day that the view's edge cuts, and whether enough of it is in sight for words. */
  cutDay: number;
  hasRoom: boolean;
};

/** 45m, 1.5h */
const loadText = (minutes: number, language: Language) =>
  minutes < 60 ? `${Math.round(minutes)}m` : `${fmtHours(minutes, language)}h`;

/** The height of a day that is planned from beginning to end. */
const FULL = 16;

/** How much of each working day is planned, and for days gone by how much was done. */
export const LoadRow = memo(function LoadRow({
  loads,
  dayMinutes,
  scale,
  first,
  end,
  cutDay,
  hasRoom,
}: LoadProps) {
  const t = useTranslation();
  return daysFrom(first, end).map((position) => {
    const day = dayAt(scale.from, position);
    const isPast = day < scale.today;
    const load = loads[day];
    const minutes = (isPast ? load?.done : load?.planned) ?? 0;
    if (minutes === 0) return null;
    const text = loadText(minutes, t.language);
    const left = scale.X(position) + 1;
    const dayWidth = Math.max(2, scale.X(position + 1) - 1 - left);
    const isCut = position === cutDay;
    const title = t(isPast ? "{0}: {1} done" : "{0}: {1} planned", [fmtDay(day, t.language), text]);
    return (
      <span
        key={day}
        className="pointer-events-none absolute inset-y-0 flex"
        style={{ left, width: dayWidth }}
      >
        <span
          title={title}
          className={cx(
            "pointer-events-auto relative text-mut2 text-tiny",
            isCut && "sticky left-[calc(var(--names)+1px)]",
          )}
          style={{ width: Math.min(dayWidth, 28) }}
        >
          {scale.dayW >= textWidth(text) + 2 && (hasRoom || !isCut) && (
            <span className="absolute top-0.5 z-2 bg-panel">{text}</span>
          )}
          <span className="absolute inset-x-0 bottom-1 rounded-[2px] bg-fill" style={{ height: FULL }} />
          <span
            className={cx("absolute inset-x-0 bottom-1 rounded-[2px]", isPast ? "bg-ctl" : "bg-mut2")}
            style={{ height: Math.max(2, FULL * Math.min(1, minutes / dayMinutes)) }}
          />
        </span>
      </span>
    );
  });
});
