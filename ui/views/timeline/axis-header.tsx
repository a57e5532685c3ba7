import { memo } from "react";
import { fmtDay } from "../../../server/domain/date-words.ts";
import { useTranslation } from "../../shell/language.tsx";
import { cx, Dot } from "../../shell/ui.tsx";
import { useAddOnClick } from "../add-on-day.tsx";
import { axisLabels, daysFrom, NUMBERS_FROM, wholeLabels } from "./axis-labels.ts";
import { NamesColumn } from "./names.tsx";
import { dayAt, HOURS_FROM, type TimelineScale } from "./scale.ts";

type AxisProps = { scale: TimelineScale; first: number; end: number; hovered: number | null };

/** The days over the rows. A click adds a task to one, the wheel zooms. */
export function AxisHeader({ scrollLeft, ...axis }: AxisProps & { scrollLeft: number }) {
  const t = useTranslation();
  const { scale, first, end } = axis;
  const { top, hours, days } = wholeLabels(axisLabels(scale, [first, end], scrollLeft, t), scrollLeft);
  return (
    <div className="sticky top-0 z-4 flex h-11 border-line border-b bg-panel text-caption">
      <NamesColumn className="flex items-center pr-3 pl-inset text-mut2">
        <span className="truncate">{t("Areas, projects and tasks")}</span>
      </NamesColumn>
      <div data-zooms title={t("Scroll here to zoom")} className="relative flex-1 overflow-x-clip">
        <DayCells {...axis} />
        <div className="pointer-events-none absolute inset-0 whitespace-nowrap">
          {top.map(({ id, x, text, isToday }) => (
            <span
              key={id}
              className={cx(
                "absolute top-[5px] flex items-center gap-1.5 pl-1.5",
                isToday === false ? "text-mut" : "font-medium text-fg2",
              )}
              style={{ left: x }}
            >
              {isToday && <Dot color="var(--accent)" size={6} />}
              {text}
            </span>
          ))}
          {hours.map(({ id, x, text }) => (
            <span
              key={id}
              className="absolute top-[22px] -translate-x-1/2 text-mut2 text-tiny tabular-nums"
              style={{ left: x }}
            >
              {text}
            </span>
          ))}
          {days.map(({ day, x, width, number, weekday, look }) => (
            <span
              key={day}
              className="absolute top-[22px] flex items-center justify-center gap-1 text-tiny"
              style={{ left: x, width }}
            >
              {weekday && <span className={look === "weekend" ? "text-dim" : "text-mut"}>{weekday}</span>}
              {/* Between other numbers today's mark stays within its day. */}
              <b
                className={cx(
                  "flex justify-center font-normal",
                  scale.dayW >= NUMBERS_FROM && "max-w-full",
                  DAY_LOOKS[look],
                )}
              >
                {number}
              </b>
            </span>
          ))}
        </div>
      </div>
    </div>
  );
}

const DAY_LOOKS = {
  today: "rounded-full bg-accent px-1.25 font-medium text-on-accent",
  weekend: "text-dim",
  past: "text-mut",
  later: "text-fg2",
};

const DayCells = memo(function DayCells({ scale, first, end, hovered }: AxisProps) {
  const t = useTranslation();
  const addOnClick = useAddOnClick();
  return daysFrom(first, end).map((position) => {
    const day = dayAt(scale.from, position);
    const left = scale.X(position);
    return (
      <div
        key={day}
        title={t("New task on {0}", [fmtDay(day, t.language)])}
        className={cx(
          "absolute inset-y-0 hover:bg-hover",
          scale.dayW >= HOURS_FROM && "border-line border-l",
          position === hovered && "bg-hover",
        )}
        style={{ left, width: scale.X(position + 1) - left }}
        {...addOnClick(() => ({ plannedDate: day }))}
      />
    );
  });
});
