/*
 * Maps tasks, their sub-tasks and the edges between tasks to table columns, and stored task rows
 * back to tasks. Input is cleaned on its way in by `newTask` and `taskChange`, and `taskOf` checks
 * much of it again on the way out, so a stored value that no longer fits doesn't reach the rest of
 * the program. `GIVEN` limits what a caller can write: the id, the key and the time stamps aren't
 * in it.
 */
import { SURFACE_LABEL } from "../../domain/agents.ts";
import { nowStamp } from "../../domain/dates.ts";
import { checkedModelSelection, modelSelectionOf } from "../../domain/models.ts";
import { cleanNeeds } from "../../domain/needs.ts";
import { repeatOf } from "../../domain/repeat.ts";
import { cleanDoneWhen } from "../../domain/tasks.ts";
import type { Project, Subtask, Task, TaskEdge } from "../../domain/types.ts";
import type { TaskInput, TaskPatch } from "../contract.ts";
import { type Columns, isEmpty, pickColumns, type Table, textsOf } from "./table.ts";

/** What a caller may give. */
const GIVEN = {
  areaId: "area_id",
  projectId: "project_id",
  title: "title",
  description: "description",
  status: "status",
  priority: "priority",
  dueDate: "due_date",
  plannedDate: "planned_date",
  plannedTime: "planned_time",
  estimateMin: "estimate_min",
  relatedProjectId: "related_project_id",
  repeat: "repeat",
  labels: "labels",
  doneWhen: "done_when",
  needs: "needs",
  reminder: "reminder",
  agent: "agent",
  runIn: "run_in",
  deviceId: "device_id",
  modelSettings: "model_settings",
  sortOrder: "sort_order",
} satisfies Record<keyof Omit<TaskPatch, "folder">, string>;

/**
 * The folder and the sub-tasks aren't columns of the task; `taskOf` takes them as arguments.
 */
type TaskRow = Omit<Task, "folder" | "subtasks">;

export const TASKS: Table<TaskRow> = {
  name: "tasks",
  columns: {
    id: "id",
    key: "key",
    ...GIVEN,
    createdAt: "created_at",
    updatedAt: "updated_at",
    completedAt: "completed_at",
  },
  forms: { labels: "json", doneWhen: "json", needs: "json", modelSettings: "json" },
};

/**
 * A planned time means nothing without its day, so it is dropped when the day is null. A `runIn`
 * that names no known surface becomes null.
 */
export const taskOf = (row: TaskRow, folder: string | null, subtasks: Subtask[]): Task => ({
  ...row,
  description: row.description ?? "",
  plannedTime: row.plannedDate && row.plannedTime,
  repeat: repeatOf(row.repeat),
  labels: textsOf(row.labels),
  doneWhen: textsOf(row.doneWhen),
  needs: textsOf(row.needs, cleanNeeds),
  runIn: row.runIn && Object.hasOwn(SURFACE_LABEL, row.runIn) ? row.runIn : null,
  modelSettings: modelSelectionOf(row.modelSettings),
  folder,
  subtasks,
});

/** `project` is the one that the new task belongs to. Its key and its place among the others are the store's matter. */
export function newTask(input: TaskInput, project: Project | null): Columns {
  // The task's own agent goes before the project's. It is settled first because `runIn` and
  // `deviceId` depend on it: both become null for "human", even if the input gives them.
  const agent = input.agent ?? project?.agent ?? null;
  // One stamp for the whole row, so that a task created as done has equal creation, update and
  // completion times.
  const stamp = nowStamp();
  const given = {
    ...input,
    areaId: input.areaId ?? project?.areaId ?? null,
    title: input.title.trim(),
    description: input.description ?? "",
    status: input.status ?? "todo",
    priority: input.priority ?? 0,
    plannedTime: input.plannedDate ? input.plannedTime : null,
    estimateMin: input.estimateMin ?? 60,
    labels: input.labels ?? [],
    doneWhen: cleanDoneWhen(input.doneWhen ?? []),
    needs: cleanNeeds(input.needs ?? []),
    agent,
    runIn: agent === "human" ? null : input.runIn,
    deviceId: agent === "human" ? null : input.deviceId,
    modelSettings: checkedModelSelection(input.modelSettings),
  };
  const completed_at = given.status === "done" ? stamp : null;
  return { ...pickColumns(given, GIVEN), created_at: stamp, updated_at: stamp, completed_at };
}

/** Nothing where the patch changes nothing that is stored with the task. */
export function taskChange(patch: TaskPatch): Columns {
  const columns = pickColumns(patch, GIVEN);
  // A patch of just `folder` ends here, without a new `updated_at`.
  if (isEmpty(columns)) return columns;
  const { plannedDate, status, doneWhen, needs, modelSettings } = patch;
  // This overrides a time in the same patch: `{ plannedDate: null, plannedTime: "09:00" }` stores
  // null for both.
  if (plannedDate === null) columns.planned_time = null;
  // Moving a task to another status than "done" clears its completion time; a patch without a
  // status leaves it alone.
  if (status) columns.completed_at = status === "done" ? nowStamp() : null;
  // An empty list is truthy, so it gets here too and empties the stored one.
  if (doneWhen) columns.done_when = cleanDoneWhen(doneWhen);
  if (needs) columns.needs = cleanNeeds(needs);
  if (modelSettings) columns.model_settings = checkedModelSelection(modelSettings);
  return { ...columns, updated_at: nowStamp() };
}

export const SUBTASKS: Table<Subtask> = {
  name: "subtasks",
  columns: { id: "id", taskId: "task_id", title: "title", done: "done", sort: "sort" },
  forms: { done: "flag" },
};

/** A new task's sub-tasks, in their order. */
export const newSubtasks = ({ subtasks }: TaskInput): Columns[] =>
  (subtasks ?? [])
    .map((title) => title.trim())
    .filter(Boolean)
    .map((title, index) => ({ title, sort: index + 1 }));

/**
 * `samplePlan` puts the task that must be finished first in `fromTaskId`.
 */
export const EDGES: Table<TaskEdge> = {
  name: "edges",
  columns: { id: "id", fromTaskId: "from_task_id", toTaskId: "to_task_id" },
  forms: {},
};
