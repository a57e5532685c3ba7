"use client";

import Link from "next/link";
import { useRouter, useSearchParams } from "next/navigation";
import { type ReactNode, useCallback, useEffect, useMemo, useState } from "react";
import type { RoadmapData } from "../../../server/app/data/roadmap.ts";
import { addDaysStr, parseLocal } from "../../../server/domain/dates.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Project, Task } from "../../../server/domain/types.ts";
import { useNow } from "../../shell/clock.tsx";
import { ViewHeader } from "../../shell/heads.tsx";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { useIsNarrow } from "../../shell/narrow.ts";
import type { Packed } from "../../shell/packed.ts";
import { showAddress } from "../../shell/refresh.ts";
import { Button, Dot, Menu } from "../../shell/ui.tsx";
import { usePacked } from "../../shell/use-packed.ts";
import { useQuickAddProject } from "../../tasks/open.ts";
import { SelectedTask, useSelectedTask } from "../selected-task.tsx";
import type { Places } from "../task-look.ts";
import { AfterTasks } from "./after-tasks.tsx";
import { ProjectChart } from "./chart.tsx";
import { ProjectMark, roadmapOf } from "./parts.tsx";
import { placeProjects } from "./placement.ts";
import { ProjectList } from "./project-list.tsx";
import { SessionSettings } from "./session-settings.tsx";
import { TaskOrder, TaskOrderHere } from "./task-order.tsx";

type RoadmapProps = { data: Packed<RoadmapData>; initialKey: string | null };

/** All projects along three months, and what the selected one is made of. */
export function Roadmap({ data, initialKey }: RoadmapProps) {
  const t = useTranslation();
  const { from, days, stats, selectedId, items, waiting, terminal, ctx } = usePacked(data);
  const { areas, projects } = ctx;
  const now = useNow();
  const project = projects.find(({ id }) => id === selectedId);
  const isNarrow = useIsNarrow();
  useQuickAddProject(selectedId);

  const tasks = useMemo(() => items.map(({ task }) => task), [items]);
  const selection = useSelectedTask(tasks, initialKey);
  const { opened, select, toggle } = selection;
  const open = useCallback(({ key }: Task) => select(key), [select]);
  const linked = useSearchParams().get("p");
  const [shownId, show] = useState(selectedId);
  if (selectedId !== shownId) {
    show(selectedId);
    // What comes up in the place of a deleted project leaves the task alone in which the user may be writing.
    if (!linked || linked === selectedId) select(initialKey);
  }
  useEffect(() => {
    if (linked || !selectedId) return;
    // Without a link the next project would come up as soon as this one's last task is done. A page that has just been
    // loaded goes first: the framework doesn't follow the address yet, and the way back would lead nowhere.
    queueMicrotask(() => showAddress(roadmapOf(selectedId)));
  }, [linked, selectedId]);
  const placements = useMemo(
    () => placeProjects(ctx, stats, { from, days, now }),
    [ctx, stats, from, days, now],
  );

  const axis = { placements, areas, from, days, now };
  const order = { items, selectedId: opened?.task.id };
  const settings = project && (
    <SessionSettings key={project.id} project={project} places={ctx} terminal={terminal} />
  );
  const afterTasks = project && (
    <AfterTasks project={project} projects={projects} stats={stats} isEmpty={items.length === 0} />
  );
  return (
    <div className="flex min-w-0 flex-1 flex-col">
      <div className="@container/view flex-none">
        <ViewHeader
          icon="roadmap"
          title={t("Roadmap")}
          subtitle={<span className="whole max-md:hidden">{rangeOf(from, days, t)}</span>}
        >
          <span className="flex-1" />
          {waiting > 0 && <WaitingLink count={waiting} />}
          {project && <ProjectMenu project={project} places={ctx} />}
        </ViewHeader>
      </div>
      {project ? (
        <>
          {!isNarrow && <ProjectChart {...axis} selectedId={project.id} />}
          {isNarrow !== false && (
            <ProjectList {...axis} selectedId={project.id}>
              <TaskOrderHere {...order} onPress={open} />
              {afterTasks}
              <SettingsHere key={project.id}>{settings}</SettingsHere>
            </ProjectList>
          )}
          <div className="flex min-h-0 flex-1 max-md:contents md:[--spacing-group:44px] md:[--spacing-head:44px]">
            {!isNarrow && (
              <TaskOrder key={project.id} {...order} project={project} reveal={initialKey} onPress={toggle}>
                {afterTasks}
              </TaskOrder>
            )}
            <SelectedTask selection={selection} ctx={ctx} />
            {!opened && !isNarrow && (
              <aside className="panel basis-95 max-md:hidden" aria-label={t("Session settings")}>
                <h2 className="panel-head font-medium text-caption text-fg3">
                  <span className="truncate">{`${t("Sessions")} · ${project.name}`}</span>
                </h2>
                <div className="panel-body">{settings}</div>
              </aside>
            )}
          </div>
        </>
      ) : (
        <div className="empty-list">
          <p>{t("No projects yet")}</p>
          <p className="text-mut2">{t("Projects and their target dates show up here once you add one.")}</p>
        </div>
      )}
    </div>
  );
}

function rangeOf(from: string, days: number, t: Translator): string {
  const last = addDaysStr(from, days - 1);
  const sameYear = from.slice(0, 4) === last.slice(0, 4);
  return t("{0} to {1}", [
    t.date(parseLocal(from), sameYear ? "MMM" : "MMM yyyy"),
    t.date(parseLocal(last), "MMM yyyy"),
  ]);
}

/** On narrow screens the settings unfold under the tasks. */
function SettingsHere({ children }: { children: ReactNode }) {
  const t = useTranslation();
  return (
    <details
      className="group/settings border-line border-t border-b"
      onToggle={({ currentTarget }) => {
        const still = matchMedia("(prefers-reduced-motion: reduce)").matches;
        if (currentTarget.open) {
          currentTarget.scrollIntoView({ behavior: still ? "instant" : "smooth", block: "nearest" });
        }
      }}
    >
      <summary className="flex h-11 items-center gap-2 px-inset text-caption text-fg3 focus-visible:-outline-offset-2">
        <Icon name="chevronRight" size={12} className="group-open/settings:rotate-90" />
        {t("Session settings")}
      </summary>
      <div className="px-inset pb-4">{children}</div>
    </details>
  );
}

function WaitingLink({ count }: { count: number }) {
  const t = useTranslation();
  const words =
    count === 1
      ? t("1 finished session waiting for you")
      : t("{0} finished sessions waiting for you", [count]);
  return (
    <Link
      href="/sessions"
      prefetch={false}
      className="btn ghost min-w-7 shrink-9999"
      aria-label={words}
      title={words}
    >
      <Dot color="var(--accent)" size={6} />
      <span className="truncate max-md:hidden">{words}</span>
      <span className="md:hidden">{count}</span>
    </Link>
  );
}

function ProjectMenu({ project, places: { areas, projects } }: { project: Project; places: Places }) {
  const t = useTranslation();
  const router = useRouter();
  return (
    <Menu
      className="max-md:hidden"
      align="right"
      width={240}
      trigger={
        <Button aria-label={t("Project")} title={project.name} className="max-w-60">
          <ProjectMark project={project} areas={areas} />
          <span className="truncate">{project.name}</span>
          <Icon name="chevronDown" size={12} />
        </Button>
      }
      items={projects.map((shown) => ({
        value: shown.id,
        icon: <ProjectMark project={shown} areas={areas} />,
        label: shown.name,
        hint: areas.find(({ id }) => id === shown.areaId)?.name,
      }))}
      onSelect={(id) => router.push(roadmapOf(id), { scroll: false })}
    />
  );
}
