"use client";

import Link from "next/link";
import { type MouseEvent, type ReactNode, useEffect, useEffectEvent, useState } from "react";
import type { ShellData } from "../../server/app/data/shell.ts";
import { fmtShort } from "../../server/domain/date-words.ts";
import { orderByIds } from "../../server/domain/order.ts";
import { nextColor, projectColor } from "../../server/domain/palette.ts";
import type { Area, Project } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction, useOptimisticList } from "./action.ts";
import { AreasMenu, type WorkspaceField } from "./area-menus.tsx";
import { send } from "./events.ts";
import { Icon, ProgressRing } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import type { PopoverAnchor } from "./layers.ts";
import { isWithin, PageLink } from "./page-link.tsx";
import { ProjectsMenu } from "./project-menus.tsx";
import { MoreButton } from "./row-controls.tsx";
import { isPlainClick } from "./sidebar-column.tsx";
import { useSidebarDrag } from "./sidebar-drag.ts";
import {
  dropProjects,
  idsInSight,
  reorderIds,
  type Selection,
  sameOrder,
  selectionAfter,
  type Target,
} from "./sidebar-order.ts";
import { AREA_NAME, NameRow, NewButton, SidebarAreaMark } from "./sidebar-rows.tsx";
import { cx, IconButton } from "./ui.tsx";
import { isRow, type OpenMenu, type Row, RowMenu, useAreaRows } from "./use-area-rows.tsx";

type Props = Pick<ShellData, "areas" | "projects" | "usage"> & {
  /** Of the page that is open. */
  path: string;
  Workspace?: WorkspaceField;
  selection: Selection | null;
  onSelect: (selection: Selection | null) => void;
  /** A menu is open, or a name being written. */
  onBusy: (busy: boolean) => void;
};

type Change<Item> = (list: Item[]) => Item[];
const apply = <Item,>(list: Item[], change: Change<Item>) => change(list);

const renaming =
  <Item extends { id: string }>(id: string, name: string): Change<Item> =>
  (list) =>
    list.map((item) => (item.id === id ? { ...item, name } : item));

const bringIntoSight = (element: HTMLElement | null) => element?.scrollIntoView({ block: "nearest" });

/** The areas with their projects: they are opened, named, selected and put in order here. */
export function SidebarAreas({ usage, path, Workspace, selection, onSelect, onBusy, ...stored }: Props) {
  const t = useTranslation();
  const { run } = useAction();
  const [areas, showAreas] = useOptimisticList(stored.areas, apply<Area>);
  const [projects, showProjects] = useOptimisticList(stored.projects, apply<Project>);
  const rows = useAreaRows();
  const { menu, setMenu, renamed, folded, fold, creating, startArea, startProject, endCreating } = rows;

  /** The area that was made here last. */
  const [added, setAdded] = useState<string>();

  const areaIds = areas.map(({ id }) => id);
  const isSelected = ({ kind, id }: Row) => selection?.kind === kind && selection.ids.includes(id);
  const inSight = (kind: Row["kind"]) => idsInSight(kind, areas, projects, folded);

  const isBusy = (menu ?? renamed ?? creating) !== null;
  useEffect(() => onBusy(isBusy), [isBusy, onBusy]);
  useClearedByPressElsewhere(selection !== null, () => onSelect(null));

  const onRowClick = (row: Row) => (event: MouseEvent) => {
    if (isPlainClick(event)) {
      if (row.kind === "area") send("ombrisk:area-details", row.id);
      return;
    }
    event.preventDefault();
    const all = row.kind === "area" ? areas : projects;
    const current = all.find(({ id }) => isWithin(path, `/${row.kind}/${id}`))?.id;
    onSelect(selectionAfter(selection, row, event.shiftKey, inSight(row.kind), current));
  };

  const openMenu = (row: Row, anchor: PopoverAnchor) => {
    const selected = isSelected(row) && selection!.ids.length > 1 ? selection!.ids : undefined;
    if (!selected) onSelect(null);
    setMenu({ ...row, anchor, selected });
  };
  const closeMenu = () => setMenu(null);

  const reorderAreas = (ids: string[], target: Target) => {
    const order = reorderIds(areaIds, ids, target);
    if (sameOrder(order, areaIds)) return;
    run(() => {
      showAreas((list) => orderByIds(list, order, ids));
      return actions.reorderAreasAction(order, ids);
    });
  };
  const moveArea = (id: string, step: -1 | 1) => {
    const neighbour = areaIds[areaIds.indexOf(id) + step]!;
    reorderAreas([id], { id: neighbour, after: step > 0 });
  };

  const { drag, landing, rowProps, dropProps } = useSidebarDrag({
    withRow: (row) =>
      isSelected(row) ? inSight(row.kind).filter((id) => selection!.ids.includes(id)) : [row.id],
    onStart(row) {
      if (!isSelected(row)) onSelect(null);
      closeMenu();
    },
    onAreas: reorderAreas,
    onProjects(ids, areaId, target) {
      onSelect(null);
      fold(areaId, false);
      const order = dropProjects(projects, ids, areaId, target);
      if (!order) return;
      run(() => {
        const moved = (project: Project) => (ids.includes(project.id) ? { ...project, areaId } : project);
        showProjects((list) => orderByIds(list, order, ids).map(moved));
        return actions.moveProjectsAction(ids, areaId, order);
      });
    },
  });
  const isDragged = ({ kind, id }: Row) => drag?.kind === kind && drag.ids.includes(id);
  const dropLine = (id: string) =>
    landing.target?.id === id && (landing.target.after ? "drop-after" : "drop-before");

  /** What areas and projects have in common: a link that fills the row, and the menu. */
  const linkRow = (row: Row, name: string, parts: RowParts) => {
    const isOpen = isRow(row, menu);
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: its link and its buttons have the keys
      <div
        {...{ [row.kind === "area" ? "data-row" : "data-project"]: row.id }}
        className={cx(
          "side-row",
          isSelected(row) && "chosen",
          isOpen && "open",
          row.kind === "project" && cx(isDragged(row) && "dragged", dropLine(row.id)),
        )}
        onContextMenu={(event) => {
          event.preventDefault();
          openMenu(row, { x: event.clientX, y: event.clientY });
        }}
        {...rowProps(row)}
      >
        {parts.before}
        <Link
          href={`/${row.kind}/${row.id}`}
          prefetch={false}
          draggable={false}
          className="row-link"
          title={parts.title}
          aria-current={parts.isCurrent ? "page" : undefined}
          onClick={onRowClick(row)}
        >
          {parts.mark}
          <span className="min-w-0 flex-1 truncate">{name}</span>
          {parts.fact && <span className="num">{parts.fact}</span>}
        </Link>
        {parts.button}
        <MoreButton
          label={t("{0} options", [name])}
          open={isOpen}
          onOpen={(anchor) => openMenu(row, anchor)}
          onClose={closeMenu}
        />
      </div>
    );
  };

  const projectRow = (project: Project) => {
    const { id, name, targetDate } = project;
    const ring = (
      <ProgressRing size={16} pct={usage.projects.get(id)?.pct ?? 0} color={projectColor(project, areas)} />
    );
    const row: Row = { kind: "project", id };
    if (!isRow(row, renamed)) {
      return linkRow(row, name, {
        mark: ring,
        title: name,
        isCurrent: isWithin(path, `/project/${id}`),
        fact: targetDate && fmtShort(targetDate, t.language),
      });
    }
    return (
      <NameRow
        mark={ring}
        initial={name}
        placeholder={t("Project name")}
        onCancel={() => rows.rename(row)}
        onSave={(name) => rows.rename(row, name, () => showProjects(renaming(id, name)))}
      />
    );
  };

  const areaRow = (area: Area) => {
    const { id, name } = area;
    const row: Row = { kind: "area", id };
    if (isRow(row, renamed)) {
      return (
        <NameRow
          className={AREA_NAME}
          mark={<SidebarAreaMark area={area} />}
          initial={name}
          placeholder={t("Area name")}
          onCancel={() => rows.rename(row)}
          onSave={(name) => rows.rename(row, name, () => showAreas(renaming(id, name)))}
        />
      );
    }
    const isFolded = folded[id] ?? false;
    return linkRow(row, name, {
      before: (
        <IconButton
          className="size-5 text-mut2"
          label={`${isFolded ? t("Expand") : t("Collapse")} ${name}`}
          aria-expanded={!isFolded}
          onClick={() => fold(id, !isFolded)}
        >
          <Icon name={isFolded ? "chevronRight" : "chevronDown"} size={12} strokeWidth={2} />
        </IconButton>
      ),
      mark: <SidebarAreaMark area={area} />,
      title: t("{0} · Drag to reorder area", [name]),
      isCurrent: path === `/area/${id}`,
      button: (
        <IconButton
          className="reveal"
          label={t("New project in {0}", [name])}
          onClick={() => startProject(id)}
        >
          <Icon name="plus" size={14} />
        </IconButton>
      ),
    });
  };

  const newProject = (area: Area) => (
    <NameRow
      mark={<ProgressRing size={16} pct={0} color={area.color} />}
      placeholder={t("Project in {0}", [area.name])}
      onCancel={endCreating}
      onSave={(name, entered) => rows.createProject(name, area.id, entered)}
    />
  );

  const newArea = () => {
    const color = nextColor(areas.map((area) => area.color));
    return (
      <NameRow
        className={AREA_NAME}
        mark={<SidebarAreaMark area={{ id: "", picture: null, icon: null, color }} />}
        placeholder={t("Area name")}
        onCancel={endCreating}
        onSave={(name) => rows.createArea(name, color, setAdded)}
      />
    );
  };

  const projectList = (area: Area) => {
    const { id, name } = area;
    const inside = projects.filter(({ areaId }) => areaId === id);
    const isCreating = creating !== "area" && creating?.areaId === id;
    return (
      <ul>
        <li>
          <PageLink
            path={path}
            href={`/area/${id}/todos`}
            icon="check"
            title={t("Tasks in {0} outside its projects", [name])}
            count={usage.areas.get(id)?.loose}
          >
            {t("To-dos")}
          </PageLink>
        </li>
        {inside.map((project) => (
          <li key={project.id}>{projectRow(project)}</li>
        ))}
        {isCreating && <li>{newProject(area)}</li>}
        {!isCreating && inside.length === 0 && (
          <li>
            <NewButton onClick={() => startProject(id)}>{t("New project")}</NewButton>
          </li>
        )}
      </ul>
    );
  };

  return (
    // Down to the column's foot: who drags an area to the end lets go somewhere below.
    <div className="flex-1" {...dropProps}>
      <div className="side-head">
        <Link href="/projects" prefetch={false} className="row-link" title={t("All areas and projects")}>
          {t("Areas & projects")}
        </Link>
        <IconButton className="reveal" label={t("New area")} onClick={startArea}>
          <Icon name="plus" size={14} />
        </IconButton>
      </div>
      {areas.map((area) => (
        <section
          key={area.id}
          ref={area.id === added ? bringIntoSight : undefined}
          data-area={area.id}
          aria-label={t("{0} projects", [area.name])}
          className={cx(
            "side-area",
            isDragged({ kind: "area", id: area.id }) && "dragged",
            dropLine(area.id),
            landing.areaId === area.id && "drop-into",
          )}
        >
          {areaRow(area)}
          {!folded[area.id] && projectList(area)}
        </section>
      ))}
      {creating === "area" && newArea()}
      {creating !== "area" && areas.length === 0 && (
        <NewButton onClick={startArea}>{t("New area")}</NewButton>
      )}
      {menu?.selected ? (
        <SelectionMenu
          {...{ menu, areas, projects, usage }}
          onClose={closeMenu}
          onDeleted={() => onSelect(null)}
        />
      ) : (
        <RowMenu {...{ rows, areas, projects, usage, Workspace }} onMove={moveArea} />
      )}
    </div>
  );
}

type SelectionMenuProps = Omit<Props, "path" | "Workspace" | "selection" | "onSelect" | "onBusy"> & {
  menu: OpenMenu;
  onClose: () => void;
  onDeleted: () => void;
};

/** The menu for all selected rows together. */
function SelectionMenu({ menu, areas, projects, ...common }: SelectionMenuProps) {
  const { kind, anchor, selected } = menu;
  const chosen = <Item extends Area | Project>(list: Item[]) =>
    list.filter(({ id }) => selected!.includes(id));
  if (kind === "area") return <AreasMenu {...common} anchor={anchor} areas={chosen(areas)} />;
  return <ProjectsMenu {...common} anchor={anchor} projects={chosen(projects)} areas={areas} />;
}

type RowParts = {
  /** Stands before the link. */
  before?: ReactNode;
  mark: ReactNode;
  title: string;
  isCurrent: boolean;
  fact?: string | null;
  button?: ReactNode;
};

/** A press outside the column and its menus. */
function useClearedByPressElsewhere(active: boolean, clear: () => void) {
  const onPress = useEffectEvent(({ target }: Event) => {
    const keeps = "nav.sidebar, [role='menu'], [role='alertdialog']";
    if (!(target instanceof Element && target.closest(keeps))) clear();
  });
  useEffect(() => {
    if (!active) return;
    const hear = (event: Event) => onPress(event);
    window.addEventListener("pointerdown", hear);
    return () => window.removeEventListener("pointerdown", hear);
  }, [active]);
}
