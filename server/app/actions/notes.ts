import type { ActionResult } from "../../domain/types.ts";
import { store } from "../../store/facade.ts";
import { noteScope } from "../notes/exchange.ts";
import { refuse } from "./guard.ts";
import { updateTaskAction } from "./tasks.ts";

/** Marks a note's task as done, or reopens it. The note may be older than a change of the account or of the task. */
export async function setFloatingTaskDone(
  taskId: number,
  scope: string,
  createdAt: string,
  done: boolean,
): Promise<ActionResult> {
  const isSound =
    Number.isSafeInteger(taskId) &&
    taskId >= 1 &&
    typeof scope === "string" &&
    typeof createdAt === "string" &&
    typeof done === "boolean";
  if (!isSound || (await noteScope()) !== scope) {
    return refuse("This note is no longer connected to your planner. Reopen the task in Tavrenly.");
  }
  const task = await store.getTask(taskId);
  if (task?.createdAt !== createdAt) return refuse("This task is no longer available.");
  return updateTaskAction(taskId, { status: done ? "done" : "todo" });
}
