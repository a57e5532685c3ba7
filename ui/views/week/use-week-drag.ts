import { type PointerEvent as Press, type RefObject, useCallback, useState } from "react";
import type { Task } from "../../../server/domain/types.ts";
import { useTranslation } from "../../shell/language.tsx";
import { startDrag } from "../../shell/pointer-drag.ts";
import { useLatest } from "../../shell/use-latest.ts";
import type { useTaskEdits } from "../task-edits.ts";
import {
  type Drop,
  dropEdge,
  dropOnDay,
  type Grip,
  gripOn,
  HOURS_WIDTH,
  minuteAt,
  outcomeOf,
} from "./placing.ts";

/** A drag under way: what is dragged, where the pointer is, and where the task would land. */
export type WeekDrag = { grip: Grip; drop: Drop | null; x: number; y: number };

export type TakeHold = (press: Press, grip: Grip) => void;

type DragOptions = {
  tasks: readonly Task[];
  save: ReturnType<typeof useTaskEdits>["save"];
  /** They scroll when the pointer comes near their edges. */
  scrollers: readonly RefObject<HTMLElement | null>[];
  /** What sticks above the hours. */
  heads: RefObject<HTMLElement | null>;
};

/** Lets the user drag tasks over the week. */
export function useWeekDrag({ tasks, save, scrollers, heads }: DragOptions): [WeekDrag | null, TakeHold] {
  const t = useTranslation();
  const [drag, setDrag] = useState<WeekDrag | null>(null);
  const latest = useLatest(tasks);
  const takeHold = useCallback<TakeHold>(
    (press, held) => {
      // An agent may change the task meanwhile.
      const gripNow = () => gripOn(latest.current.find(({ id }) => id === held.task.id) ?? held.task, held);
      let drop: Drop | null = null;
      const scrollOn = scrollers.map(({ current }) => edgeScroller(current!, heads.current!, held));
      startDrag(press, {
        cursor: held.mode === "move" ? "grabbing" : "ns-resize",
        onMove({ clientX: x, clientY: y }) {
          for (const scroll of scrollOn) scroll(x, y);
          const grip = gripNow();
          drop = dropAt(grip, x, y);
          setDrag({ grip, drop, x, y });
        },
        onEnd(release) {
          setDrag(null);
          if (!release) return;
          const grip = gripNow();
          if (held.mode !== "move") drop = dropAt(grip, release.clientX, release.clientY);
          if (!drop) return;
          const { edit, message } = outcomeOf(grip, drop, t);
          save(grip.task, edit, message);
        },
      });
    },
    [latest, save, scrollers, heads, t],
  );
  return [drag, takeHold];
}

const STEP = 14;
/** Below the hours and right of them lies nothing that the pointer could go onto. */
const LAST = 12;

/**
 * Scrolls a step at each move of the pointer once it lingers past the hours in sight, and on while it stays near that
 * edge. Short of it people aim at the first and the last of them, and on the way there they sweep over an edge.
 */
function edgeScroller(element: HTMLElement, heads: HTMLElement, { mode, origin }: Grip) {
  // What comes from the list beside the week comes in over an edge.
  let wasOverHours = origin !== null;
  /** Where the pointer was at its last moves, at first nowhere near. */
  const trail = Array.from({ length: 6 }, () => ({ x: Infinity, y: Infinity }));
  const scrolls = { up: false, down: false, left: false, right: false };

  return (x: number, y: number) => {
    const { left, top, right, bottom } = element.getBoundingClientRect();
    const firstDay = left + HOURS_WIDTH;
    const firstHour = top + Math.max(LAST, heads.offsetHeight);
    wasOverHours ||= x > firstDay && x < right - LAST && y > firstHour && y < bottom - LAST;
    const before = trail.shift()!;
    trail.push({ x, y });
    const [across, down] = [x - before.x, y - before.y];
    const lingers = wasOverHours && Math.hypot(across, down) < 12;

    /** `way` is how far the pointer goes towards the edge: who turns back to the hours has found theirs. */
    function scrollsOn(edge: keyof typeof scrolls, way: number, isNear: boolean, isPast: boolean): boolean {
      const turnsBack = way < -2;
      scrolls[edge] = isNear && (scrolls[edge] || (isPast && lingers && !turnsBack));
      return scrolls[edge] && !turnsBack;
    }
    if (scrollsOn("up", -down, y < Math.max(top + 90, firstHour + 26), y < firstHour))
      element.scrollTop -= STEP;
    if (scrollsOn("down", down, y > bottom - 40, y > bottom - LAST)) element.scrollTop += STEP;
    if (mode !== "move") return;
    if (scrollsOn("left", -across, x > left && x < firstDay + 40, x < firstDay)) element.scrollLeft -= STEP;
    if (scrollsOn("right", across, x < right && x > right - 40, x > right - LAST)) element.scrollLeft += STEP;
  };
}

function dropAt(grip: Grip, x: number, y: number): Drop | null {
  const pointerIn = (column: Element) => minuteAt(y - column.getBoundingClientRect().top);
  if (grip.mode !== "move") {
    const column = document.querySelector(`[data-drop="grid"][data-day="${grip.origin?.day}"]`);
    return column && dropEdge(grip, pointerIn(column));
  }
  const target = document.elementFromPoint(x, y)?.closest<HTMLElement>("[data-drop]");
  switch (target?.dataset.drop) {
    case "grid":
      return dropOnDay(grip, target.dataset.day!, pointerIn(target));
    case "allday":
      return { on: "allday", day: target.dataset.day! };
    case "list":
      return grip.task.plannedDate ? { on: "list" } : null;
    default:
      return null;
  }
}
