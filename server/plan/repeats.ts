import { authState } from "../account/connection.ts";
import { dateOnly, todayStr } from "../domain/dates.ts";
import { dueAfterRepeat, nextRepeatDate } from "../domain/repeat.ts";
import type { Task } from "../domain/types.ts";
import { inTurn } from "../process/in-turn.ts";
import type { TaskInput, TaskPatch, Write } from "../store/contract.ts";
import { store, together } from "../store/facade.ts";

/** Two windows may mark a task as done at the same moment: the second one reads what the first one wrote. */
const alone = async <Result>(work: () => Promise<Result>) =>
  inTurn("repeat", (await authState())?.user.id ?? "this computer's plan", work);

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
 * Saves the changes of tasks, by their ids, in one step with the next occurrences of those that they make done: a task
 * that was done without its next one would never come back. `subtasks` are changes to theirs.
 */
export const saveTasks = (
  patches: ReadonlyMap<number, TaskPatch>,
  subtasks: readonly Write[] = [],
): Promise<{ done: number[]; next: Task[] }> =>
  alone(async () => {
    const done: number[] = [];
    const next: TaskInput[] = [];
    const changes = [...subtasks];
    const tasks = new Map(
      (await store.listTasks({ ids: [...patches.keys()] })).map((task) => [task.id, task]),
    );
    for (const [id, patch] of patches) {
      const task = tasks.get(id);
      const isFinished = task && task.status !== "done" && patch.status === "done";
      if (isFinished) done.push(id);
      const after = isFinished && nextOccurrence({ ...task, ...given(patch) }, subtasks);
      if (after) next.push(after);
      changes.push(["updateTask", id, after ? { ...patch, repeat: null } : patch]);
    }
    const answers = await together(...next.map((task) => ["createTask", task] as const), ...changes);
    return { done, next: answers.slice(0, next.length) as Task[] };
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
  // These belong to the one that is done. The rest goes on.
  const { id, key, status, completedAt, createdAt, updatedAt, sortOrder, reminder, folder, ...details } =
    task;
  return {
    ...details,
    subtasks: titlesAfter(changes, task),
    plannedDate: plannedDate || !dueDate ? date : null,
    plannedTime: plannedDate && task.plannedTime,
    dueDate:
      dueDate && (plannedDate ? dueAfterRepeat(task.repeat, dueDate, base, date) : date) + dueDate.slice(10),
  };
}
