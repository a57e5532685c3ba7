"use client";

import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { MonthData } from "../../../server/app/data/month.ts";
import { isOpenTask } from "../../../server/domain/counts.ts";
import { fmtDay } from "../../../server/domain/date-words.ts";
import { dateOnly, parseLocal } from "../../../server/domain/dates.ts";
import type { Task } from "../../../server/domain/types.ts";
import { useNow } from "../../shell/clock.tsx";
import { ViewHeader } from "../../shell/heads.tsx";
import { Diamond, Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import type { Packed } from "../../shell/packed.ts";
import { cx, Dot } from "../../shell/ui.tsx";
import { usePacked } from "../../shell/use-packed.ts";
import { PeriodNav, ViewSwitch } from "../calendar-nav.tsx";
import { SelectedTask, useSelectedTask } from "../selected-task.tsx";
import { type TaskEdit, useTaskEdits } from "../task-edits.ts";
import { useWidth } from "../use-width.ts";
import { WEEKDAYS } from "../week/explained.ts";
import type { ChipContext } from "./chip.tsx";
import type { ChipActions } from "./chip-menu.tsx";
import { chipsByDay, type Filter, fittingChips } from "./chips.ts";
import { DayCell } from "./day-cell.tsx";
import { type DateKind, movedTo, withoutDate } from "./moves.ts";
import { NoDateZone, UndatedList } from "./undated-list.tsx";
import { useMonthDrag } from "./use-month-drag.ts";

/** Less than this, and the days would be too narrow beside the tasks without a date. */
const ROOM_FOR_LIST = 720;

type MonthProps = { data: Packed<MonthData>; initialKey: string | null };

/** One month, day by day, with what is due, planned and done. Dates are moved by hand. */
export function MonthView({ data, initialKey }: MonthProps) {
  const t = useTranslation();
  const month = usePacked(data);
  const { days, events, undated, undatedCount, ctx, nav, summary } = month;
  const now = useNow();
  const today = dateOnly(now);
  const weeks = days.length / 7;

  const known = useMemo(() => [...month.tasks, ...month.undated], [month]);
  const { tasks, save, remove } = useTaskEdits(known);
  const selection = useSelectedTask(tasks, initialKey);
  const { opened, select } = selection;
  const selectedId = opened?.task.id;
  const [hidden, setHidden] = useState<readonly Filter[]>([]);
  const [expanded, setExpanded] = useState<string | null>(null);

  const [page, width] = useWidth(1040);
  const grid = useRef<HTMLDivElement>(null);
  const [fitting, setFitting] = useState(4);
  useLayoutEffect(() => {
    const element = grid.current!;
    const measure = () => setFitting(fittingChips(element.clientHeight, weeks));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [weeks]);

  const chips = useMemo(
    () => chipsByDay(tasks, events, ctx.projects, now),
    [tasks, events, ctx.projects, now],
  );
  const listed = tasks.filter((task) => !task.dueDate && !task.plannedDate && isOpenTask(task));

  const movedId = useRef<number | null>(null);
  function change(task: Task, edit: TaskEdit, message: string) {
    movedId.current = task.id;
    save(task, edit, message);
  }

  function move(task: Task, kind: DateKind, day: string, how: { toDue?: boolean; time?: string }) {
    const edit = movedTo(task, kind, day, how);
    const message = edit.dueDate ? "{0} is now due {1}" : "Planned {0} for {1}";
    change(task, edit, t(message, [task.key, fmtDay(day, t.language)]));
  }

  function removeDate(task: Task, kind: "due" | "plan") {
    const edit = withoutDate(task, kind);
    const { dueDate, plannedDate } = { ...task, ...edit };
    const message =
      !dueDate && !plannedDate
        ? "{0} has no date now"
        : kind === "due"
          ? "Removed the due date of {0}"
          : "Removed the planned date of {0}";
    change(task, edit, t(message, [task.key]));
  }

  const drag = useMonthDrag(tasks, {
    onDay: (task, kind, day, toDue) => move(task, kind, day, { toDue }),
    onList: (task, kind) => kind !== "none" && removeDate(task, kind),
  });

  const actions: ChipActions = {
    open: ({ key }) => select(key),
    move: (task, kind, day, time) => move(task, kind as DateKind, day, kind === "due" ? { time } : {}),
    removeDate,
    remove(task) {
      if (task.id === selectedId) select(null);
      remove(task, t("Deleted {0}", [task.key]));
    },
  };
  const chipContext: ChipContext = { places: ctx, today, selectedId, movedId, drag, actions };

  const listIsOpen = !opened && width >= ROOM_FOR_LIST && listed.length + undatedCount > undated.length;
  const removesDate = drag.dragged !== null && drag.dragged.kind !== "none";
  return (
    <div ref={page} className="flex min-w-0 flex-1">
      <section className="view" aria-label={t("Calendar")}>
        <ViewHeader
          icon="calendar"
          title={t("Calendar")}
          phoneSubtitleOnly
          subtitleRoom="sm:basis-16 sm:@min-[528px]/view:basis-27"
          subtitle={
            <>
              <span className="max-sm:hidden @max-[528px]/view:hidden">{month.title}</span>
              <span className="hidden max-sm:inline @max-[528px]/view:inline">
                {t.date(parseLocal(`${month.month}-01`), "MMM yyyy")}
              </span>
            </>
          }
        >
          <PeriodNav unit="month" prev={nav.prev} next={nav.next} today="/calendar" />
          <span className="flex-1" />
          <ViewSwitch value="month" month={nav.month} week={nav.week} />
        </ViewHeader>
        <div className="view-bar gap-1.5 overflow-x-auto [scrollbar-width:none]">
          <Filters hidden={hidden} onChange={setHidden} />
          {removesDate && !listIsOpen ? (
            <span className="sticky right-0 ml-auto flex-none bg-panel" {...drag.list}>
              <NoDateZone over={drag.landing === "list"} className="h-6 px-3" />
            </span>
          ) : (
            <span
              title={summary.text}
              className={cx(
                "min-w-0 flex-1 truncate text-right max-sm:hidden @max-xl/view:hidden",
                summary.danger && "text-danger",
              )}
            >
              {summary.text}
            </span>
          )}
        </div>
        <div className="grid h-8 flex-none grid-cols-7 items-center text-caption text-mut2">
          {WEEKDAYS.map((weekday) => (
            <span key={weekday} className="px-2">
              {t(weekday)}
            </span>
          ))}
        </div>
        <div
          ref={grid}
          className="-ml-px grid min-h-0 flex-1 grid-cols-7"
          style={{ gridTemplateRows: `repeat(${weeks}, minmax(0, 1fr))` }}
        >
          {days.map((day, index) => {
            const week = Math.floor(index / 7);
            const up = week >= weeks / 2;
            return (
              <DayCell
                key={day}
                day={day}
                month={month.month}
                chips={(chips.get(day) ?? []).filter(({ filter }) => !hidden.includes(filter))}
                fitting={fitting}
                expanded={day === expanded}
                onExpand={setExpanded}
                room={{ up, rows: up ? week + 1 : weeks - week, columns: 7 - (index % 7) }}
                ctx={chipContext}
              />
            );
          })}
        </div>
      </section>
      <div className={cx("flex flex-none", opened && "md:min-w-70 md:flex-[0_1_auto]")}>
        <SelectedTask selection={selection} ctx={ctx} />
        {!opened && width >= ROOM_FOR_LIST && (
          <UndatedList
            tasks={listed}
            heldBack={undatedCount - undated.length}
            open={listIsOpen}
            ctx={chipContext}
          />
        )}
      </div>
    </div>
  );
}

const FILTERS: { filter: Filter; label: string; icon: ReactNode }[] = [
  { filter: "due", label: "Deadlines", icon: <Icon name="flag" size={12} /> },
  { filter: "event", label: "Activities", icon: <Dot color="var(--mut)" size={7} /> },
  { filter: "plan", label: "Planned", icon: <Icon name="calendarCheck" size={12} /> },
  { filter: "target", label: "Project targets", icon: <Diamond color="var(--mut)" size={10} /> },
];

type FiltersProps = { hidden: readonly Filter[]; onChange: (hidden: readonly Filter[]) => void };

function Filters({ hidden, onChange }: FiltersProps) {
  const t = useTranslation();
  return FILTERS.map(({ filter, label, icon }) => {
    const off = hidden.includes(filter);
    return (
      <button
        key={filter}
        type="button"
        aria-pressed={!off}
        className={cx("btn small", off && "border-dashed text-dim *:opacity-40")}
        onClick={() => onChange(off ? hidden.filter((other) => other !== filter) : [...hidden, filter])}
      >
        {icon}
        {t(label)}
      </button>
    );
  });
}
