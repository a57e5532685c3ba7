import { useRouter } from "next/navigation";
import { type ReactNode, useCallback, useState } from "react";
import type { Area, Project } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "./action.ts";
import { AreaMenu, type MenuProps, type WorkspaceField } from "./area-menus.tsx";
import type { PopoverAnchor } from "./layers.ts";
import { ProjectMenu } from "./project-menus.tsx";
import type { Kind } from "./sidebar-order.ts";

export type Row = { kind: Kind; id: string };

/** `selected` has the ids of all rows that the menu is for, when there are several. */
export type OpenMenu = Row & { anchor: PopoverAnchor; selected?: string[] };

export const isRow = (row: Row, other: Row | null) => row.kind === other?.kind && row.id === other.id;

/**
 * What the rows of areas and projects do wherever they are listed: one has its menu open, one is being named or
 * made, and areas fold.
 */
export function useAreaRows() {
  const router = useRouter();
  const { run } = useAction();
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  const [renamed, setRenamed] = useState<Row | null>(null);
  /** What is being made: a project in the area with this id, or an area. */
  const [creating, setCreating] = useState<{ areaId: string } | "area" | null>(null);
  const [folded, setFolded] = useState<Record<string, boolean>>({});

  const fold = useCallback(
    (areaId: string, isFolded: boolean) => setFolded((all) => ({ ...all, [areaId]: isFolded })),
    [],
  );
  const startProject = useCallback(
    (areaId: string) => {
      fold(areaId, false);
      setCreating({ areaId });
    },
    [fold],
  );
  /** Ends the naming: with a new name, or without one when the row keeps the old. */
  const rename = useCallback(
    ({ kind, id }: Row, name?: string, showAhead?: () => void) => {
      setRenamed(null);
      if (!name) return;
      run(() => {
        showAhead?.();
        return kind === "area"
          ? actions.updateAreaAction(id, { name })
          : actions.updateProjectAction(id, { name });
      });
    },
    [run],
  );

  return {
    menu,
    setMenu,
    renamed,
    setRenamed,
    rename,
    folded,
    fold,
    creating,
    startArea: () => setCreating("area"),
    startProject,
    endCreating: () => setCreating(null),
    /** Opens its page, unless the user has gone on elsewhere. */
    createProject(name: string, areaId: string, opens: boolean) {
      setCreating(null);
      run(async () => {
        const answer = await actions.createProjectAction({ name, areaId });
        if (opens && answer.ok && answer.id) router.push(`/project/${answer.id}`);
        return answer;
      });
    },
    createArea(name: string, color: string, onCreated?: (id: string | undefined) => void) {
      setCreating(null);
      run(async () => {
        const answer = await actions.createAreaAction({ name, color });
        onCreated?.(answer.id);
        return answer;
      });
    },
  };
}

type RowMenuProps = Pick<MenuProps, "usage"> & {
  rows: ReturnType<typeof useAreaRows>;
  areas: Area[];
  projects: Project[];
  Workspace?: WorkspaceField;
  /** Moves an area up or down, where the list has an order of its own to change. */
  onMove?: (areaId: string, step: -1 | 1) => void;
};

/** The menu that is open for a single row. */
export function RowMenu({ rows, areas, projects, usage, Workspace, onMove }: RowMenuProps): ReactNode {
  const { menu, setMenu, setRenamed, startProject } = rows;
  if (!menu) return null;
  const { kind, id, anchor } = menu;
  const common = {
    anchor,
    usage,
    onClose: () => setMenu(null),
    onRename: () => setRenamed({ kind, id }),
  };
  if (kind === "project") {
    const project = projects.find((one) => one.id === id);
    return project && <ProjectMenu key={id} {...common} {...{ project, projects, areas }} />;
  }
  const at = areas.findIndex((one) => one.id === id);
  const area = areas[at];
  if (!area) return null;
  const move = (step: -1 | 1) => (onMove && areas[at + step] ? () => onMove(id, step) : undefined);
  return (
    <AreaMenu
      key={id}
      {...common}
      {...{ area, Workspace }}
      onNewProject={() => startProject(id)}
      onMoveUp={move(-1)}
      onMoveDown={move(1)}
    />
  );
}
