import { deviceIdFor } from "../../agents/this-device.ts";
import type { Task } from "../../domain/types.ts";
import { store } from "../../store/facade.ts";

export type TaskToRun = Pick<Task, "id" | "key" | "title" | "needs"> & {
  /** The only computer on which it runs; null when any may take it. */
  runsOn: string | null;
};

/** Null once the task is deleted. */
export async function taskToRun(taskId: number): Promise<TaskToRun | null> {
  const task = await store.getTask(taskId);
  if (!task) return null;
  const project = task.projectId ? await store.getProject(task.projectId) : null;
  const { id, key, title, needs } = task;
  return { id, key, title, needs, runsOn: deviceIdFor(task.deviceId, project?.deviceId) };
}
