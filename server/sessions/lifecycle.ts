import { MODE } from "../cloud/connection.ts";
import { revokeSessionTokens } from "../device/tokens.ts";
import { addDaysStr, dateOnly, dayDiff, nowStamp, todayStr } from "../domain/dates.ts";
import { isLiveSession } from "../domain/labels.ts";
import { withEarlierProjects } from "../domain/order.ts";
import { nextRepeatDate } from "../domain/repeat.ts";
import type { Task } from "../domain/types.ts";
import { store } from "../store/facade.ts";

/** What follows once a task became done: it comes back if it repeats, and its sessions end. */
export async function afterTaskDone(taskId: number): Promise<void> {
  await repeatTask(taskId);
  const sessions = await store.listSessions({ taskId });
  const checked = sessions.filter(({ status }) => status === "finished");
  // These don't hand their work back, so they would go on for ever.
  const inCloud = sessions.filter((session) => session.surface === "cloud" && isLiveSession(session));
  for (const { id, finishedAt } of [...checked, ...inCloud]) {
    await store.updateSession(id, { status: "done", finishedAt: finishedAt ?? nowStamp() });
    await store.addSessionEvent(id, "done", "You marked it done");
  }
  if (MODE === "desktop") revokeSessionTokens(checked.map(({ id }) => id));
}

/** Makes the next occurrence of a task that is done, when it repeats. Once: the rule moves on to the new task. */
export async function repeatTask(taskId: number): Promise<Task | null> {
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
      plannedDate: plannedDate || !dueDate ? date : null,
      plannedTime: plannedDate && task.plannedTime,
      dueDate: dueDate && addDaysStr(dueDate, dayDiff(base, date)) + dueDate.slice(10),
    })
    .catch(async (failure) => {
      // Otherwise the task would never come back.
      await store.updateTask(task.id, { repeat: task.repeat });
      throw failure;
    });
  for (const { title } of task.subtasks) await store.addSubtask(next.id, title);
  return (await store.getTask(next.id)) ?? next;
}

/** Whether `waiting` can't wait for `first`, since that waits for it already or is the same task. */
export async function edgeWouldLoop(first: number, waiting: number): Promise<boolean> {
  const followers = Map.groupBy(await store.listEdges(), ({ fromTaskId }) => fromTaskId);
  // A set can grow while it is walked through, and takes each task once.
  const reached = new Set([waiting]);
  for (const task of reached) {
    for (const { toTaskId } of followers.get(task) ?? []) reached.add(toTaskId);
  }
  return reached.has(first);
}

/** Whether the project can't start after the other one, since that starts after it already or is the same. */
export async function startsAfterWouldLoop(projectId: string, afterId: string): Promise<boolean> {
  return withEarlierProjects(await store.listProjects(), afterId).has(projectId);
}
