import { type KeyboardEvent, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { addDaysStr, dateOnly, firstOfMonth, monthsFrom, parseLocal } from "../../server/domain/dates.ts";
import { useNow } from "../shell/clock.tsx";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { cx, IconButton } from "../shell/ui.tsx";
import { daysAround } from "./date-values.ts";

const WEEKDAYS = /* translated */ ["Mo", "Tu", "We", "Th", "Fr", "Sa", "Su"];

const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 };

/** A month of days to choose from. `chosen` is a day, or empty. */
export function MonthGrid({ chosen, onPick }: { chosen: string; onPick: (day: string) => void }) {
  const t = useTranslation();
  const grid = useRef<HTMLDivElement>(null);
  const today = dateOnly(useNow());
  const [month, setMonth] = useState(firstOfMonth(chosen || today));
  const [focused, setFocused] = useState(chosen || today);
  const days = daysAround(month);

  const [lastChosen, setLastChosen] = useState(chosen);
  if (chosen !== lastChosen) {
    setLastChosen(chosen);
    if (chosen && !days.includes(chosen)) setMonth(firstOfMonth(chosen));
  }

  const isShown = (day: string) => firstOfMonth(day) === month;
  const reachable = isShown(focused) ? focused : month;

  function onKeyDown(event: KeyboardEvent, day: string) {
    const step = STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    const next = addDaysStr(day, step);
    flushSync(() => {
      setFocused(next);
      setMonth(firstOfMonth(next));
    });
    grid.current?.querySelector<HTMLElement>("[tabindex='0']")?.focus();
  }

  return (
    <div>
      <div className="flex items-center pb-1">
        <span className="flex-1 pl-2 font-medium text-control text-fg">
          {t.date(parseLocal(month), "MMMM yyyy")}
        </span>
        <IconButton label={t("Previous month")} onClick={() => setMonth(monthsFrom(month, -1))}>
          <Icon name="chevronLeft" size={14} />
        </IconButton>
        <IconButton label={t("Next month")} onClick={() => setMonth(monthsFrom(month, 1))}>
          <Icon name="chevronRight" size={14} />
        </IconButton>
      </div>
      <div ref={grid} className="grid grid-cols-7 justify-items-center gap-y-0.5 text-control">
        {WEEKDAYS.map((weekday) => (
          <span key={weekday} aria-hidden="true" className="text-mut2 text-tiny">
            {t(weekday)}
          </span>
        ))}
        {days.map((day) => (
          <button
            key={day}
            type="button"
            tabIndex={day === reachable ? 0 : -1}
            aria-label={t.date(parseLocal(day), "EEEE d MMMM yyyy")}
            aria-pressed={day === chosen}
            aria-current={day === today ? "date" : undefined}
            className={cx(
              "grid size-7 place-items-center rounded-control tabular-nums",
              day === chosen ? "bg-accent text-on-accent" : "hover:bg-sel",
              day === today && "font-semibold ring-1 ring-accent ring-inset",
              day !== chosen && (!isShown(day) ? "text-dim" : day < today ? "text-mut" : "text-fg2"),
            )}
            onFocus={() => setFocused(day)}
            onKeyDown={(event) => onKeyDown(event, day)}
            onClick={() => onPick(day)}
          >
            {Number(day.slice(8))}
          </button>
        ))}
      </div>
    </div>
  );
}
