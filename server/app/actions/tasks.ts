import { folderProblem } from "../../device/folders.ts";
import { fmtDay } from "../../domain/date-words.ts";
import { addDaysStr, dateOnly, dayDiff, isDay, isTime } from "../../domain/dates.ts";
import { newPlaces, orderByIds } from "../../domain/order.ts";
import { TASK_GONE } from "../../domain/tasks.ts";
import { withChanges, withLineChanges, withListChanges } from "../../domain/text-changes.ts";
import type { ActionResult, Task } from "../../domain/types.ts";
import { edgeWouldLoop } from "../../plan/loops.ts";
import { MODE } from "../../process/mode.ts";
import { changeTasks } from "../../sessions/lifecycle.ts";
import type { TaskInput, TaskPatch } from "../../store/contract.ts";
import { store, together } from "../../store/facade.ts";
import { untilCurrent } from "../../store/outdated.ts";
import { areTexts, refreshAndAnswer, refuse, refuseFor } from "./guard.ts";
import { createInPlace } from "./places.ts";

type TaskDates = Pick<TaskPatch, "dueDate" | "plannedDate" | "plannedTime">;

/** A day, or a day with a time. */
const DUE = /^([^T]+)(?:T(\d\d:\d\d)(?::\d\d)?)?$/;

function dateProblem({ dueDate, plannedDate, plannedTime }: TaskDates): string | null {
  const [, day, time = "00:00"] = DUE.exec(String(dueDate)) ?? [];
  if (dueDate && !(isDay(day) && isTime(time))) return "That isn't a day and time";
  if (plannedDate && !isDay(plannedDate)) return "That isn't a day";
  if (plannedTime && !isTime(plannedTime)) return "That isn't a day and time";
  return null;
}

function patchProblem(patch: TaskPatch): string | null {
  if (patch.folder !== undefined && MODE !== "desktop") return "Folders are set in the Tavrenly desktop app.";
  const folderFault = patch.folder && folderProblem(patch.folder);
  return folderFault ? `Can't use ${patch.folder}: ${folderFault}` : dateProblem(patch);
}

export async function createTaskAction(input: TaskInput): Promise<ActionResult> {
  if (!input.title?.trim()) return refuse("Give the task a title");
  const problem = dateProblem(input);
  if (problem) return refuse(problem);
  const { key } = await createInPlace(input, store.createTask);
  return refreshAndAnswer({ ok: true, key });
}

type Began = Partial<
  Pick<Task, "createdAt" | "title" | "dueDate" | "description" | "labels" | "doneWhen" | "needs">
>;

/**
 * A due date that was moved by some days moves the one that is stored by now by as many. Its time stays, unless the
 * user has left it behind.
 */
function movedDue(chosen: string, from: string, stored: string): string {
  const isDayAlone = chosen.length < from.length;
  return addDaysStr(stored, dayDiff(from, chosen)) + (isDayAlone ? "" : stored.slice(10));
}

/** The patch with what an agent or another window changed since the user began. */
function joined(patch: TaskPatch, began: Began, now: Task): TaskPatch {
  const { title, dueDate, description, labels, doneWhen, needs } = patch;
  const list = (chosen: string[] | undefined, from: string[] | undefined, stored: string[]) =>
    areTexts(chosen) && areTexts(from) ? withListChanges(chosen, from, stored) : chosen;
  return {
    ...patch,
    ...(dueDate &&
      typeof began.dueDate === "string" &&
      now.dueDate && { dueDate: movedDue(dueDate, began.dueDate, now.dueDate) }),
    ...(typeof title === "string" &&
      typeof began.title === "string" && {
        title: withLineChanges(title, began.title, now.title),
      }),
    ...(typeof description === "string" &&
      typeof began.description === "string" && {
        description: withChanges(description, began.description, now.description),
      }),
    ...(labels && { labels: list(labels, began.labels, now.labels) }),
    ...(doneWhen && { doneWhen: list(doneWhen, began.doneWhen, now.doneWhen) }),
    ...(needs && { needs: list(needs, began.needs, now.needs) }),
  };
}

/**
 * `began` has the values that the user saw when they began to change them. After a start over, another task may have
 * the number of theirs: its moment of creation tells them apart.
 */
export async function updateTaskAction(
  taskId: number,
  given: TaskPatch,
  began?: Began,
): Promise<ActionResult> {
  let before!: Task;
  let patch = given;
  const movesAlone = given.areaId !== undefined && given.projectId === undefined;
  const projects = movesAlone ? await store.listProjects() : [];
  const change = (now: Task): TaskPatch => {
    if (began?.createdAt && began.createdAt !== now.createdAt) throw new Error(TASK_GONE);
    before = now;
    // The page may not show yet which project it is in by now.
    const leaves = projects.some(({ id, areaId }) => id === now.projectId && areaId !== given.areaId);
    patch = { ...(leaves && { projectId: null }), ...(began ? joined(given, began, now) : given) };
    const problem = patchProblem(patch);
    if (problem) throw new Error(problem);
    return patch;
  };
  let next: Task | undefined;
  try {
    [next] = await changeTasks(new Map([[taskId, change]]));
  } catch (failure) {
    return refuseFor(failure);
  }
  if (patch.dueDate && patch.dueDate !== given.dueDate) {
    const day = fmtDay(dateOnly(patch.dueDate));
    return refreshAndAnswer({ ok: true, message: `${before.key} is now due ${day}` });
  }

  const day = next?.plannedDate ?? next?.dueDate;
  if (!next || !day) return refreshAndAnswer();
  return refreshAndAnswer({
    ok: true,
    message: `${before.key} comes back as ${next.key} on ${fmtDay(dateOnly(day))}`,
  });
}

export async function deleteTaskAction(taskId: number): Promise<ActionResult> {
  await store.deleteTask(taskId);
  return refreshAndAnswer();
}

export async function addSubtaskAction(taskId: number, title: string): Promise<ActionResult> {
  if (!title.trim()) return refreshAndAnswer();
  try {
    await store.addSubtask(taskId, title);
  } catch (failure) {
    if (await store.getTask(taskId)) throw failure;
    return refuse(TASK_GONE);
  }
  return refreshAndAnswer();
}

export async function toggleSubtaskAction(subtaskId: number, done: boolean): Promise<ActionResult> {
  await store.setSubtaskDone(subtaskId, done);
  return refreshAndAnswer();
}

export async function deleteSubtaskAction(subtaskId: number): Promise<ActionResult> {
  await store.deleteSubtask(subtaskId);
  return refreshAndAnswer();
}

/** The second task waits for the first. */
export async function linkTasksAction(firstId: number, waitingId: number): Promise<ActionResult> {
  const [first, waiting] = await Promise.all([store.getTask(firstId), store.getTask(waitingId)]);
  if (!first || !waiting) return refuse(TASK_GONE);
  if (first.id === waiting.id) return refuse("A task can't wait for itself");
  if (first.projectId !== waiting.projectId) {
    return refuse(
      `${first.key} and ${waiting.key} are in different projects. Dependencies stay within one project.`,
    );
  }
  if (await edgeWouldLoop(first.id, waiting.id)) {
    return refuse(`${first.key} already waits for ${waiting.key}, so this would make a loop`);
  }
  await store.createEdge(first.id, waiting.id);
  return refreshAndAnswer({ ok: true, message: `${waiting.key} now waits for ${first.key}` });
}

export async function deleteEdgeAction(edgeId: number): Promise<ActionResult> {
  await store.deleteEdge(edgeId);
  return refreshAndAnswer();
}

/**
 * Gives the tasks their places in a project's order: the first id gets the first. Where the user moved only one, the
 * project's others keep the order that they have by now, which the user's page may not show yet.
 */
export async function reorderTasksAction(taskIds: number[], moved?: number): Promise<ActionResult> {
  if (!Array.isArray(taskIds) || !taskIds.every(Number.isInteger)) return refuse("Invalid task order");
  return untilCurrent(async () => {
    const projectId = moved && (await store.getTask(moved))?.projectId;
    const tasks = await store.listTasks(projectId ? { projectId } : { ids: taskIds });
    const places = new Map(tasks.map(({ id, sortOrder }) => [id, sortOrder]));
    const order = moved ? orderByIds(tasks, taskIds, [moved]).map(({ id }) => id) : taskIds;
    const changes = newPlaces(order, (id) => places.get(id)).filter(({ row }) => places.has(row));
    const writes = changes.map(({ row, place }) => {
      const seen = { sortOrder: places.get(row)! };
      return ["updateTask", row, { sortOrder: place }, seen] as const;
    });
    await together(...writes);
    return refreshAndAnswer();
  });
}
