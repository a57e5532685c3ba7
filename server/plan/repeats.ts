import { dateOnly, todayStr } from "../domain/dates.ts";
import { dueAfterRepeat, nextRepeatDate } from "../domain/repeat.ts";
import { TASK_GONE } from "../domain/tasks.ts";
import type { Task } from "../domain/types.ts";
import type { TaskInput, TaskPatch, Write } from "../store/contract.ts";
import { store, together } from "../store/facade.ts";
import { untilCurrent } from "../store/outdated.ts";

/** Makes the next occurrence of a task that is done, when it repeats. Once: the rule moves on to the new task. */
export const repeatTask = (taskId: number): Promise<Task | null> =>
  untilCurrent(async () => {
    const task = await store.getTask(taskId);
    const next = task?.status === "done" ? nextOccurrence(task) : null;
    if (!next) return null;
    const [, created] = await together(
      ["updateTask", taskId, { repeat: null }, { repeat: task!.repeat }],
      ["createTask", next],
    );
    return created;
  });

/** What changes of a task. A change that goes by what the task has is worked out anew once somebody else was quicker. */
export type TaskChange = TaskPatch | ((now: Task) => TaskPatch);

/**
 * Saves the changes of tasks, by their ids, in one step with the next occurrences of those that they make done: a task
 * that was done without its next one would never come back. It may be marked as done on two computers at once: only who
 * finds it open makes the next one. `subtasks` are changes to theirs.
 */
export function saveTasks(
  changes: ReadonlyMap<number, TaskChange>,
  subtasks: readonly Write[] = [],
): Promise<{ done: number[]; canceled: number[]; next: Task[] }> {
  const found = new Map<number, Task["status"]>();
  return untilCurrent(async () => {
    const done: number[] = [];
    const canceled: number[] = [];
    const next: TaskInput[] = [];
    const writes: Write[] = [];
    const tasks = await store.listTasks({ ids: [...changes.keys()] });
    // Somebody else deleted one, or put another plan in the place of this one.
    if (tasks.length < changes.size) throw new Error(TASK_GONE);
    for (const task of tasks) {
      const change = changes.get(task.id)!;
      const wanted = typeof change === "function" ? change(task) : change;
      if (!found.has(task.id)) found.set(task.id, task.status);
      // Done once more, a task of last week would count as today's work.
      const wasDone = task.status === "done" && wanted.status === "done";
      // Its agent was quicker: nobody has seen that work yet.
      const isNewlyBack = task.status === "review" && found.get(task.id) !== "review";
      const patch = wasDone || isNewlyBack ? { ...wanted, status: undefined } : wanted;
      const isFinished = patch.status === "done";
      if (isFinished) done.push(task.id);
      if (patch.status === "canceled") canceled.push(task.id);
      const now = { ...task, ...given(patch) };
      // One that is given a rule once it is done comes back, too.
      const after = now.status === "done" && (isFinished || patch.repeat) && nextOccurrence(now, subtasks);
      if (after) next.push(after);
      const seen = {
        ...(patch.status && { status: task.status }),
        ...(after && { repeat: task.repeat }),
        ...(typeof change === "function" && seenOf(task, patch)),
      };
      writes.push(["updateTask", task.id, after ? { ...patch, repeat: null } : patch, seen]);
    }
    const created = next.map((task) => ["createTask", task] as const);
    const answers = await together(...writes, ...subtasks, ...created);
    return { done, canceled, next: answers.slice(writes.length + subtasks.length) as Task[] };
  });
}

/** What a person and an agent may both be adding to. */
const SHARED_FIELDS = ["title", "description", "labels", "doneWhen", "needs", "dueDate"] as const;

/** What the task had there of what the patch changes. */
const seenOf = (task: Task, patch: TaskPatch): TaskPatch =>
  Object.fromEntries(
    SHARED_FIELDS.filter((field) => patch[field] !== undefined).map((field) => [field, task[field]]),
  );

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
