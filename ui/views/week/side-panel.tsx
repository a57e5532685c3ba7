import Link from "next/link";
import { memo, useState } from "react";
import type { WeekData } from "../../../server/app/data/week.ts";
import { fmtDay, fmtShort } from "../../../server/domain/date-words.ts";
import { fmtHours } from "../../../server/domain/dates.ts";
import { blockMinutes } from "../../../server/domain/planner.ts";
import type { Task } from "../../../server/domain/types.ts";
import type { WeekPlan } from "../../../server/domain/week.ts";
import { AgentIcon, Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { useRefresh } from "../../shell/refresh.ts";
import { Button, cx, Dot, Segmented, Switch } from "../../shell/ui.tsx";
import { pressable } from "../pressable.ts";
import { type Places, taskAgent, taskColor, taskName } from "../task-look.ts";
import { areaShares, insightsOf, planSummary, workDaysInWords } from "./explained.ts";
import { hasWords, wordsOf } from "./to-place.ts";
import type { TakeHold } from "./use-week-drag.ts";

type PanelProps = {
  week: Pick<WeekData, "current" | "plan" | "rules">;
  /** In the order in which they are offered. */
  toPlace: readonly Task[];
  /** How many more there are. */
  heldBack: number;
  tasks: readonly Task[];
  places: Places;
  now: string;
  showsPlan: boolean;
  onShowPlan: (shows: boolean) => void;
  selectedId: number | undefined;
  draggedId: number | undefined;
  /** The dragged task would lose its day here. */
  landing: boolean;
  onPress: (task: Task) => void;
  onTakeHold: TakeHold;
};

/** Beside the week: what waits for a day, and what the planner did with it. */
export const SidePanel = memo(function SidePanel(props: PanelProps) {
  const t = useTranslation();
  const [tab, setTab] = useState<"tasks" | "plan">("tasks");
  return (
    <aside
      aria-label={tab === "tasks" ? t("Tasks to place") : t("Auto-plan")}
      className={cx(
        "panel narrow border-line max-md:static max-md:z-auto max-md:flex-none max-md:border-t",
        // The details stand in its place.
        props.selectedId !== undefined && "md:hidden",
      )}
    >
      <header className="panel-head">
        <Segmented
          value={tab}
          options={[
            { value: "tasks", label: t("Tasks") },
            { value: "plan", label: t("Auto-plan") },
          ]}
          onChange={setTab}
        />
      </header>
      {tab === "tasks" ? <TasksToPlace {...props} /> : <PlanExplained {...props} />}
    </aside>
  );
});

function TasksToPlace({ toPlace, heldBack, landing, ...row }: PanelProps) {
  const t = useTranslation();
  const [filter, setFilter] = useState("");
  const words = wordsOf(filter);
  const shown = toPlace.filter((task) => hasWords(task, words));
  return (
    <div data-drop="list" className={cx("panel-body max-md:flex-none", landing && "drop-into")}>
      {/* As high with either text, so that the list doesn't move under the pointer. */}
      <p className="min-h-9 text-caption text-mut leading-4.5">
        {landing
          ? t("Drop it here to take it off its day.")
          : t("Drag a task onto an hour to plan it then, or onto a day's top row to plan only the day.")}
      </p>
      <input
        className="field mt-3"
        value={filter}
        onChange={({ target }) => setFilter(target.value)}
        placeholder={t("Filter tasks")}
        aria-label={t("Filter tasks")}
      />
      <div className="-mx-2 mt-2 grid grid-cols-1 gap-0.5">
        {shown.map((task) => (
          <PlaceRow key={task.id} task={task} {...row} />
        ))}
      </div>
      {shown.length === 0 && (
        <p className="text-caption text-mut">
          {words.length > 0 ? t("No task matches.") : t("Every open task has its day.")}
        </p>
      )}
      {words.length === 0 && heldBack > 0 && (
        <p className="mt-2 text-caption text-mut">
          {heldBack} {t("more, less urgent. Plan these first.")}
        </p>
      )}
    </div>
  );
}

type RowProps = Omit<PanelProps, "toPlace" | "heldBack" | "landing"> & { task: Task };

function PlaceRow({ task, places, selectedId, draggedId, onPress, onTakeHold }: RowProps) {
  const t = useTranslation();
  const agent = taskAgent(task);
  const { plannedDate, plannedTime } = task;
  const length = blockMinutes(task);
  return (
    <div
      {...pressable(() => onPress(task))}
      title={taskName(task)}
      className={cx(
        "flex h-item cursor-grab items-center gap-2 rounded-control px-2 text-control",
        agent ? cx("agent-tint", agent) : "hover:bg-hover",
        task.id === selectedId && "bg-sel text-fg",
        task.id === draggedId && "dragged",
      )}
      onPointerDown={(press) => onTakeHold(press, { task, mode: "move", length, grab: 10, origin: null })}
    >
      {agent ? <AgentIcon agent={agent} /> : <Dot color={taskColor(task, places)} size={7} />}
      <span className="key">{task.key}</span>
      <span className="min-w-0 flex-1 truncate">{task.title}</span>
      {plannedDate && !plannedTime && (
        <span className="due overdue" title={t("Was planned for {0}", [fmtDay(plannedDate, t.language)])}>
          {fmtShort(plannedDate, t.language)}
        </span>
      )}
      <span className="hint">{length < 60 ? `${length}m` : t("{0} h", [fmtHours(length, t.language)])}</span>
    </div>
  );
}

function PlanExplained({ week, places, tasks, now, showsPlan, onShowPlan, onPress }: PanelProps) {
  const t = useTranslation();
  const refresh = useRefresh();
  const { plan, current, rules } = week;
  return (
    <div className="panel-body max-md:flex-none">
      <div className="mb-2 flex items-center gap-2 text-control">
        <span className="flex-1">{t("Show auto-planned blocks")}</span>
        <Switch on={showsPlan} onChange={onShowPlan} label={t("Show auto-planned blocks")} />
      </div>
      <p className="text-caption text-mut leading-4.5">{statusOf()}</p>
      {plan && showsPlan && (
        <ul className="mt-3 grid gap-1.5 text-caption text-fg3 leading-4.5 empty:hidden">
          {insightsOf(plan.blocks, tasks, now, t).map(({ tone, text }) => (
            <li key={text} className="flex gap-2">
              <span className="flex h-4.5 items-center">
                <Dot color={`var(--${tone})`} size={6} />
              </span>
              {text}
            </li>
          ))}
        </ul>
      )}
      {plan && <PlannedHours plan={plan} places={places} current={current} />}
      {plan && plan.unplaced.length > 0 && (
        <section className="card">
          <h3 className="card-head">{t("Didn't fit this week")}</h3>
          {/* A long list doesn't push the rules and the button below it out of reach. */}
          <div className="-mr-2 max-h-80 overflow-y-auto pr-2">
            {plan.unplaced.map(({ taskId, key, title, minutes }) => {
              const task = tasks.find(({ id }) => id === taskId);
              const hasBlocks = plan.blocks.some((block) => block.taskId === taskId);
              const needs = hasBlocks
                ? t("needs {0} h more and there's no free slot left this week.", [
                    fmtHours(minutes, t.language),
                  ])
                : t("needs {0} h and there's no free slot left this week.", [fmtHours(minutes, t.language)]);
              return (
                <button
                  key={taskId}
                  type="button"
                  className="mt-1 block w-full text-caption text-mut leading-4.5 hover:text-fg2"
                  onClick={() => task && onPress(task)}
                >
                  {key} {title} {needs}
                </button>
              );
            })}
          </div>
        </section>
      )}
      <h3 className="section-head">
        {t("Rules")}
        <Link prefetch={false} className="aside link ml-auto" href="/settings/planning">
          {t("Change")}
        </Link>
      </h3>
      <ul className="text-caption text-mut leading-5">
        {[
          t("Focus time {0}, {1} to {2}", [
            workDaysInWords(rules.workDays, t),
            rules.workStart,
            rules.workEnd,
          ]),
          t("Keep {0} to {1} free", [rules.lunchStart, rules.lunchEnd]),
          t("Tasks you put at a time stay there"),
          t("Deadlines first, then priority"),
          t("Finished agent sessions get a check block"),
          t("Tasks for Claude Code and Codex are left to them"),
        ].map((rule) => (
          <li key={rule} className="flex gap-2 before:content-['·']">
            {rule}
          </li>
        ))}
      </ul>
      {plan && (
        <Button className="mt-4 w-full" onClick={refresh}>
          <Icon name="refresh" size={14} />
          {t("Replan the week")}
        </Button>
      )}
    </div>
  );

  function statusOf(): string {
    if (!plan) return t("This week is over, so there is nothing left to plan.");
    if (showsPlan) return planSummary(plan, t);
    return t("Auto-plan is off. Only fixed events, your own blocks and agent sessions are shown.");
  }
}

function PlannedHours({ plan, places, current }: { plan: WeekPlan; places: Places; current: boolean }) {
  const t = useTranslation();
  const { blocks, plannedMinutes, capacityMinutes } = plan;
  const shares = areaShares(blocks, places.areas, t);
  const whole = Math.max(capacityMinutes, plannedMinutes, 1);
  return (
    <>
      <h3 className="section-head">
        {current ? t("Rest of this week") : t("This week")}
        <span className="aside ml-auto">
          {t("{0} of {1} h", [fmtHours(plannedMinutes, t.language), fmtHours(capacityMinutes, t.language)])}
        </span>
      </h3>
      <div className="gauge h-1.5 gap-px rounded-full">
        {shares.map(({ id, color, minutes }) => (
          <span key={id} style={{ background: color, width: `${(100 * minutes) / whole}%` }} />
        ))}
      </div>
      <p className="mt-2 flex flex-wrap gap-x-3 gap-y-0.5 text-caption text-mut empty:hidden">
        {shares.map(({ id, name, color, minutes }) => (
          <span key={id} className="flex items-center gap-1.25">
            <Dot color={color} size={6} />
            {name} {t("{0} h", [fmtHours(minutes, t.language)])}
          </span>
        ))}
      </p>
    </>
  );
}
