import { type DragEvent, useCallback, useEffect, useState } from "react";
import type { Task } from "../../../server/domain/types.ts";
import { taskName } from "../task-look.ts";
import type { DateKind } from "./moves.ts";

const TYPE = "application/x-ombrisk-task";

/** Marks the place in a day where a drop makes it the deadline. */
export const DUE_FLAG = { "data-due-flag": "" };

type Landing = { day: string; toDue: boolean } | "list";

type Drops = {
  onDay: (task: Task, kind: DateKind, day: string, toDue: boolean) => void;
  onList: (task: Task, kind: DateKind) => void;
};

const leaves = ({ currentTarget, relatedTarget }: DragEvent) =>
  !(relatedTarget instanceof Node && currentTarget.contains(relatedTarget));

const isOnFlag = ({ target }: DragEvent) => (target as Element).closest("[data-due-flag]") !== null;

/** The browser's own drag and drop: it also carries a task over from another window. */
export function useMonthDrag(tasks: readonly Task[], { onDay, onList }: Drops) {
  const [dragged, setDragged] = useState<{ key: string; kind: DateKind } | null>(null);
  const [landing, setLanding] = useState<Landing | null>(null);

  const end = useCallback(() => {
    setDragged(null);
    setLanding(null);
  }, []);

  useEffect(() => {
    if (!dragged) return;
    // A dragged chip whose task has just been done elsewhere is gone, and nobody hears that its drag ended. The next
    // press can only come after that.
    window.addEventListener("pointerdown", end);
    return () => window.removeEventListener("pointerdown", end);
  }, [dragged, end]);

  function hover(event: DragEvent, next: Landing) {
    event.preventDefault();
    event.dataTransfer.dropEffect = "move";
    setLanding((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next));
  }

  function drop(event: DragEvent, land: (task: Task, kind: DateKind) => void) {
    event.preventDefault();
    // Also for what can't land here: nobody tells this window when another one's drag is over.
    end();
    let grip: typeof dragged;
    try {
      grip = JSON.parse(event.dataTransfer.getData(TYPE));
    } catch {
      return;
    }
    const task = tasks.find(({ key }) => key === grip?.key);
    if (task && grip) land(task, grip.kind);
  }

  return {
    dragged,
    landing,

    /** For the element that shows the task. */
    source: (task: Task, kind: DateKind) => ({
      draggable: true,
      onDragStart({ dataTransfer }: DragEvent) {
        dataTransfer.setData(TYPE, JSON.stringify({ key: task.key, kind }));
        dataTransfer.setData("text/plain", taskName(task));
        dataTransfer.effectAllowed = "move";
        // The browser gives the drag up when the page changes while it begins.
        setTimeout(() => setDragged({ key: task.key, kind }));
      },
      onDragEnd: end,
    }),

    day: (day: string) => ({
      onDragOver(event: DragEvent) {
        if (event.dataTransfer.types.includes(TYPE)) hover(event, { day, toDue: isOnFlag(event) });
      },
      onDragLeave(event: DragEvent) {
        if (leaves(event)) setLanding((last) => (last !== "list" && last?.day === day ? null : last));
      },
      onDrop: (event: DragEvent) => drop(event, (task, kind) => onDay(task, kind, day, isOnFlag(event))),
    }),

    /** For the list of tasks without a date: it takes a date away. */
    list: {
      onDragOver(event: DragEvent) {
        if (event.dataTransfer.types.includes(TYPE) && dragged?.kind !== "none") hover(event, "list");
      },
      onDragLeave(event: DragEvent) {
        if (leaves(event)) setLanding((last) => (last === "list" ? null : last));
      },
      onDrop: (event: DragEvent) => drop(event, onList),
    },
  };
}

export type MonthDrag = ReturnType<typeof useMonthDrag>;
