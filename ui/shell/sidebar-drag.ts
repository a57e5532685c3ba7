import { type DragEvent, useRef, useState } from "react";
import type { Kind, Target } from "./sidebar-order.ts";
import type { Row } from "./use-area-rows.tsx";

type Drag = { kind: Kind; ids: string[] };

/** Where a drop would land: beside a row, and for projects in an area. */
type Landing = { target: Target | null; areaId: string | null };

type Options = {
  /** What goes along when the row is dragged. */
  withRow: (row: Row) => string[];
  onStart: (row: Row) => void;
  onAreas: (ids: string[], target: Target) => void;
  /** Without a target they land last. */
  onProjects: (ids: string[], areaId: string, target: Target | null) => void;
};

const DATA_TYPE = "application/x-tavrenly-sidebar";
const NOWHERE: Landing = { target: null, areaId: null };

const sameLanding = (one: Landing, other: Landing) =>
  one.areaId === other.areaId &&
  one.target?.id === other.target?.id &&
  one.target?.after === other.target?.after;

/**
 * Where a drag points to. An area's section carries `data-area`, its own row `data-row`, its list is the `ul`, and
 * a project's row in it carries `data-project`.
 */
function landingAt({ kind, ids }: Drag, event: DragEvent, now: Landing): Landing {
  const at = event.target as Element;
  const beside = (element: Element, id: string): Target | null => {
    const { top, height } = element.getBoundingClientRect();
    return ids.includes(id) ? null : { id, after: event.clientY > top + height / 2 };
  };
  const section = at.closest<HTMLElement>("[data-area]");
  // Between the areas the one pointed to last still counts.
  if (!section) return kind === "area" ? now : NOWHERE;
  const areaId = section.dataset.area!;
  if (kind === "area") return { target: beside(at.closest("[data-row]") ?? section, areaId), areaId: null };

  const project = at.closest<HTMLElement>("[data-project]");
  if (project) return { target: beside(project, project.dataset.project!), areaId };
  const isInList = at.closest("ul") !== null;
  return { target: isInList && now.areaId === areaId ? now.target : null, areaId };
}

/** Areas and projects being dragged to another place. */
export function useSidebarDrag({ withRow, onStart, onAreas, onProjects }: Options) {
  const running = useRef<Drag | null>(null);
  const [drag, setDrag] = useState<Drag | null>(null);
  const [landing, setLanding] = useState(NOWHERE);
  const end = () => {
    running.current = null;
    setDrag(null);
    setLanding(NOWHERE);
  };
  return {
    /** What is dragged and where it would land, to be marked. */
    drag,
    landing,

    /** For each row. */
    rowProps: (row: Row) => ({
      draggable: true,
      onDragStart(event: DragEvent) {
        const started: Drag = { kind: row.kind, ids: withRow(row) };
        running.current = started;
        event.dataTransfer.setData(DATA_TYPE, row.kind);
        event.dataTransfer.effectAllowed = "move";
        // The browser takes the row's picture as it looks now.
        setTimeout(() => {
          if (running.current !== started) return;
          onStart(row);
          setDrag(started);
        });
      },
      onDragEnd: end,
    }),

    /** For what holds them all. */
    dropProps: {
      onDragOver(event: DragEvent) {
        if (!running.current) return;
        const next = landingAt(running.current, event, landing);
        if (!sameLanding(next, landing)) setLanding(next);
        if (running.current.kind === "project" && !next.areaId) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = "move";
      },
      onDragLeave(event: DragEvent) {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setLanding(NOWHERE);
      },
      onDrop(event: DragEvent) {
        if (!running.current) return;
        event.preventDefault();
        const { kind, ids } = running.current;
        end();
        if (kind === "project" && landing.areaId) onProjects(ids, landing.areaId, landing.target);
        if (kind === "area" && landing.target) onAreas(ids, landing.target);
      },
    },
  };
}
