"use client";

import Link from "next/link";
import { useRouter } from "next/navigation";
import {
  type DragEvent,
  Fragment,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from "react";
import type { ShellData } from "../../server/app/data/shell.ts";
import { fmtShort } from "../../server/domain/dates.ts";
import { nextColor, projectColor } from "../../server/domain/palette.ts";
import type { Area, Project } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction, useOptimisticList } from "./action.ts";
import { AreaMenu, AreasMenu, InlineName, MoreButton, ProjectMenu, ProjectsMenu } from "./area-menus.tsx";
import { send } from "./events.ts";
import { AreaIconSvg, AreaPicture, Icon, ProgressRing } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import type { PopoverAnchor } from "./layers.ts";
import {
  dropProjects,
  type Kind,
  reorderIds,
  type Selection,
  sameOrder,
  selectionAfter,
  type Target,
  visibleIds,
} from "./sidebar-order.ts";
import { cx, IconButton } from "./ui.tsx";

type Props = Pick<ShellData, "areas" | "projects" | "usage"> & {
  path: string;
  selection: Selection | null;
  onSelect: (selection: Selection | null) => void;
  onMenu: (open: boolean) => void;
};

type Row = { kind: Kind; id: string };
type Drag = { kind: Kind; ids: string[] };
type OpenMenu = Row & { anchor: PopoverAnchor; selected: string[] | null };

/** A click that opens a page here, and neither selects nor opens a tab. */
export const isPlainClick = (event: MouseEvent) => !(event.ctrlKey || event.metaKey || event.shiftKey);

const DATA_TYPE = "application/x-tavrenly-sidebar";

const arrangeAreas = (areas: Area[], order: string[]) =>
  order.flatMap((id) => areas.find((area) => area.id === id) ?? []);

type Move = { order: string[]; ids: string[]; areaId: string };
const arrangeProjects = (projects: Project[], { order, ids, areaId }: Move) =>
  order
    .flatMap((id) => projects.find((project) => project.id === id) ?? [])
    .map((project) => (ids.includes(project.id) ? { ...project, areaId } : project));

/** Whether the pointer is in the lower half of the element. */
function isBelowMiddle(event: DragEvent): boolean {
  const { top, height } = event.currentTarget.getBoundingClientRect();
  return event.clientY > top + height / 2;
}

const leaves = (event: DragEvent) => !event.currentTarget.contains(event.relatedTarget as Node | null);

/** The areas with their projects: they are opened, named, selected and put in order here. */
export function SidebarAreas({ usage, path, selection, onSelect, onMenu, ...stored }: Props) {
  const t = useTranslation();
  const router = useRouter();
  const { run } = useAction();
  const [areas, showAreas] = useOptimisticList(stored.areas, arrangeAreas);
  const [projects, showProjects] = useOptimisticList(stored.projects, arrangeProjects);
  const [folded, setFolded] = useState<Record<string, boolean>>({});
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  const [renamed, setRenamed] = useState<Row | null>(null);
  /** An area's id for a new project in it, "" for a new area. */
  const [creatingIn, setCreatingIn] = useState<string | null>(null);

  const drag = useRef<Drag | null>(null);
  const [shownDrag, setShownDrag] = useState<Drag | null>(null);
  const [target, setTarget] = useState<Target | null>(null);
  const [landing, setLanding] = useState<string | null>(null);

  const projectsIn = (areaId: string) => projects.filter((project) => project.areaId === areaId);
  const areaIds = areas.map(({ id }) => id);
  const isAt = (href: string) => path === href || path.startsWith(`${href}/`);
  const isSelected = ({ kind, id }: Row) => selection?.kind === kind && selection.ids.includes(id);
  const isRenamed = ({ kind, id }: Row) => renamed?.kind === kind && renamed.id === id;
  const isDragged = ({ kind, id }: Row) => shownDrag?.kind === kind && shownDrag.ids.includes(id);

  const hasSelection = selection !== null;
  useEffect(() => {
    if (!hasSelection) return;
    const onPress = (event: Event) => {
      const { target } = event;
      const keeps = "nav.sidebar, [role='menu'], [role='alertdialog']";
      if (!(target instanceof Element && target.closest(keeps))) onSelect(null);
    };
    window.addEventListener("pointerdown", onPress);
    return () => window.removeEventListener("pointerdown", onPress);
  }, [hasSelection, onSelect]);

  const openMenu = (row: Row, anchor: PopoverAnchor) => {
    const selected = isSelected(row) && selection!.ids.length > 1 ? selection!.ids : null;
    if (!selected) onSelect(null);
    setMenu({ ...row, anchor, selected });
    onMenu(true);
  };
  const closeMenu = () => {
    setMenu(null);
    onMenu(false);
  };

  const onRowClick = (row: Row) => (event: MouseEvent) => {
    if (isPlainClick(event)) {
      if (row.kind === "area") send("ombrisk:area-details", row.id);
      return;
    }
    event.preventDefault();
    const visible = visibleIds(row.kind, areas, projects, folded);
    const current = visible.find((id) => isAt(`/${row.kind}/${id}`));
    onSelect(selectionAfter(selection, row, event.shiftKey, visible, current));
  };

  const startCreating = (areaId: string) => {
    setFolded((all) => ({ ...all, [areaId]: false }));
    setCreatingIn(areaId);
  };

  const reorderAreas = (order: string[]) => {
    if (sameOrder(order, areaIds)) return;
    run(() => {
      showAreas(order);
      return actions.reorderAreasAction(order);
    });
  };
  const moveArea = (id: string, step: -1 | 1) => {
    const neighbour = areaIds[areaIds.indexOf(id) + step]!;
    reorderAreas(reorderIds(areaIds, [id], { id: neighbour, after: step > 0 }));
  };

  /* Dragging */

  const endDrag = () => {
    drag.current = null;
    setShownDrag(null);
    setTarget(null);
    setLanding(null);
  };
  const dragProps = (row: Row) => ({
    draggable: true,
    onDragStart(event: DragEvent) {
      const selected = isSelected(row);
      const visible = visibleIds(row.kind, areas, projects, folded);
      const started: Drag = {
        kind: row.kind,
        ids: selected ? visible.filter((id) => selection!.ids.includes(id)) : [row.id],
      };
      drag.current = started;
      event.dataTransfer.setData(DATA_TYPE, row.kind);
      event.dataTransfer.effectAllowed = "move";
      // The browser takes the row's picture as it looks now.
      setTimeout(() => {
        if (drag.current !== started) return;
        if (!selected) onSelect(null);
        closeMenu();
        setShownDrag(started);
      });
    },
    onDragEnd: endDrag,
  });
  const aim = (event: DragEvent, row: Row) => {
    const over = drag.current!.ids.includes(row.id) ? null : { id: row.id, after: isBelowMiddle(event) };
    setTarget((now) => (now?.id === over?.id && now?.after === over?.after ? now : over));
  };
  const land = (areaId: string) => {
    if (landing !== areaId) setTarget(null);
    setLanding(areaId);
  };
  const accept = (event: DragEvent) => {
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = "move";
  };
  const dropAreas = (event: DragEvent) => {
    if (drag.current?.kind !== "area") return;
    event.preventDefault();
    const order = target && reorderIds(areaIds, drag.current.ids, target);
    endDrag();
    if (order) reorderAreas(order);
  };
  const dropOn = (areaId: string) => (event: DragEvent) => {
    if (drag.current?.kind !== "project") return;
    event.preventDefault();
    const { ids } = drag.current;
    const order = dropProjects(projects, ids, areaId, landing === areaId ? target : null);
    endDrag();
    onSelect(null);
    setFolded((all) => ({ ...all, [areaId]: false }));
    if (!order) return;
    run(() => {
      showProjects({ order, ids, areaId });
      return actions.moveProjectsAction(ids, areaId, order);
    });
  };

  const look = (row: Row) =>
    cx(
      "side-row",
      isSelected(row) && "chosen",
      menu?.kind === row.kind && menu.id === row.id && "bg-hover",
      row.kind === "project" && isDragged(row) && "dragged",
      row.kind === "project" && target?.id === row.id && (target.after ? "drop-after" : "drop-before"),
    );
  const more = (row: Row, name: string) => (
    <MoreButton
      label={t("{0} options", [name])}
      open={menu?.kind === row.kind && menu.id === row.id}
      onOpen={(anchor) => openMenu(row, anchor)}
      onClose={closeMenu}
    />
  );
  const onContextMenu = (row: Row) => (event: MouseEvent) => {
    event.preventDefault();
    openMenu(row, { x: event.clientX, y: event.clientY });
  };

  const projectRow = (project: Project) => {
    const row: Row = { kind: "project", id: project.id };
    const ring = (
      <ProgressRing
        size={16}
        pct={usage.projects.get(project.id)?.pct ?? 0}
        color={projectColor(project, areas)}
      />
    );
    if (isRenamed(row)) {
      const save = (name: string) => {
        setRenamed(null);
        run(() => actions.updateProjectAction(project.id, { name }));
      };
      return (
        <NameRow mark={ring}>
          <InlineName
            initial={project.name}
            placeholder={t("Project name")}
            onSave={save}
            onCancel={() => setRenamed(null)}
          />
        </NameRow>
      );
    }
    const href = `/project/${project.id}`;
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: its link and its button have the keys
      <div
        className={look(row)}
        {...dragProps(row)}
        onContextMenu={onContextMenu(row)}
        onDragOver={(event) => {
          if (drag.current?.kind !== "project") return;
          accept(event);
          setLanding(project.areaId);
          aim(event, row);
        }}
      >
        {ring}
        <Link
          href={href}
          prefetch={false}
          draggable={false}
          className="side-link"
          title={project.name}
          aria-current={isAt(href) ? "page" : undefined}
          onClick={onRowClick(row)}
        >
          {project.name}
        </Link>
        {more(row, project.name)}
        {project.targetDate && <span className="num">{fmtShort(project.targetDate, t.language)}</span>}
      </div>
    );
  };

  const areaRow = (area: Area) => {
    const row: Row = { kind: "area", id: area.id };
    if (isRenamed(row)) {
      const save = (name: string) => {
        setRenamed(null);
        run(() => actions.updateAreaAction(area.id, { name }));
      };
      return (
        <NameRow mark={<SidebarAreaMark area={area} />}>
          <InlineName
            initial={area.name}
            placeholder={t("Area name")}
            onSave={save}
            onCancel={() => setRenamed(null)}
          />
        </NameRow>
      );
    }
    const isFolded = folded[area.id] ?? false;
    const href = `/area/${area.id}`;
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: its link and its buttons have the keys
      <div
        className={look(row)}
        {...dragProps(row)}
        onContextMenu={onContextMenu(row)}
        onDragOver={(event) => {
          if (drag.current?.kind !== "area") return;
          accept(event);
          aim(event, row);
        }}
      >
        <IconButton
          className="size-4 text-mut2"
          label={`${isFolded ? t("Expand") : t("Collapse")} ${area.name}`}
          aria-expanded={!isFolded}
          onClick={() => setFolded({ ...folded, [area.id]: !isFolded })}
        >
          <Icon name={isFolded ? "chevronRight" : "chevronDown"} size={12} />
        </IconButton>
        <SidebarAreaMark area={area} />
        <Link
          href={href}
          prefetch={false}
          draggable={false}
          className="side-link"
          title={t("{0} · Drag to reorder area", [area.name])}
          aria-current={path === href ? "page" : undefined}
          onClick={onRowClick(row)}
        >
          {area.name}
        </Link>
        <IconButton
          className="reveal"
          label={t("New project in {0}", [area.name])}
          onClick={() => startCreating(area.id)}
        >
          <Icon name="plus" size={14} />
        </IconButton>
        {more(row, area.name)}
      </div>
    );
  };

  const newProject = (area: Area) => {
    const create = (name: string) => {
      setCreatingIn(null);
      run(async () => {
        const answer = await actions.createProjectAction({ name, areaId: area.id });
        if (answer.ok && answer.id) router.push(`/project/${answer.id}`);
        return answer;
      });
    };
    return (
      <NameRow mark={<ProgressRing size={16} pct={0} color={area.color} />}>
        <InlineName
          initial=""
          placeholder={t("Project in {0}", [area.name])}
          onSave={create}
          onCancel={() => setCreatingIn(null)}
        />
      </NameRow>
    );
  };

  const newArea = () => {
    const color = nextColor(areas.map((area) => area.color));
    const create = (name: string) => {
      setCreatingIn(null);
      run(() => actions.createAreaAction({ name, color }));
    };
    return (
      <NameRow mark={<SidebarAreaMark area={{ id: "", picture: null, icon: null, color }} />}>
        <InlineName
          initial=""
          placeholder={t("Area name")}
          onSave={create}
          onCancel={() => setCreatingIn(null)}
        />
      </NameRow>
    );
  };

  const renderArea = (area: Area) => {
    const { id } = area;
    const inside = projectsIn(id);
    const loose = usage.areas.get(id)?.loose ?? 0;
    const dropSide =
      shownDrag?.kind === "area" && target?.id === id && (target.after ? "drop-after" : "drop-before");
    return (
      <section
        key={id}
        aria-label={t("{0} projects", [area.name])}
        className={cx(
          "side-area",
          isDragged({ kind: "area", id }) && "dragged",
          dropSide,
          shownDrag?.kind === "project" && landing === id && "drop-into",
        )}
        onDragOver={(event) => {
          if (!drag.current) return;
          accept(event);
          if (drag.current.kind === "area") return aim(event, { kind: "area", id });
          setLanding(id);
          setTarget(null);
        }}
        onDrop={dropOn(id)}
      >
        {areaRow(area)}
        {!folded[id] && (
          <ul
            onDragOver={(event) => {
              if (drag.current?.kind !== "project") return;
              accept(event);
              land(id);
            }}
            onDragLeave={(event) => {
              if (drag.current?.kind !== "project" || !leaves(event)) return;
              setTarget(null);
              setLanding(null);
            }}
          >
            <li>
              <Link
                href={`/area/${id}/todos`}
                prefetch={false}
                className="side-row"
                title={t("Tasks in {0} outside its projects", [area.name])}
                aria-current={isAt(`/area/${id}/todos`) ? "page" : undefined}
              >
                <Icon name="check" />
                <span className="flex-1">{t("To-dos")}</span>
                {loose > 0 && <span className="num">{loose}</span>}
              </Link>
            </li>
            {inside.map((project) => (
              <li key={project.id}>{projectRow(project)}</li>
            ))}
            {creatingIn === id && <li>{newProject(area)}</li>}
            {creatingIn !== id && inside.length === 0 && (
              <li>
                <button type="button" className="side-row w-full" onClick={() => startCreating(id)}>
                  <Icon name="plus" />
                  {t("New project")}
                </button>
              </li>
            )}
          </ul>
        )}
      </section>
    );
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menus move things by keyboard
    <div
      className="flex-none"
      onDragOver={(event) => drag.current?.kind === "area" && accept(event)}
      onDragLeave={(event) => {
        if (!leaves(event)) return;
        setTarget(null);
        setLanding(null);
      }}
      onDrop={dropAreas}
    >
      <div className="side-head">
        <Link href="/projects" prefetch={false} className="flex-1" title={t("All areas and projects")}>
          {t("Areas & projects")}
        </Link>
        <IconButton className="reveal" label={t("New area")} onClick={() => setCreatingIn("")}>
          <Icon name="plus" size={14} />
        </IconButton>
      </div>
      {areas.map(renderArea)}
      {creatingIn === "" && newArea()}
      {creatingIn !== "" && areas.length === 0 && (
        <button type="button" className="side-row w-full" onClick={() => setCreatingIn("")}>
          <Icon name="plus" />
          {t("New area")}
        </button>
      )}
      {menu && <Fragment key={`${menu.kind} ${menu.id}`}>{renderMenu(menu)}</Fragment>}
    </div>
  );

  function renderMenu({ kind, id, anchor, selected }: OpenMenu): ReactNode {
    const common = { anchor, usage, onClose: closeMenu };
    const onDeleted = () => onSelect(null);
    if (selected && kind === "area") {
      return (
        <AreasMenu
          {...common}
          areas={areas.filter((area) => selected.includes(area.id))}
          onDeleted={onDeleted}
        />
      );
    }
    if (selected) {
      const chosen = projects.filter((project) => selected.includes(project.id));
      return <ProjectsMenu {...common} projects={chosen} areas={areas} onDeleted={onDeleted} />;
    }
    const onRename = () => setRenamed({ kind, id });
    if (kind === "area") {
      const at = areaIds.indexOf(id);
      const area = areas[at];
      return (
        area && (
          <AreaMenu
            {...common}
            {...{ area, onRename }}
            onNewProject={() => startCreating(id)}
            onMoveUp={at > 0 ? () => moveArea(id, -1) : undefined}
            onMoveDown={at < areas.length - 1 ? () => moveArea(id, 1) : undefined}
          />
        )
      );
    }
    const project = projects.find((one) => one.id === id);
    return project && <ProjectMenu {...common} {...{ project, projects, areas, onRename }} />;
  }
}

function NameRow({ mark, children }: { mark: ReactNode; children: ReactNode }) {
  return (
    <div className="side-row">
      {mark}
      {children}
    </div>
  );
}

/** An area's picture, its icon, or a dot of its colour. */
function SidebarAreaMark({ area }: { area: Pick<Area, "id" | "picture" | "icon" | "color"> }) {
  if (area.picture) return <AreaPicture area={area} size={16} />;
  if (area.icon) return <AreaIconSvg icon={area.icon} color={area.color} size={16} />;
  return (
    <span className="grid size-4 flex-none place-items-center rounded-mark bg-mark-tint">
      <span className="size-1.5 rounded-full" style={{ background: area.color }} />
    </span>
  );
}
