"use client";

import { type ReactNode, useCallback, useState } from "react";
import type { UsageCounts } from "../../../server/domain/counts.ts";
import { nextColor, projectColor } from "../../../server/domain/palette.ts";
import type { Area, Project } from "../../../server/domain/types.ts";
import { actions } from "../../actions.ts";
import { useAction } from "../../shell/action.ts";
import { AreaMenu } from "../../shell/area-menus.tsx";
import { AreaMark, Icon, ProgressRing } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { useNewProject } from "../../shell/new-project.ts";
import { ProjectMenu } from "../../shell/project-menus.tsx";
import { InlineName } from "../../shell/row-controls.tsx";
import { Button, cx, Dot, Menu } from "../../shell/ui.tsx";
import { ViewHeader } from "../view-helpers.tsx";
import {
  AreaRow,
  COLUMNS,
  GOES_FIRST,
  GOES_LAST,
  GOES_NEXT,
  type OpenMenu,
  ProjectRow,
  type Subject,
  TABLE,
} from "./rows.tsx";

type ProjectsProps = {
  areas: Area[];
  projects: Project[];
  usage: UsageCounts;
  today: string;
};

/** All areas and their projects in one table, to name them, give them a target date and see how they stand. */
export function ProjectsView({ areas, projects, usage, today }: ProjectsProps) {
  const t = useTranslation();
  const { run } = useAction();
  const createProject = useNewProject();
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  const [renamed, setRenamed] = useState<Subject | null>(null);
  /** What is being made: an area, or a project in the area with this id. */
  const [adding, setAdding] = useState<"area" | { areaId: string } | null>(null);
  const [folded, setFolded] = useState<Record<string, boolean>>({});

  const addArea = () => setAdding("area");
  function addProject(areaId: string) {
    setFolded({ ...folded, [areaId]: false });
    setAdding({ areaId });
  }

  const onRenamed = useCallback(
    ({ kind, id }: Subject, name?: string) => {
      setRenamed(null);
      if (!name) return;
      run(() =>
        kind === "area" ? actions.updateAreaAction(id, { name }) : actions.updateProjectAction(id, { name }),
      );
    },
    [run],
  );
  const rowOf = (kind: Subject["kind"], id: string) => {
    const is = (other: Subject | null) => other?.kind === kind && other.id === id;
    return { isOpen: is(menu), isRenamed: is(renamed), onMenu: setMenu, onRenamed };
  };

  const newName = (placeholder: string, mark: ReactNode, onSave: (name: string) => void) => (
    <tr className="flex h-row items-center gap-2 border-line border-b pr-inset pl-9">
      <td className="contents">
        {mark}
        <InlineName
          initial=""
          placeholder={placeholder}
          onCancel={() => setAdding(null)}
          onSave={(name) => {
            setAdding(null);
            onSave(name);
          }}
        />
      </td>
    </tr>
  );

  const color = nextColor(areas.map((area) => area.color));
  const isEmpty = areas.length === 0 && adding !== "area";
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
        <Button onClick={addArea}>
          <Icon name="plus" size={14} />
          {t("New area")}
        </Button>
        {areas.length > 0 && (
          <Menu
            align="right"
            width={200}
            trigger={
              <Button>
                <Icon name="plus" size={14} />
                {t("New project")}
              </Button>
            }
            items={areas.map((area) => ({
              value: area.id,
              icon: <AreaMark area={area} />,
              label: area.name,
            }))}
            onSelect={addProject}
          />
        )}
      </ViewHeader>
      {isEmpty ? (
        <div className="empty-list px-inset text-center">
          <p>{t("No areas yet")}</p>
          <p className="max-w-90 text-mut2">
            {t(
              "Areas group your projects and tasks, like Work, Personal or Health. Each one gets a key for its task numbers.",
            )}
          </p>
          <Button variant="primary" onClick={addArea}>
            {t("New area")}
          </Button>
        </div>
      ) : (
        <div className="scroll">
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
              const isAdding = adding !== "area" && adding?.areaId === id;
              const isFolded = folded[id] ?? false;
              return (
                <tbody key={id} className="block">
                  <AreaRow
                    area={area}
                    counts={usage.areas.get(id)}
                    folded={isFolded}
                    onFold={() => setFolded({ ...folded, [id]: !isFolded })}
                    onAdd={() => addProject(id)}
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
                      (name) => createProject(name, id),
                    )}
                  {!isFolded && !isAdding && inside.length === 0 && (
                    <tr className="block border-line border-b">
                      <td className="block">
                        <button
                          type="button"
                          className="flex h-row w-full items-center gap-2 pr-inset pl-9 text-mut hover:bg-hover hover:text-fg2 focus-visible:-outline-offset-2"
                          onClick={() => addProject(id)}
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
            {adding === "area" && (
              <tbody className="block">
                {newName(t("Area name, like Work or Health"), <Dot color={color} />, (name) =>
                  run(() => actions.createAreaAction({ name, color })),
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
      {menu && renderMenu(menu)}
    </section>
  );

  function renderMenu({ kind, id, anchor }: NonNullable<typeof menu>) {
    const common = { anchor, usage, onClose: () => setMenu(null), onRename: () => setRenamed({ kind, id }) };
    if (kind === "area") {
      const area = areas.find((one) => one.id === id);
      return area && <AreaMenu key={id} {...common} area={area} onNewProject={() => addProject(id)} />;
    }
    const project = projects.find((one) => one.id === id);
    return project && <ProjectMenu key={id} {...common} {...{ project, projects, areas }} />;
  }
}
