import { useCallback } from "react";
import type { Task } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction, useOptimisticList } from "../shell/action.ts";

/** What the views that show time change of a task. */
export type TaskEdit = Partial<Pick<Task, "plannedDate" | "plannedTime" | "dueDate" | "estimateMin">>;

/** A page may list more of each task, or no more than it draws. */
type Editable = Pick<Task, "id"> & TaskEdit;

/** Without an edit the task goes. */
type Change = { id: number; edit: TaskEdit | null };

function changed<Listed extends Editable>(tasks: Listed[], { id, edit }: Change): Listed[] {
  if (!edit) return tasks.filter((task) => task.id !== id);
  return tasks.map((task) => (task.id === id ? { ...task, ...edit } : task));
}

const changes = (task: Editable, edit: TaskEdit) =>
  Object.entries(edit).some(([field, value]) => task[field as keyof TaskEdit] !== value);

/** The page's tasks as the user has just changed them. What is refused springs back, with the reason in a toast. */
export function useTaskEdits<Listed extends Editable>(pageTasks: Listed[]) {
  const { run } = useAction();
  const [tasks, show] = useOptimisticList(pageTasks, changed<Listed>);

  const save = useCallback(
    (task: Editable, edit: TaskEdit, message: string, began?: Pick<Task, "dueDate">) => {
      if (!changes(task, edit)) return;
      run(() => {
        show({ id: task.id, edit });
        return actions.updateTaskAction(task.id, edit, began);
      }, message);
    },
    [run, show],
  );
  const remove = useCallback(
    ({ id }: Editable, message: string) => {
      run(() => {
        show({ id, edit: null });
        return actions.deleteTaskAction(id);
      }, message);
    },
    [run, show],
  );
  return { tasks, save, remove };
}
