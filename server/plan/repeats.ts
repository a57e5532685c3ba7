import { addDaysStr, dateOnly, dayDiff, todayStr } from "../domain/dates.ts";
import { nextRepeatDate } from "../domain/repeat.ts";
import type { Task } from "../domain/types.ts";
import { inTurn } from "../process/in-turn.ts";
import type { TaskInput, TaskPatch, Write } from "../store/contract.ts";
import { store, together } from "../store/facade.ts";

/** Two windows may mark a task as done at the same moment: the second one reads what the first one wrote. */
const alone = <Result>(work: () => Promise<Result>) => inTurn("repeat", "any task", work);

/** Makes the next occurrence of a task that is done, when it repeats. Once: the rule moves on to the new task. */
export const repeatTask = (taskId: number): Promise<Task | null> =>
  alone(async () => {
    const task = await store.getTask(taskId);
    const next = task?.status === "done" ? nextOccurrence(task) : null;
    if (!next) return null;
    const [created] = await together(["createTask", next], ["updateTask", taskId, { repeat: null }]);
    return created;
  });

/**
 * Saves the changes of tasks, by their ids, in one step with the next occurrences of those that they make done, which
 * it answers: a task that was done without its next one would never come back. `subtasks` are changes to theirs.
 */
export const saveTasks = (
  patches: ReadonlyMap<number, TaskPatch>,
  subtasks: readonly Write[] = [],
): Promise<Task[]> =>
  alone(async () => {
    const writes = [...subtasks];
    for (const [id, patch] of patches) {
      const task = await store.getTask(id);
      const isFinished = task && task.status !== "done" && patch.status === "done";
      const next = isFinished && nextOccurrence({ ...task, ...given(patch) }, subtasks);
      writes.push(["updateTask", id, next ? { ...patch, repeat: null } : patch]);
      if (next) writes.push(["createTask", next]);
    }
    const answers = await together(...writes);
    return writes.flatMap(([name], at) => (name === "createTask" ? (answers[at] as Task) : []));
  });

function titlesAfter(writes: readonly Write[], { id, subtasks }: Task): string[] {
  const removed = writes.flatMap((write) => (write[0] === "deleteSubtask" ? write[1] : []));
  const added = writes.flatMap((write) => (write[0] === "addSubtask" && write[1] === id ? write[2] : []));
  return [...subtasks.filter((subtask) => !removed.includes(subtask.id)).map(({ title }) => title), ...added];
}

const given = (patch: TaskPatch) =>
  Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined));

function nextOccurrence(task: Task, changes: readonly Write[] = []): TaskInput | null {
  if (!task.repeat) return null;
  const { plannedDate, dueDate } = task;
  const base = plannedDate ?? dateOnly(dueDate ?? todayStr());
  const date = nextRepeatDate(task.repeat, base, todayStr());
  if (!date) return null;
  return {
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
    subtasks: titlesAfter(changes, task),
    plannedDate: plannedDate || !dueDate ? date : null,
    plannedTime: plannedDate && task.plannedTime,
    dueDate: dueDate && addDaysStr(dueDate, dayDiff(base, date)) + dueDate.slice(10),
  };
}
