import { memo, useState } from "react";
import { fmtDay } from "../../../server/domain/date-words.ts";
import { dateOnly, parseLocal, timeOf } from "../../../server/domain/dates.ts";
import { blockMinutes } from "../../../server/domain/planner.ts";
import type { Task } from "../../../server/domain/types.ts";
import { AgentIcon, Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { cx, Dot } from "../../shell/ui.tsx";
import { useAddOnClick } from "../add-on-day.tsx";
import { pressable } from "../pressable.ts";
import { isOverdue, type Places, taskAgent, taskColor, taskName } from "../task-look.ts";
import type { Dues } from "./blocks.ts";
import { WEEKDAYS } from "./explained.ts";
import type { TakeHold } from "./use-week-drag.ts";

/* What stands above the hours: the days, what is due on them, and what is planned for them without a time. */

const numberOf = (day: string) => Number(day.slice(8));

type DaysProps = { days: readonly string[]; dues: readonly Dues[]; today: string };

/** On a narrow screen: chooses the day that is shown. */
export function DayStrip({
  days,
  dues,
  today,
  focus,
  onFocus,
}: DaysProps & { focus: string; onFocus: (day: string) => void }) {
  const t = useTranslation();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
    <div
      role="group"
      aria-label={t("Day")}
      className="grid flex-none grid-cols-7 gap-1 border-line border-b p-2 md:hidden"
    >
      {days.map((day, index) => {
        const { tasks, late, time } = dues[index]!;
        const label = [
          t.date(parseLocal(day), "EEEE d MMMM"),
          day === today && t("today"),
          tasks.length > 0 && t(day < today ? "{0} missed" : "{0} due", [tasks.length]),
        ];
        return (
          <button
            key={day}
            type="button"
            aria-pressed={day === focus}
            aria-label={label.filter(Boolean).join(", ")}
            onClick={() => onFocus(day)}
            className="grid h-14 content-start justify-items-center rounded-control pt-1 text-caption text-mut aria-pressed:bg-sel aria-pressed:text-fg"
          >
            {t(WEEKDAYS[index]!)}
            <DayNumber day={day} today={today} />
            {tasks.length > 0 && (
              <span className={cx("due gap-0.5 text-tiny", late && "overdue")}>
                <Icon name="flag" size={10} strokeWidth={2} />
                {time ?? tasks.length}
              </span>
            )}
          </button>
        );
      })}
    </div>
  );
}

function DayNumber({ day, today }: { day: string; today: string }) {
  return (
    <b
      className={cx(
        "font-medium",
        day === today
          ? "grid h-5 min-w-5 place-items-center rounded-full bg-accent text-on-accent"
          : day < today
            ? "text-dim"
            : "text-fg2",
      )}
    >
      {numberOf(day)}
    </b>
  );
}

/** On a narrow screen: what is due on the day. */
export function DueList({
  tasks,
  now,
  day,
  selectedId,
  onPress,
}: {
  tasks: readonly Task[];
  now: string;
  day: string;
  selectedId: number | undefined;
  onPress: (task: Task) => void;
}) {
  return (
    <div className="border-line border-b p-2 md:hidden">
      {tasks.map((task) => (
        <button
          key={task.id}
          type="button"
          aria-pressed={task.id === selectedId}
          onClick={() => onPress(task)}
          className={cx(
            "due h-item w-full rounded-control px-2 text-control aria-pressed:bg-sel",
            isOverdue(task.dueDate!, now) ? "overdue" : day === dateOnly(now) && "today",
          )}
        >
          <Icon name="flag" size={12} strokeWidth={2} />
          {timeOf(task.dueDate)}
          <span className="truncate">{taskName(task)}</span>
        </button>
      ))}
    </div>
  );
}

/** The columns of the week: the hours' names, then the days. */
export const COLUMNS =
  "grid grid-cols-[52px_repeat(7,minmax(76px,1fr))] max-md:grid-cols-[52px_minmax(0,1fr)]";

/** Stays at the left edge while the days scroll sideways. */
export const GUTTER = "sticky left-0 z-4 bg-panel";

export const DayHeads = memo(function DayHeads({
  days,
  dues,
  today,
  hovered,
}: DaysProps & { hovered: string | null }) {
  const t = useTranslation();
  const addOnClick = useAddOnClick();
  return (
    <div className={cx(COLUMNS, "border-line border-b max-md:hidden")}>
      <span className={GUTTER} />
      {days.map((day, index) => {
        const { tasks, late, time } = dues[index]!;
        const missed = day < today;
        return (
          <div
            key={day}
            title={t("New task on {0}", [fmtDay(day, t.language)])}
            className={cx(
              "flex h-9 items-center gap-1 overflow-hidden whitespace-nowrap border-line border-l pr-1 pl-2 text-caption",
              missed ? "text-dim" : "text-mut",
              day === hovered ? "bg-hover" : "hover:bg-hover",
            )}
            {...addOnClick(() => ({ plannedDate: day }))}
          >
            {t(WEEKDAYS[index]!)}
            <DayNumber day={day} today={today} />
            {day === hovered ? (
              <Icon name="plus" size={14} className="ml-auto" />
            ) : (
              tasks.length > 0 && (
                <span
                  data-item
                  title={tasks.map(taskName).join("\n")}
                  className={cx("due ml-auto gap-1", late && "overdue")}
                >
                  <Icon name="flag" size={12} strokeWidth={2} />
                  <span className="@max-2xl/view:hidden">
                    {missed ? (
                      <>
                        <span className="@max-[940px]/view:hidden">{t("{0} missed", [tasks.length])}</span>
                        <span className="@min-[940px]/view:hidden">{tasks.length}</span>
                      </>
                    ) : (
                      <>
                        {time && <span className="@max-[880px]/view:hidden">{time}</span>}
                        <span className={cx(time && "@min-[880px]/view:hidden")}>{tasks.length}</span>
                      </>
                    )}
                  </span>
                </span>
              )
            )}
          </div>
        );
      })}
    </div>
  );
});

type AllDayProps = {
  days: readonly string[];
  /** By day. */
  items: readonly (readonly Task[])[];
  /** The only day on a narrow screen. */
  focus: string;
  places: Places;
  selectedId: number | undefined;
  draggedId: number | undefined;
  /** The day that would take the dragged task in. */
  landing: string | null;
  onPress: (task: Task) => void;
  onTakeHold: TakeHold;
  className: string;
};

export const AllDayRow = memo(function AllDayRow({
  days,
  items,
  focus,
  landing,
  className,
  ...shared
}: AllDayProps) {
  const t = useTranslation();
  return (
    <div className={cx(COLUMNS, "min-h-7.5 border-line border-b", className)}>
      <span className={cx(GUTTER, "pt-2 pr-2 text-right text-mut2 text-tiny")}>{t("Day")}</span>
      {days.map((day, index) => (
        <AllDayCell
          key={day}
          day={day}
          tasks={items[index]!}
          className={cx(day === landing && "drop-into", day !== focus && "max-md:hidden")}
          {...shared}
        />
      ))}
    </div>
  );
});

type ItemProps = Omit<AllDayProps, "days" | "items" | "focus" | "landing" | "className">;

/** Four tasks of a day are in sight. The others are drawn once somebody scrolls or tabs to them. */
const DRAWN_AT_FIRST = 8;
const ITEM_HEIGHT = 24;

function AllDayCell({
  day,
  tasks,
  className,
  ...shared
}: ItemProps & { day: string; tasks: readonly Task[]; className: string }) {
  const [isUsed, setIsUsed] = useState(false);
  const left = isUsed ? 0 : Math.max(0, tasks.length - DRAWN_AT_FIRST);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears that one of its tasks has the focus
    <div
      data-drop="allday"
      data-day={day}
      className={cx(
        "grid max-h-24.5 min-w-0 content-start gap-0.5 overflow-y-auto border-line border-l px-0.5 py-0.75 [scrollbar-width:none]",
        className,
      )}
      onScroll={() => setIsUsed(true)}
      // The scrolling that it brings about comes later than a quick second Tab.
      onFocus={() => setIsUsed(true)}
    >
      {tasks.slice(0, tasks.length - left).map((task) => (
        <AllDayItem key={task.id} task={task} {...shared} />
      ))}
      {left > 0 && <div style={{ height: left * ITEM_HEIGHT - 2 }} />}
    </div>
  );
}

function AllDayItem({
  task,
  places,
  selectedId,
  draggedId,
  onPress,
  onTakeHold,
}: ItemProps & { task: Task }) {
  const agent = taskAgent(task);
  return (
    <div
      data-item
      {...pressable(() => onPress(task))}
      title={taskName(task)}
      className={cx(
        "flex h-5.5 min-w-0 cursor-grab items-center gap-1.25 rounded-mark px-1.5 text-code text-fg2",
        agent ? cx("agent-tint", agent) : "bg-hover",
        task.id === selectedId && "outline-2 outline-accent -outline-offset-1",
        task.id === draggedId ? "dragged" : task.status === "done" && "opacity-40 hover:opacity-90",
      )}
      onPointerDown={(press) =>
        onTakeHold(press, { task, mode: "move", length: blockMinutes(task), grab: 10, origin: null })
      }
    >
      {agent ? <AgentIcon agent={agent} size={11} /> : <Dot color={taskColor(task, places)} size={6} />}
      <span className="truncate">
        <span className="text-mut md:@max-2xl/view:hidden">{task.key} </span>
        {task.title}
      </span>
    </div>
  );
}
