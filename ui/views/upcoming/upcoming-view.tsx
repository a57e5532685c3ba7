"use client";

import { type ReactNode, useMemo, useState } from "react";
import type { TaskContext } from "../../../server/app/data/task-context.ts";
import { addDaysStr, fmtTime, parseLocal } from "../../../server/domain/dates.ts";
import type { ProjectTarget } from "../../../server/domain/project-targets.ts";
import type { EventOccurrence, Task } from "../../../server/domain/types.ts";
import { DAYS_AHEAD, type DayGroup, dayGroups, type Filter } from "../../../server/domain/upcoming.ts";
import { GroupHead, ViewHeader } from "../../shell/heads.tsx";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import type { Packed } from "../../shell/packed.ts";
import { Dot, Segmented } from "../../shell/ui.tsx";
import { usePacked } from "../../shell/use-packed.ts";
import { useKeptRows } from "../../tasks/kept-rows.ts";
import { openActivity, openAdd } from "../../tasks/open.ts";
import { type RowSection, RowSections } from "../../tasks/row-sections.tsx";
import { TaskRow } from "../../tasks/task-row.tsx";
import { SelectedTask, useSelectedTask } from "../selected-task.tsx";
import { areaColor } from "../task-look.ts";
import { DayTarget, TARGET_HEIGHT, TargetMonths, TargetRow } from "./targets.tsx";

export type UpcomingData = {
  today: string;
  tasks: Task[];
  events: EventOccurrence[];
  targets: ProjectTarget[];
  ctx: TaskContext;
};

/** The next two weeks, day by day, under the projects' targets. */
export function UpcomingView({
  data,
  initialKey,
}: {
  data: Packed<UpcomingData>;
  initialKey: string | null;
}) {
  const t = useTranslation();
  const upcoming = usePacked(data);
  const { today, tasks, targets, ctx } = upcoming;
  const selection = useSelectedTask(tasks, initialKey);
  const [filter, setFilter] = useState<Filter>("all");
  const [folded, setFolded] = useState<Record<string, boolean>>({});

  const section = (
    id: string,
    head: Omit<HeadProps, "folded" | "onFold">,
    rows: Omit<RowSection, "id" | "head">,
  ): RowSection => ({
    ...rows,
    id,
    count: folded[id] ? 0 : rows.count,
    head: (
      <DayHead
        {...head}
        folded={folded[id] ?? false}
        onFold={() => setFolded({ ...folded, [id]: !folded[id] })}
      />
    ),
  });

  const groups = useMemo(
    () => dayGroups(upcoming, filter).map((group) => ({ ...group, id: group.day })),
    [upcoming, filter],
  );
  const days = useKeptRows(groups);
  const sections = days.map(({ group, rows }) => {
    const { day, targets, tasks, events } = group;
    const point = parseLocal(day);
    const title = day === addDaysStr(today, 1) ? t("Tomorrow") : t.date(point, "EEEE");
    const count = targets.length + tasks.length + events.length;
    const head = { title, date: t.date(point, "EEE d MMM"), count, day };
    return section(day, head, {
      count: count - tasks.length + rows.length,
      row: (index) => dayRow({ ...group, tasks: rows }, index),
    });
  });
  if (targets.length > 0) {
    const row = (index: number) => {
      const target = targets[index]!;
      return <TargetRow key={target.id} target={target} areas={ctx.areas} />;
    };
    const head = {
      title: t("Project targets"),
      count: targets.length,
      extra: <TargetMonths today={today} />,
    };
    sections.unshift(section("targets", head, { count: targets.length, rowHeight: TARGET_HEIGHT, row }));
  }

  function dayRow({ targets, tasks, events }: DayGroup, index: number): ReactNode {
    const target = targets[index];
    if (target) return <DayTarget key={target.id} target={target} areas={ctx.areas} />;
    const task = tasks[index - targets.length];
    if (task) {
      const selected = task.id === selection.opened?.task.id;
      return <TaskRow key={task.key} {...{ task, ctx, selected }} onSelect={selection.toggle} />;
    }
    const activity = events[index - targets.length - tasks.length]!;
    return <DayActivity key={`${activity.eventId} ${activity.start}`} activity={activity} ctx={ctx} />;
  }

  const nothing =
    filter === "due" ? t("No deadlines in the next 14 days") : t("Nothing coming up in the next 14 days");
  const onlyTargets =
    filter === "due"
      ? t("No deadlines in the next 14 days.")
      : t("Nothing due, planned or scheduled in the next 14 days.");
  return (
    <>
      <section className="view" aria-label={t("Upcoming")}>
        <ViewHeader
          icon="clock"
          title={t("Upcoming")}
          subtitle={<span className="whole">{t("Next {0} days", [DAYS_AHEAD])}</span>}
        >
          <span className="flex-1" />
          <span className="flex-none @max-xs/view:hidden">
            <Segmented
              value={filter}
              onChange={setFilter}
              options={[
                { value: "all", label: t("Everything") },
                { value: "due", label: t("Deadlines only") },
              ]}
            />
          </span>
        </ViewHeader>
        <RowSections sections={sections}>
          {days.length === 0 && targets.length > 0 && <p className="px-inset py-4 text-mut">{onlyTargets}</p>}
          {sections.length === 0 && (
            <div className="empty-list">
              <p>{nothing}</p>
              <p className="text-mut2">{t("Tasks with a due or planned date show up here.")}</p>
            </div>
          )}
        </RowSections>
      </section>
      <SelectedTask selection={selection} ctx={ctx} />
    </>
  );
}

type HeadProps = {
  title: string;
  date?: string;
  count: number;
  extra?: ReactNode;
  /** The day that its plus button adds to. */
  day?: string;
  folded: boolean;
  onFold: () => void;
};

function DayHead({ title, date, count, extra, day, ...fold }: HeadProps) {
  const t = useTranslation();
  return (
    <GroupHead
      // Polish writes the days of the week small.
      title={title.charAt(0).toUpperCase() + title.slice(1)}
      count={date ? `${date} · ${count}` : count}
      add={
        day
          ? { label: t("Add a task for {0}", [title]), onAdd: () => openAdd({ plannedDate: day }) }
          : undefined
      }
      {...fold}
    >
      {extra}
    </GroupHead>
  );
}

function DayActivity({ activity, ctx }: { activity: EventOccurrence; ctx: TaskContext }) {
  const { title, start, end, areaId } = activity;
  const area = ctx.areas.find(({ id }) => id === areaId);
  return (
    <button type="button" className="task-row w-full" onClick={() => openActivity(activity)}>
      <span className="mark">
        <Icon name="calendar" size={14} />
      </span>
      {/* As wide as a task's key and tick: all titles stand under each other. */}
      <span className="when w-20.5 @max-md/view:w-auto">{`${fmtTime(start)}–${fmtTime(end)}`}</span>
      <span className="title flex items-center @max-md/view:pl-8 max-sm:@max-md/view:pl-10">
        <span className="truncate">{title}</span>
      </span>
      <span className="whole mr-1.75">
        <span className="fact">
          <Dot color={areaColor(ctx.areas, areaId)} size={6} />
          {area && <span className="about truncate">{area.name}</span>}
        </span>
      </span>
    </button>
  );
}
