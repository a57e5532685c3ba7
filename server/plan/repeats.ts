import { inTurn } from "../device/in-turn.ts";
import { addDaysStr, dateOnly, dayDiff, todayStr } from "../domain/dates.ts";
import { nextRepeatDate } from "../domain/repeat.ts";
import type { Task } from "../domain/types.ts";
import { store } from "../store/facade.ts";

/** Makes the next occurrence of a task that is done, when it repeats. Once: the rule moves on to the new task. */
export const repeatTask = (taskId: number): Promise<Task | null> =>
  inTurn("repeat", taskId, () => repeat(taskId));

async function repeat(taskId: number): Promise<Task | null> {
  const task = await store.getTask(taskId);
  if (!task?.repeat || task.status !== "done") return null;
  const { plannedDate, dueDate } = task;
  const base = plannedDate ?? dateOnly(dueDate ?? todayStr());
  const date = nextRepeatDate(task.repeat, base, todayStr());
  if (!date) return null;

  await store.updateTask(task.id, { repeat: null });
  const next = await store
    .createTask({
      title: task.title,
      description: task.description,
      areaId: task.areaId,
      projectId: task.projectId,
      relatedProjectId: task.relatedProjectId,
      priority: task.priority,
      estimateMin: task.estimateMin,
      labels: task.labels,
      doneWhen: task.doneWhen,
      needs: task.needs,
      agent: task.agent,
      runIn: task.runIn,
      deviceId: task.deviceId,
      modelSettings: task.modelSettings,
      repeat: task.repeat,
      subtasks: task.subtasks.map(({ title }) => title),
      plannedDate: plannedDate || !dueDate ? date : null,
      plannedTime: plannedDate && task.plannedTime,
      dueDate: dueDate && addDaysStr(dueDate, dayDiff(base, date)) + dueDate.slice(10),
    })
    .catch(async (failure) => {
      // Otherwise the task would never come back.
      await store.updateTask(task.id, { repeat: task.repeat });
      throw failure;
    });
  return next;
}
