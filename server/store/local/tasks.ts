import { setTaskFolder, taskFolder } from "../../device/bindings.ts";
import type { Subtask, Task, TaskEdge } from "../../domain/types.ts";
import type { TaskFilter, TaskInput, TaskPatch } from "../contract.ts";
import { clearUpAfterTask, keepFolder } from "../on-this-computer.ts";
import { EDGES, newSubtasks, newTask, SUBTASKS, TASKS, taskChange, taskOf } from "../records/task.ts";
import { listAreas } from "./areas.ts";
import { inNoCopy } from "./copies.ts";
import { db, tx } from "./db.ts";
import { namedBy } from "./named-files.ts";
import { frozen, keptEdges, keptTasks } from "./plan-cache.ts";
import { getProject } from "./projects.ts";
import { checkSeen, IN_LIST, insertRow, rowsOf, updateRow } from "./rows.ts";

export function listTasks(filter?: TaskFilter): Task[] {
  const tasks = keptTasks(readTasks);
  // A copy is ten times as quick as a filter that leaves nothing out, and each page asks twice.
  if (!filter) return [...tasks];
  const { ids, areaId, projectId } = filter;
  const wanted = ids && new Set(ids);
  return tasks.filter(
    (task) =>
      (!wanted || wanted.has(task.id)) &&
      (areaId === undefined || task.areaId === areaId) &&
      (projectId === undefined || task.projectId === projectId),
  );
}

/** Takes an id, also as a text of digits, or a key in any case. */
export function getTask(ref: number | string): Task | null {
  const text = String(ref);
  if (/^\d+$/.test(text)) {
    const id = Number(text);
    // Nothing is kept inside a transaction, and reading all tasks takes long.
    const tasks = db().inTransaction ? readTasks([id]) : keptTasks(readTasks);
    return tasks.find((task) => task.id === id) ?? null;
  }
  const key = text.toUpperCase();
  return keptTasks(readTasks).find((task) => task.key.toUpperCase() === key) ?? null;
}

export function createTask(input: TaskInput): Task {
  const columns = newTask(input, input.projectId ? getProject(input.projectId) : null);
  // Another server on the same folder may be giving out keys, too.
  const id = tx(() => {
    const place = {
      key: nextKey(columns.area_id as string | null),
      sort_order: nextSortOrder(input.projectId),
    };
    const id = insertRow("tasks", { ...columns, ...place });
    for (const subtask of newSubtasks(input)) insertRow("subtasks", { ...subtask, task_id: id });
    return id;
  });
  return getTask(id)!;
}

/** The number after the largest that the prefix has now: a deleted last task gives its number back. */
function nextKey(areaId: string | null): string {
  const area = areaId ? listAreas().find(({ id }) => id === areaId) : { key: "INB" };
  const prefix = area?.key ?? "TSK";
  const number = "CAST(substr(key, instr(key, '-') + 1) AS INTEGER)";
  return `${prefix}-${nextOf(number, "key LIKE ?", `${prefix}-%`)}`;
}

const nextSortOrder = (projectId: string | null = null) => nextOf("sort_order", "project_id IS ?", projectId);

/** One more than the largest. A transaction can't use the tasks kept in memory, and reading them all takes long. */
function nextOf(number: string, which: string, value: string | null): number {
  const { largest } = db().one<{ largest: number }>(
    `SELECT coalesce(max(${number}), 0) AS largest FROM tasks WHERE ${which}`,
    value,
  )!;
  return 1 + largest;
}

export function updateTask(taskId: number, patch: TaskPatch, seen?: TaskPatch): void {
  // A file that another program holds refuses the whole change, the folder too.
  tx(() => {
    if (seen) {
      // Finding its sub-tasks, too, would take longer than all else, and a new order changes many tasks at once.
      const [row] = taskRows("WHERE id = ?", taskId);
      checkSeen(row && taskOf(row, null, NONE), seen);
    }
    const undo = keepFolder(patch.folder, taskFolder("local", taskId), (folder) =>
      setTaskFolder("local", taskId, folder),
    );
    try {
      updateRow("tasks", taskId, taskChange(patch));
    } catch (failure) {
      undo();
      throw failure;
    }
  });
}

/** Takes everything with it that belongs to the task, and the files that no copy needs. */
export function deleteTask(taskId: number): void {
  const connection = db();
  const files = namedBy(connection, taskId);
  connection.run("DELETE FROM tasks WHERE id = ?", taskId);
  clearUpAfterTask("local", taskId, files.sessions, inNoCopy(files, taskId));
}

export function addSubtask(taskId: number, title: string): void {
  const sorts = getTask(taskId)?.subtasks.map((subtask) => subtask.sort) ?? [];
  insertRow("subtasks", { task_id: taskId, title: title.trim(), sort: 1 + Math.max(0, ...sorts) });
}

export function setSubtaskDone(subtaskId: number, done: boolean): void {
  updateRow("subtasks", subtaskId, { done });
}

export function deleteSubtask(subtaskId: number): void {
  db().run("DELETE FROM subtasks WHERE id = ?", subtaskId);
}

export function listEdges(): TaskEdge[] {
  return [...keptEdges(readEdges)];
}

const edgeRows = rowsOf(EDGES);
const readEdges = () => edgeRows("ORDER BY id");

export function createEdge(fromTaskId: number, toTaskId: number): TaskEdge | null {
  if (fromTaskId === toTaskId) return null;
  db().run(
    "INSERT INTO edges (from_task_id, to_task_id) VALUES (?, ?) ON CONFLICT DO NOTHING",
    fromTaskId,
    toTaskId,
  );
  const edges = keptEdges(readEdges);
  return edges.find((edge) => edge.fromTaskId === fromTaskId && edge.toTaskId === toTaskId) ?? null;
}

export function deleteEdge(edgeId: number): void {
  db().run("DELETE FROM edges WHERE id = ?", edgeId);
}

const taskRows = rowsOf(TASKS, { deviceId: "NULL" });
const subtaskRows = rowsOf(SUBTASKS);

function readTasks(ids?: number[]): Task[] {
  const only = (column: string) => (ids ? `WHERE ${column} ${IN_LIST}` : "");
  const list = ids ? [JSON.stringify(ids)] : [];

  const subtasks = new Map<number, Subtask[]>();
  for (const row of subtaskRows(`${only("task_id")} ORDER BY sort, id`, ...list)) {
    const others = subtasks.get(row.taskId);
    if (others) others.push(frozen(row));
    else subtasks.set(row.taskId, [frozen(row)]);
  }
  for (const list of subtasks.values()) frozen(list);

  // SQLite makes a text of its own for each row. Pages go through all tasks, and wait for each text that lies
  // somewhere else in memory.
  const texts = new Map<unknown, unknown>();
  const shared = <Text>(text: Text): Text => {
    if (!texts.has(text)) texts.set(text, text);
    return texts.get(text) as Text;
  };
  return taskRows(only("id"), ...list).map((row) => {
    row.areaId = shared(row.areaId);
    row.projectId = shared(row.projectId);
    row.status = shared(row.status);
    row.plannedDate = shared(row.plannedDate);
    row.dueDate = shared(row.dueDate);
    return frozen(taskOf(row, taskFolder("local", row.id), subtasks.get(row.id) ?? NONE));
  });
}

const NONE: never[] = frozen([]);
