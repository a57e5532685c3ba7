import { type PointerEvent as Press, type RefObject, useCallback, useState } from "react";
import type { TaskEdge } from "../../../server/domain/types.ts";
import { useTranslation } from "../../shell/language.tsx";
import { startDrag } from "../../shell/pointer-drag.ts";
import { toast } from "../../shell/ui.tsx";
import { useLatest } from "../../shell/use-latest.ts";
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

type Point = Pick<PointerEvent, "clientX" | "clientY">;

/** So near an edge, in pixels, a drag scrolls. */
const EDGE = 40;

/** How far the next step goes. It begins where the pointer has come nearer: what lies at an edge can be dragged away. */
function stepAt(at: number, began: number, [from, to]: [number, number]): number {
  const depth = at < began ? from + EDGE - at : at - (to - EDGE);
  if (at === began || depth <= 0) return 0;
  return Math.sign(at - began) * Math.min(8, Math.ceil(depth / 5));
}

/**
 * Scrolls the box while a drag's pointer is near one of its edges, also while it rests there, and then calls `onScroll`:
 * something else lies under the pointer by now.
 */
function edgeScroller(
  box: HTMLElement,
  began: Point,
  onScroll: (pointer: PointerEvent) => void,
  onlySideways = false,
) {
  let pointer: PointerEvent;
  let frame = 0;
  function step() {
    const { left, top, right, bottom } = box.getBoundingClientRect();
    const { scrollLeft, scrollTop } = box;
    const names = box.querySelector("[data-names]")!;
    const across = stepAt(pointer.clientX, began.clientX, [left + names.clientWidth, right]);
    const down = onlySideways
      ? 0
      : stepAt(pointer.clientY, began.clientY, [top + names.clientHeight, bottom]);
    // At the end of the axis, too: the days beyond it are on their way.
    frame = across || down ? requestAnimationFrame(step) : 0;
    box.scrollBy({ left: across, top: down, behavior: "instant" });
    if (box.scrollLeft !== scrollLeft || box.scrollTop !== scrollTop) onScroll(pointer);
  }
  return {
    follow(moved: PointerEvent) {
      pointer = moved;
      frame ||= requestAnimationFrame(step);
    },
    stop: () => cancelAnimationFrame(frame),
  };
}

export type BarDrag = { taskId: number; part: BarPart; days: number };

type BarOptions = {
  box: RefObject<HTMLElement | null>;
  momentAt: (clientX: number) => Moment;
  rows: readonly TimelineRow[];
  /** The first day of the axis on which the rows lie. */
  from: string;
  save: ReturnType<typeof useTaskEdits>["save"];
};

/** Moves tasks by their bars, and changes when they start and are due by the bars' ends. */
export function useBarDrag({ box, momentAt, save, ...drawn }: BarOptions) {
  const t = useTranslation();
  const [drag, setDrag] = useState<BarDrag | null>(null);
  const latest = useLatest(drawn);
  const start = useCallback(
    (press: Press, { id }: TaskRow, part: BarPart) => {
      const held = momentAt(press.clientX);
      function dragTo({ clientX }: Point) {
        const { rows, from } = latest.current;
        const row = rows.find((row) => row.id === id);
        if (row?.kind !== "task") return null;
        const days = limitShift(part, row.span, Math.round(daysBetween(held, momentAt(clientX))));
        return { ...row, from, days };
      }
      function show(pointer: PointerEvent) {
        const dragged = dragTo(pointer);
        if (!dragged) return setDrag(null);
        const { task, days } = dragged;
        setDrag((drag) => (drag?.days === days ? drag : { taskId: task.id, part, days }));
      }
      const scroller = edgeScroller(box.current!, press, show, true);
      startDrag(press, {
        cursor: part === "move" ? "grabbing" : "ew-resize",
        sideways: true,
        onMove(pointer) {
          show(pointer);
          scroller.follow(pointer);
        },
        onEnd(release) {
          scroller.stop();
          setDrag(null);
          const dragged = release && dragTo(release);
          if (!dragged?.days) return;
          const { task, span, days, from } = dragged;
          const { edit, message } = outcomeOf(task, span, part, days, from, t);
          save(task, edit, message, { dueDate: task.dueDate });
        },
      });
    },
    [box, momentAt, latest, save, t],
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
  box: RefObject<HTMLElement | null>;
  /** What the axis and the rows are measured from. */
  grid: RefObject<Element | null>;
  rows: readonly TimelineRow[];
  edges: readonly TaskEdge[];
  onLink: (firstId: number, waitingId: number) => void;
};

/** Makes a task wait for another by a line drawn between their bars. */
export function useLinkDrag({ box, grid, onLink, ...drawn }: LinkOptions) {
  const t = useTranslation();
  const [drag, setDrag] = useState<LinkDrag | null>(null);
  const latest = useLatest(drawn);
  const start = useCallback(
    (press: Press, row: TaskRow, side: LinkSide) => {
      const inOrder = (target: TaskRow) =>
        side === "end" ? ([row.task, target.task] as const) : ([target.task, row.task] as const);

      function dragTo({ clientX, clientY }: Point): LinkDrag {
        const { rows, edges } = latest.current;
        const { left, top } = grid.current!.getBoundingClientRect();
        const y = clientY - top;
        const under = rows.find((other) => y >= other.y && y < other.y + other.h);
        const target = under?.kind === "task" && under.id !== row.id ? under : null;
        const problem = target && linkProblem(...inOrder(target), edges, t);
        return { row, side, x: clientX - left, y, target, problem };
      }

      const show = (pointer: PointerEvent) => setDrag(dragTo(pointer));
      const scroller = edgeScroller(box.current!, press, show);
      startDrag(press, {
        cursor: "crosshair",
        threshold: 0,
        onMove(pointer) {
          show(pointer);
          scroller.follow(pointer);
        },
        onEnd(release) {
          scroller.stop();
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
    [box, grid, latest, onLink, t],
  );
  return [drag, start] as const;
}
