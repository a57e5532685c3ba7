"use client";

import { useSearchParams } from "next/navigation";
import { type CSSProperties, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { WeekData } from "../../../server/app/data/week.ts";
import { AGENT_LABEL, AGENTS } from "../../../server/domain/agents.ts";
import {
  addDaysStr,
  dateOnly,
  fmtHours,
  hhmm,
  minutesOf,
  parseLocal,
  timeOf,
} from "../../../server/domain/dates.ts";
import type { WeekPlan } from "../../../server/domain/week.ts";
import { useNow } from "../../shell/clock.tsx";
import { ViewHeader } from "../../shell/heads.tsx";
import { useTranslation } from "../../shell/language.tsx";
import type { Packed } from "../../shell/packed.ts";
import { showAddress } from "../../shell/refresh.ts";
import { useSameSpot } from "../../shell/same-spot.ts";
import { cx } from "../../shell/ui.tsx";
import { usePacked } from "../../shell/use-packed.ts";
import { PeriodNav, ViewSwitch } from "../calendar-nav.tsx";
import { SelectedTask, useSelectedTask } from "../selected-task.tsx";
import { useTaskEdits } from "../task-edits.ts";
import { taskName } from "../task-look.ts";
import { allDayTasks, blocksOf, duesOf, sideBySide } from "./blocks.ts";
import { DayColumn } from "./day-column.tsx";
import { AllDayRow, COLUMNS, DayHeads, DayStrip, DueList, GUTTER } from "./days.tsx";
import { HOURS_WIDTH, yOf } from "./placing.ts";
import { SidePanel } from "./side-panel.tsx";
import { tasksToPlace } from "./to-place.ts";
import { useWeekDrag } from "./use-week-drag.ts";

type WeekProps = { data: Packed<WeekData>; initialKey: string | null };

/** One week as hours, with the plan that the planner made around what is fixed. Tasks are placed by hand. */
export function WeekView({ data, initialKey }: WeekProps) {
  const t = useTranslation();
  const week = usePacked(data);
  const { days, events, plan, runs, toPlace, rules, ctx } = week;

  const now = useNow();
  const today = dateOnly(now);
  const linked = useSearchParams().get("w");
  const focus = [linked, today].find((day) => day && days.includes(day)) ?? days[0]!;

  const { tasks, save } = useTaskEdits(week.tasks);
  const selection = useSelectedTask(tasks, initialKey);
  const { opened } = selection;
  // An open task narrows the columns.
  const { press: toggle, onClickCapture } = useSameSpot((task: { key: string }, isDouble) => {
    if (!isDouble) selection.toggle(task);
  });
  const [showsPlan, setShowsPlan] = useState(true);
  const [hovered, setHovered] = useState<string | null>(null);

  const page = useRef<HTMLDivElement>(null);
  const grid = useRef<HTMLDivElement>(null);
  const [scrollers] = useState([page, grid]);
  const heads = useRef<HTMLDivElement>(null);
  const [drag, takeHold] = useWeekDrag({ tasks, save, scrollers, heads });

  const shown = useMemo(() => {
    const planned = (showsPlan && plan?.blocks) || [];
    const content = { events, planned, tasks, runs, places: ctx, now };
    const blocks = days.map((day) => blocksOf(day, content, t));
    const suggested = blocks.flat().filter(({ kind }) => kind === "auto" || kind === "check");
    const inBlocks = new Set(suggested.map(({ task }) => task?.id));
    return {
      columns: blocks.map(sideBySide),
      allDay: days.map((day, index) => allDayTasks(day, tasks, blocks[index]!)),
      dues: days.map((day) => duesOf(day, tasks, now)),
      toPlace: tasksToPlace(toPlace.ids, tasks, days, inBlocks),
    };
  }, [days, events, plan, showsPlan, tasks, runs, toPlace, ctx, now, t]);

  const monday = days[0]!;
  const first = Math.max(0, week.current ? minutesOf(timeOf(now)!) - 120 : minutesOf(rules.workStart) - 30);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another week scrolls
  useLayoutEffect(() => {
    const element = grid.current!;
    const column = element.querySelector<HTMLElement>(`[data-drop="grid"][data-day="${today}"]`);
    element.scrollTo((column?.offsetLeft ?? 0) - HOURS_WIDTH, yOf(first));
  }, [monday]);

  function focusOn(day: string) {
    const address = new URL(location.href);
    address.searchParams.set("w", day);
    showAddress(address);
  }

  const drop = drag?.drop;
  const draggedId = drag?.grip.task.id;
  const hasAllDay = shown.allDay.some((items) => items.length > 0);
  const shared = { selectedId: opened?.task.id, draggedId, onPress: toggle, onTakeHold: takeHold };
  const dueOnFocus = shown.dues[days.indexOf(focus)]!.tasks;
  return (
    <div
      ref={page}
      className="flex min-w-0 flex-1 max-md:flex-col max-md:overflow-y-auto"
      onClickCapture={onClickCapture}
    >
      <section className={cx("view max-md:flex-none", !opened && "md:min-w-84")} aria-label={t("Calendar")}>
        <ViewHeader
          icon="calendar"
          title={t("Calendar")}
          phoneSubtitleOnly
          subtitleRoom="sm:basis-16 sm:@xl/view:basis-42"
          subtitle={
            <>
              <span className="max-sm:hidden @max-xl/view:hidden">{week.subtitle}</span>
              <span className="hidden max-sm:inline @max-xl/view:inline">
                {t.date(parseLocal(focus), "MMM yyyy")}
              </span>
            </>
          }
        >
          <PeriodNav
            unit="week"
            prev={`/calendar/week?w=${addDaysStr(focus, -7)}`}
            next={`/calendar/week?w=${addDaysStr(focus, 7)}`}
            today="/calendar/week"
          />
          <span className="flex-1" />
          <ViewSwitch value="week" {...week.nav} />
        </ViewHeader>
        <div className="view-bar max-md:hidden">
          {/* What has no room in two lines stands in one that isn't seen. */}
          <Legend className="max-h-9 flex-1 flex-wrap overflow-hidden @max-2xl/view:invisible" />
          {plan && <PlannedHours plan={plan} current={week.current} />}
        </div>
        <DayStrip days={days} dues={shown.dues} today={today} focus={focus} onFocus={focusOn} />

        <div
          ref={grid}
          className="scroll relative overflow-x-auto max-md:flex-none max-md:overflow-visible md:[--spacing-group:67px]"
        >
          {/* The view begins there before the page's script has loaded, too. A phone's whole page begins at its top. */}
          <span
            className="absolute size-px [scroll-initial-target:nearest] max-md:hidden"
            style={{ top: `calc(${yOf(first)}px + var(--spacing-group))` }}
          />
          {dueOnFocus.length > 0 && (
            <DueList tasks={dueOnFocus} day={focus} now={now} selectedId={opened?.task.id} onPress={toggle} />
          )}
          <div ref={heads} className="sticky top-0 z-5 min-w-min bg-panel">
            <DayHeads days={days} dues={shown.dues} today={today} hovered={hovered} />
            <AllDayRow
              days={days}
              items={shown.allDay}
              focus={focus}
              places={ctx}
              landing={drop?.on === "allday" ? drop.day : null}
              className={cx(
                !hasAllDay &&
                  // There only for the drag, it would push the hours away from under the pointer.
                  (drag
                    ? "max-md:absolute max-md:inset-x-0 max-md:top-full max-md:bg-panel"
                    : "max-md:hidden"),
              )}
              {...shared}
            />
          </div>
          <div
            className={cx(COLUMNS, "min-w-min")}
            style={
              {
                "--work-start": `${yOf(minutesOf(rules.workStart))}px`,
                "--work-end": `${yOf(minutesOf(rules.workEnd))}px`,
              } as CSSProperties
            }
          >
            <HourNames />
            {days.map((day, index) => (
              <DayColumn
                key={day}
                day={day}
                blocks={shown.columns[index]!}
                now={now}
                works={rules.workDays.includes(index + 1)}
                landing={
                  drag && drop?.on === "grid" && drop.day === day ? { task: drag.grip.task, drop } : null
                }
                onHover={setHovered}
                className={cx(day !== focus && "max-md:hidden")}
                {...shared}
              />
            ))}
          </div>
          <Legend className="flex-wrap border-line border-t p-4 md:hidden" />
        </div>
      </section>
      <SidePanel
        week={week}
        toPlace={shown.toPlace}
        heldBack={toPlace.total - toPlace.ids.length}
        tasks={tasks}
        places={ctx}
        now={now}
        showsPlan={showsPlan}
        onShowPlan={setShowsPlan}
        landing={drop?.on === "list"}
        {...shared}
      />
      <SelectedTask selection={selection} ctx={ctx} />
      {drag && drop?.on !== "grid" && (
        <div
          className="pointer-events-none fixed z-80 max-w-60 truncate rounded-mark border border-line2 bg-raised px-2 py-0.5 text-code text-fg2 shadow-menu"
          style={{ left: drag.x + 12, top: drag.y + 10 }}
        >
          {taskName(drag.grip.task)}
        </div>
      )}
    </div>
  );
}

function HourNames() {
  return (
    <div className={cx(GUTTER, "text-mut2 text-tiny tabular-nums")}>
      {Array.from({ length: 23 }, (_, hour) => hhmm((hour + 1) * 60)).map((name) => (
        <span key={name} className="absolute right-2 leading-3.5" style={{ top: yOf(minutesOf(name)) - 7 }}>
          {name}
        </span>
      ))}
    </div>
  );
}

const SAMPLES = [
  ["Fixed", ""],
  ["Yours", "mine"],
  ["Auto-planned", "suggested"],
  ["Check a finished session", "review"],
  ...AGENTS.map((agent): [string, string] => [AGENT_LABEL[agent], `agent-tint ${agent}`]),
  ["Done", "mine opacity-40"],
] as const;

function Legend({ className }: { className: string }) {
  const t = useTranslation();
  return (
    <div className={cx("flex gap-x-3.5 gap-y-1 text-caption text-mut2", className)}>
      {SAMPLES.map(([name, look]) => (
        <span key={name} className="flex items-center gap-1.5">
          <span className={cx("time-block h-2.5 w-3.5 rounded-[3px]", look)} />
          {t(name)}
        </span>
      ))}
    </div>
  );
}

function PlannedHours({ plan, current }: { plan: WeekPlan; current: boolean }) {
  const t = useTranslation();
  const bold = "font-medium text-fg2";
  return (
    <span className="truncate">
      <b className={bold}>{fmtHours(plan.plannedMinutes, t.language)}</b> {t("h planned of")}{" "}
      <b className={bold}>{fmtHours(plan.capacityMinutes, t.language)}</b>{" "}
      {current ? t("h focus time left") : t("h focus time")}
    </span>
  );
}
