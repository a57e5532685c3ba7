"use client";

import { useSearchParams } from "next/navigation";
import { type ReactNode, type SetStateAction, useCallback, useMemo, useState } from "react";
import type { TaskContext } from "../../server/app/data/task-context.ts";
import { isOpenTask } from "../../server/domain/counts.ts";
import type { Area, EventOccurrence, Task } from "../../server/domain/types.ts";
import type { AddDefaults } from "../shell/events.ts";
import { GroupHead, ViewHeader } from "../shell/heads.tsx";
import { Icon, type IconName } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { isWriting, useEscape } from "../shell/layers.ts";
import type { Packed } from "../shell/packed.ts";
import { showAddress } from "../shell/refresh.ts";
import { Button, Kbd, Segmented } from "../shell/ui.tsx";
import { usePacked } from "../shell/use-packed.ts";
import { ActivityRow } from "./activity-row.tsx";
import { AreaDetail } from "./area-detail.tsx";
import { useAreaPanel } from "./area-panel.ts";
import { useClosedTasks } from "./closed-tasks.ts";
import { DisplayMenu } from "./display-menu.tsx";
import { useKeptRows } from "./kept-rows.ts";
import { openAdd } from "./open.ts";
import { useOpenTask } from "./open-task.ts";
import { type RowSection, RowSections } from "./row-sections.tsx";
import { TaskDetail } from "./task-detail.tsx";
import { useTaskDisplay } from "./task-display.ts";
import { countOf, shownGroups, type TaskGroup } from "./task-groups.ts";
import { TaskRow } from "./task-row.tsx";

type Filter = "all" | "tasks" | "activities";

export type ListData = {
  groups: TaskGroup[];
  /** A day's activities, which stand above its tasks. */
  schedule?: EventOccurrence[];
  ctx: TaskContext;
};

type TaskListProps = {
  icon: IconName;
  /** Stands in place of the icon. */
  mark?: ReactNode;
  title: string;
  subtitle?: ReactNode;
  data: Packed<ListData>;
  /** What the page groups by, in the display menu. */
  groupedBy?: string;
  /** What an empty list says. */
  empty?: string;
  headerRight?: ReactNode;
  /** What a new task starts with. */
  addDefaults?: AddDefaults;
  /** The address of the closed tasks, for a page that leaves them out when they are many. */
  closedFrom?: string;
  /** The area whose own panel stands beside the list while no task is open. */
  areaDetails?: Area;
};

/** A page of tasks in groups, with the selected one's details beside it. */
export function TaskList({
  icon,
  mark,
  title,
  subtitle,
  data,
  groupedBy,
  empty,
  headerRight,
  addDefaults = {},
  closedFrom,
  areaDetails,
}: TaskListProps) {
  const t = useTranslation();
  const page = usePacked(data);
  const { schedule } = page;
  const display = useTaskDisplay();
  const [filter, setFilter] = useState<Filter>("all");
  const { selectedKey, select, linkedKey } = useSelection();
  // Only at first: a group that folded with its last tick would take it out of reach.
  const [folded, setFolded] = useState(() => [
    ...["done", "canceled"],
    ...page.groups.filter((group) => group.folded).map(({ id }) => id),
  ]);
  const isHeldInSight = page.groups.some(({ id, held }) => held !== undefined && !folded.includes(id));
  const isSelectedHeld =
    selectedKey !== null && !page.groups.some(({ tasks }) => tasks.some(({ key }) => key === selectedKey));
  const [groups, ctx] = useClosedTasks(
    page.groups,
    page.ctx,
    closedFrom,
    isHeldInSight || isSelectedHeld || display.group === "label",
  );

  const tasks = useMemo(
    () => new Map(groups.flatMap((group) => group.tasks).map((task) => [task.key, task])),
    [groups],
  );
  const shown = useKeptRows(useMemo(() => shownGroups(groups, display), [groups, display]));
  const opened = useOpenTask(selectedKey, tasks.get(selectedKey ?? ""));

  const areaPanel = useAreaPanel(areaDetails?.id, opened !== undefined, () => select(null));

  const toggle = useCallback(({ key }: Task) => select((before) => (before === key ? null : key)), [select]);
  useEscape(({ target }) => {
    if (!isWriting(target)) select(null);
  });

  const adding = (group: string, defaults: AddDefaults) => ({
    label: t("Add to {0}", [group]),
    onAdd: () => openAdd(defaults),
  });
  const sections: RowSection[] = [];
  if (schedule?.length && filter !== "tasks") {
    sections.push({
      id: "schedule",
      head: (
        <GroupHead
          title={t("Schedule")}
          count={schedule.length}
          add={adding(t("Schedule"), { mode: "activity" })}
        />
      ),
      count: schedule.length,
      row(index) {
        const activity = schedule[index]!;
        const area = ctx.areas.find(({ id }) => id === activity.areaId);
        return <ActivityRow key={`${activity.eventId} ${activity.start}`} {...{ activity, area }} />;
      },
    });
  }
  for (const { group, rows } of filter === "activities" ? [] : shown) {
    const isFolded = folded.includes(group.id);
    const name = OWN_GROUPS.has(group.id) ? t(group.name) : group.name;
    sections.push({
      id: `tasks ${group.id}`,
      head: (
        <GroupHead
          title={name}
          count={countOf(group)}
          danger={group.tone === "danger"}
          folded={isFolded}
          onFold={() => setFolded(isFolded ? folded.filter((id) => id !== group.id) : [...folded, group.id])}
          add={group.add && adding(name, { ...addDefaults, ...group.add })}
        />
      ),
      count: isFolded ? 0 : rows.length,
      indexOf: (key) => rows.findIndex((task) => task.key === key),
      row(index) {
        const task = rows[index]!;
        return (
          <TaskRow
            key={task.id}
            task={task}
            ctx={ctx}
            selected={task.key === selectedKey}
            onSelect={toggle}
          />
        );
      },
    });
  }

  const count = groups.reduce((sum, group) => sum + countOf(group), 0);
  const open = [...tasks.values()].filter(isOpenTask).length;
  return (
    <>
      <section className="view" aria-label={title}>
        <ViewHeader icon={icon} mark={mark ?? <Icon name={icon} />} title={title} subtitle={subtitle}>
          <span className="flex-1" />
          {headerRight}
          {count > 0 && <DisplayMenu display={display} groupedBy={groupedBy ?? t("Status")} />}
          {areaDetails && (
            <Button
              ref={areaPanel.button}
              variant="ghost"
              aria-label={t("Area details")}
              aria-expanded={areaPanel.isShown}
              onClick={areaPanel.toggle}
            >
              <Icon name="panel" size={14} />
              <span className="wide">{t("Area details")}</span>
            </Button>
          )}
          <Button aria-label={t("New task")} onClick={() => openAdd(addDefaults)}>
            <Icon name="plus" size={14} />
            <span className="wide">{t("New task")}</span>
          </Button>
        </ViewHeader>
        {schedule && (
          <div className="view-bar">
            <Segmented
              value={filter}
              onChange={setFilter}
              options={[
                { value: "all", label: t("All") },
                { value: "tasks", label: t("Tasks") },
                { value: "activities", label: t("Activities") },
              ]}
            />
            <span className="flex-1" />
            <span className="@max-md/view:hidden">{t("{0} open · {1} done", [open, tasks.size - open])}</span>
          </div>
        )}
        <RowSections sections={sections} reveal={linkedKey}>
          {count === 0 && shown.every(({ rows }) => rows.length === 0) && !schedule?.length && (
            <div className="empty-list">
              <p>{empty ?? t("No tasks here yet")}</p>
              <p className="text-mut2">
                {t("Press")}
                <Kbd>C</Kbd>
                {t("anywhere to add a task.")}
              </p>
            </div>
          )}
        </RowSections>
      </section>
      {opened && <TaskDetail key={opened.task.id} {...opened} ctx={ctx} onClose={() => select(null)} />}
      {areaDetails && areaPanel.isShown && (
        <AreaDetail
          area={areaDetails}
          projects={ctx.projects}
          className={areaPanel.className}
          onClose={areaPanel.close}
        />
      )}
    </>
  );
}

type Key = string | null;

/** The key of the task that is open: a link's `task` at first, and whenever a link is followed on the page. */
function useSelection() {
  const linked = useSearchParams().get("task");
  const [followed, setFollowed] = useState(linked);
  const [selected, setSelected] = useState(linked);
  if (linked !== followed) {
    setFollowed(linked);
    if (linked) setSelected(linked);
  }
  const select = useCallback((key: SetStateAction<Key>) => {
    setSelected(key);
    // Otherwise a second click on the same link would lead nowhere.
    if (location.search) showAddress(location.pathname);
  }, []);
  return { selectedKey: selected, select, linkedKey: linked };
}

/** The groups that the planner names. Others carry the user's own words. */
const OWN_GROUPS = new Set([
  ...["backlog", "todo", "progress", "review", "done", "canceled"],
  ...["overdue", "due", "planned", "today", "no-label", "label:", "related"],
]);
