import { type PointerEvent as Press, type RefObject, useCallback, useState } from "react";
import { useTranslation } from "../../shell/language.tsx";
import { startDrag } from "../../shell/pointer-drag.ts";
import type { useTaskEdits } from "../task-edits.ts";
import { type Drop, dropEdge, dropOnDay, type Grip, minuteAt, outcomeOf } from "./placing.ts";

/** A drag under way: what is dragged, where the pointer is, and where the task would land. */
export type WeekDrag = { grip: Grip; drop: Drop | null; x: number; y: number };

export type TakeHold = (press: Press, grip: Grip) => void;

/** Lets the user drag tasks over the week. `scrollers` scroll when the pointer comes near their edges. */
export function useWeekDrag(
  save: ReturnType<typeof useTaskEdits>["save"],
  scrollers: readonly RefObject<HTMLElement | null>[],
): [WeekDrag | null, TakeHold] {
  const t = useTranslation();
  const [drag, setDrag] = useState<WeekDrag | null>(null);
  const takeHold = useCallback<TakeHold>(
    (press, grip) => {
      let drop: Drop | null = null;
      startDrag(press, {
        cursor: grip.mode === "move" ? "grabbing" : "ns-resize",
        onMove({ clientX: x, clientY: y }) {
          for (const { current } of scrollers) scrollNear(current!, y);
          drop = dropAt(grip, x, y);
          setDrag({ grip, drop, x, y });
        },
        onEnd(release) {
          setDrag(null);
          if (!release || !drop) return;
          const { edit, message } = outcomeOf(grip, drop, t);
          save(grip.task, edit, message);
        },
      });
    },
    [save, scrollers, t],
  );
  return [drag, takeHold];
}

function scrollNear(element: HTMLElement, y: number) {
  const { top, bottom } = element.getBoundingClientRect();
  if (y < top + 90) element.scrollTop -= 14;
  else if (y > bottom - 40) element.scrollTop += 14;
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
