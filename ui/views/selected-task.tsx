import { useCallback } from "react";
import type { Task } from "../../server/domain/types.ts";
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
