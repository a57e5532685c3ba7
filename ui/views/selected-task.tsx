import { useCallback } from "react";
import type { TaskContext } from "../../server/app/data/task-context.ts";
import type { Task } from "../../server/domain/types.ts";
import { TaskDetail } from "../tasks/task-detail.tsx";
import { useSelection } from "./view-helpers.tsx";

/** The task among `tasks` that is open beside the view. The address only says which one is at first. */
export function useSelectedTask(tasks: readonly Task[], initialKey: string | null) {
  const [key, select] = useSelection(initialKey);
  const toggle = useCallback(
    (task: Task) => select((selected) => (selected === task.key ? null : task.key)),
    [select],
  );
  return { selected: tasks.find((task) => task.key === key) ?? null, select, toggle };
}

type SelectedProps = { selection: ReturnType<typeof useSelectedTask>; ctx: TaskContext };

/** The selected task's details, if there is one. They stand beside the view, in the same row. */
export function SelectedTask({ selection: { selected, select }, ctx }: SelectedProps) {
  return selected && <TaskDetail key={selected.id} task={selected} ctx={ctx} onClose={() => select(null)} />;
}
