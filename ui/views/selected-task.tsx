import { useCallback, useState } from "react";
import type { TaskContext } from "../../server/app/data/task-context.ts";
import type { Task } from "../../server/domain/types.ts";
import { isWriting, useEscape } from "../shell/layers.ts";
import { useOpenTask } from "../tasks/open-task.ts";
import { TaskDetail } from "../tasks/task-detail.tsx";

/** The key of what is selected. Escape clears it, unless the user is writing. */
function useSelection(initial: string | null) {
  const [selected, select] = useState(initial);
  useEscape(({ target }) => {
    if (!isWriting(target)) select(null);
  });
  return [selected, select] as const;
}

/** The task among `tasks` that is open beside the view. The address only says which one is at first. */
export function useSelectedTask<Listed extends { key: string }>(
  tasks: readonly Listed[],
  initialKey: string | null,
) {
  const [key, select] = useSelection(initialKey);
  const toggle = useCallback(
    ({ key }: { key: string }) => select((selected) => (selected === key ? null : key)),
    [select],
  );
  const opened = useOpenTask(
    key,
    tasks.find((task) => task.key === key),
  );
  return { opened, select, toggle };
}

type SelectedProps = { selection: ReturnType<typeof useSelectedTask<Task>>; ctx: TaskContext };

/** The selected task's details, if there is one. They stand beside the view, in the same row. */
export function SelectedTask({ selection: { opened, select }, ctx }: SelectedProps) {
  return opened && <TaskDetail key={opened.task.id} {...opened} ctx={ctx} onClose={() => select(null)} />;
}
