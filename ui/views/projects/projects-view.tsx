"use client";

import { type ReactNode, useRef } from "react";
import type { UsageCounts } from "../../../server/domain/counts.ts";
import { nextColor, projectColor } from "../../../server/domain/palette.ts";
import type { Area, Project } from "../../../server/domain/types.ts";
import { AreaWorkspace } from "../../sessions/area-workspace.tsx";
import { useExecution } from "../../sessions/execution.tsx";
import { ViewHeader } from "../../shell/heads.tsx";
import { useScrollPlace } from "../../shell/history.ts";
import { AreaMark, Icon, ProgressRing } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { InlineName, type InlineNameProps } from "../../shell/row-controls.tsx";
import { Button, cx, Dot, Menu } from "../../shell/ui.tsx";
import { isRow, type Row, RowMenu, useAreaRows } from "../../shell/use-area-rows.tsx";
import { AreaRow, COLUMNS, GOES_FIRST, GOES_LAST, GOES_NEXT, ProjectRow, TABLE } from "./rows.tsx";

type ProjectsProps = {
  areas: Area[];
  projects: Project[];
  usage: UsageCounts;
  today: string;
};

/** All areas and their projects in one table, to name them, give them a target date and see how they stand. */
export function ProjectsView({ areas, projects, usage, today }: ProjectsProps) {
  const t = useTranslation();
  const list = useRef<HTMLDivElement>(null);
  useScrollPlace(list);
  const rows = useAreaRows();
  const { desktop } = useExecution();
  const { menu, renamed, folded, fold, creating, startArea, startProject, endCreating } = rows;
  const rowOf = (kind: Row["kind"], id: string) => ({
    isOpen: isRow({ kind, id }, menu),
    isRenamed: isRow({ kind, id }, renamed),
    onMenu: rows.setMenu,
    onRenamed: rows.rename,
  });

  const newName = (placeholder: string, mark: ReactNode, onSave: InlineNameProps["onSave"]) => (
    <tr className="flex h-row items-center gap-2 border-line border-b pr-inset pl-9">
      <td className="contents">
        {mark}
        <InlineName placeholder={placeholder} onCancel={endCreating} onSave={onSave} />
      </td>
    </tr>
  );

  const color = nextColor(areas.map((area) => area.color));
  const isEmpty = areas.length === 0 && creating !== "area";
  return (
    <section className="view" aria-label={t("Projects")}>
      <ViewHeader
        icon="box"
        title={t("Projects")}
        subtitle={
          <span className="@max-md/view:hidden">
            {t.count(areas.length, "area")} · {t.count(projects.length, "project")}
          </span>
        }
      >
        <span className="flex-1" />
        <Button onClick={startArea}>
          <Icon name="plus" size={14} className="@max-[360px]/view:hidden" />
          {t("New area")}
        </Button>
        {areas.length > 0 && (
          <Menu
            align="right"
            width={200}
            trigger={
              <Button>
                <Icon name="plus" size={14} className="@max-[360px]/view:hidden" />
                {t("New project")}
              </Button>
            }
            items={areas.map((area) => ({
              value: area.id,
              icon: <AreaMark area={area} />,
              label: area.name,
            }))}
            onSelect={startProject}
          />
        )}
      </ViewHeader>
      {isEmpty ? (
        <div className="empty-list">
          <p>{t("No areas yet")}</p>
          <p className="max-w-90 text-mut2">
            {t(
              "Areas group your projects and tasks, like Work, Personal or Health. Each one gets a key for its task numbers.",
            )}
          </p>
          <Button variant="primary" onClick={startArea}>
            {t("New area")}
          </Button>
        </div>
      ) : (
        <div ref={list} className="scroll rows">
          <table className={TABLE}>
            <thead className="sticky top-0 z-2 block bg-panel text-caption text-mut2">
              <tr className={cx(COLUMNS, "h-group")}>
                <th>{t("Name")}</th>
                <th className={GOES_LAST}>{t("Progress")}</th>
                <th className={GOES_LAST}>{t("Open")}</th>
                <th>{t("Target")}</th>
                <th className={GOES_NEXT}>{t("Agent")}</th>
                <th className={GOES_FIRST}>{t("Folder")}</th>
                <td />
              </tr>
            </thead>
            {areas.map((area) => {
              const { id, name } = area;
              const inside = projects.filter(({ areaId }) => areaId === id);
              const isAdding = creating !== "area" && creating?.areaId === id;
              const isFolded = folded[id] ?? false;
              return (
                <tbody key={id} className="block">
                  <AreaRow
                    area={area}
                    counts={usage.areas.get(id)}
                    folded={isFolded}
                    onFold={() => fold(id, !isFolded)}
                    onAdd={() => startProject(id)}
                    {...rowOf("area", id)}
                  />
                  {!isFolded &&
                    inside.map((project) => (
                      <ProjectRow
                        key={project.id}
                        project={project}
                        color={projectColor(project, areas)}
                        counts={usage.projects.get(project.id)}
                        today={today}
                        {...rowOf("project", project.id)}
                      />
                    ))}
                  {isAdding &&
                    newName(
                      t("Project in {0}", [name]),
                      <ProgressRing size={16} pct={0} color={area.color} />,
                      (name, entered) => rows.createProject(name, id, entered),
                    )}
                  {!isFolded && !isAdding && inside.length === 0 && (
                    <tr className="block border-line border-b">
                      <td className="block">
                        <button
                          type="button"
                          className="flex h-row w-full items-center gap-2 pr-inset pl-9 text-mut hover:bg-hover hover:text-fg2 focus-visible:-outline-offset-2"
                          onClick={() => startProject(id)}
                        >
                          <Icon name="plus" size={14} />
                          <span className="truncate">{t("New project in {0}", [name])}</span>
                        </button>
                      </td>
                    </tr>
                  )}
                </tbody>
              );
            })}
            {creating === "area" && (
              <tbody className="block">
                {newName(t("Area name, like Work or Health"), <Dot color={color} />, (name) =>
                  rows.createArea(name, color),
                )}
              </tbody>
            )}
          </table>
          <p className="px-inset py-4 text-caption text-mut2">
            {t("Right-click an area or project, or use its")}{" "}
            <Icon name="more" size={14} className="inline align-[-3px]" />{" "}
            {t(
              "menu, to rename it, change its color or delete it. Deleting keeps the tasks: a project's tasks stay in its area, an area's tasks move to the Inbox.",
            )}
          </p>
        </div>
      )}
      <RowMenu {...{ rows, areas, projects, usage }} Workspace={desktop ? AreaWorkspace : undefined} />
    </section>
  );
}
