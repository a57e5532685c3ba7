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
      let last = press.clientX;
      startDrag(press, {
        cursor: held.mode === "move" ? "grabbing" : "ns-resize",
        onMove({ clientX: x, clientY: y }) {
          for (const { current } of scrollers) {
            scrollNear(current!, y, heads.current!.offsetHeight);
            if (held.mode === "move") scrollSideways(current!, x, x - last);
          }
          last = x;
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

/** Some of the hours scroll too, below what sticks above them: on the days' heads a drop would lose the hour. */
function scrollNear(element: HTMLElement, y: number, headsHeight: number) {
  const { top, bottom } = element.getBoundingClientRect();
  if (y < top + Math.max(90, headsHeight + 26)) element.scrollTop -= STEP;
  else if (y > bottom - 40) element.scrollTop += STEP;
}

/** Not for a task that comes in over an edge, from the list beside the week. */
function scrollSideways(element: HTMLElement, x: number, way: number) {
  const { left, right } = element.getBoundingClientRect();
  if (x > left && x < left + HOURS_WIDTH + 40 && way <= 0) element.scrollLeft -= STEP;
  else if (x < right && x > right - 40 && way >= 0) element.scrollLeft += STEP;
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
