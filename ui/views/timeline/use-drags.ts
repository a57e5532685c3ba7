import { type PointerEvent as Press, type RefObject, useCallback, useState } from "react";
import type { TaskEdge } from "../../../server/domain/types.ts";
import { useTranslation } from "../../shell/language.tsx";
import { startDrag } from "../../shell/pointer-drag.ts";
import { toast } from "../../shell/ui.tsx";
import type { useTaskEdits } from "../task-edits.ts";
import { type BarPart, limitShift, outcomeOf } from "./bar-drag.ts";
import { linkProblem } from "./links.ts";
import type { TaskRow, TimelineRow } from "./rows.ts";
import { daysBetween, type Moment } from "./scale.ts";
import type { LinkSide } from "./task-bar.tsx";

/** The mouse moves the whole view by its empty space. */
export function startPan(press: Press<HTMLElement>, onMove: () => void) {
  const box = press.currentTarget;
  const isHeld = (press.target as Element).closest("a, button, input, [role='button'], [data-names]");
  // The box itself is pressed by its scroll bars.
  if (press.pointerType !== "mouse" || press.target === box || isHeld) return;
  let { clientX: x, clientY: y } = press;
  startDrag(press, {
    cursor: "grabbing",
    threshold: 5,
    middle: true,
    onMove({ clientX, clientY }) {
      onMove();
      box.scrollBy({ left: x - clientX, top: y - clientY, behavior: "instant" });
      [x, y] = [clientX, clientY];
    },
    onEnd() {},
  });
}

export type BarDrag = { taskId: number; part: BarPart; days: number };

/** Moves tasks by their bars, and changes when they start and are due by the bars' ends. */
export function useBarDrag(
  momentAt: (clientX: number) => Moment,
  save: ReturnType<typeof useTaskEdits>["save"],
) {
  const t = useTranslation();
  const [drag, setDrag] = useState<BarDrag | null>(null);
  const start = useCallback(
    (press: Press, { task, span }: TaskRow, part: BarPart) => {
      const held = momentAt(press.clientX);
      const daysTo = ({ clientX }: PointerEvent) =>
        limitShift(part, span, Math.round(daysBetween(held, momentAt(clientX))));
      startDrag(press, {
        cursor: part === "move" ? "grabbing" : "ew-resize",
        sideways: true,
        onMove(pointer) {
          const days = daysTo(pointer);
          setDrag((drag) => (drag?.days === days ? drag : { taskId: task.id, part, days }));
        },
        onEnd(release) {
          setDrag(null);
          const days = release ? daysTo(release) : 0;
          if (days === 0) return;
          const { edit, message } = outcomeOf(task, span, part, days, held.from, t);
          save(task, edit, message);
        },
      });
    },
    [momentAt, save, t],
  );
  return [drag, start] as const;
}

export type LinkDrag = {
  row: TaskRow;
  side: LinkSide;
  /** The pointer, in pixels of the axis and of the rows. */
  x: number;
  y: number;
  target: TaskRow | null;
  problem: string | null;
};

type LinkOptions = {
  /** What the axis and the rows are measured from. */
  grid: RefObject<Element | null>;
  rows: readonly TimelineRow[];
  edges: readonly TaskEdge[];
  onLink: (firstId: number, waitingId: number) => void;
};

/** Makes a task wait for another by a line drawn between their bars. */
export function useLinkDrag({ grid, rows, edges, onLink }: LinkOptions) {
  const t = useTranslation();
  const [drag, setDrag] = useState<LinkDrag | null>(null);
  const start = useCallback(
    (press: Press, row: TaskRow, side: LinkSide) => {
      const inOrder = (target: TaskRow) =>
        side === "end" ? ([row.task, target.task] as const) : ([target.task, row.task] as const);

      function dragTo({ clientX, clientY }: PointerEvent): LinkDrag {
        const { left, top } = grid.current!.getBoundingClientRect();
        const y = clientY - top;
        const under = rows.find((other) => y >= other.y && y < other.y + other.h);
        const target = under?.kind === "task" && under.task.id !== row.task.id ? under : null;
        const problem = target && linkProblem(...inOrder(target), edges, t);
        return { row, side, x: clientX - left, y, target, problem };
      }

      startDrag(press, {
        cursor: "crosshair",
        threshold: 0,
        onMove: (pointer) => setDrag(dragTo(pointer)),
        onEnd(release) {
          setDrag(null);
          const { target, problem } = release ? dragTo(release) : { target: null, problem: null };
          if (problem) toast(problem, "error");
          else if (target) {
            const [first, waiting] = inOrder(target);
            onLink(first.id, waiting.id);
          }
        },
      });
    },
    [grid, rows, edges, onLink, t],
  );
  return [drag, start] as const;
}
