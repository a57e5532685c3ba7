import { forgetTask, setTaskFolder, taskFolder } from "../../device/config.ts";
import { removeDiffFiles } from "../../device/diffs.ts";
import { removeImageFiles } from "../../device/images.ts";
import { forgetSessionFiles } from "../../device/session-files.ts";
import { SURFACE_LABEL } from "../../domain/agents.ts";
import { nowStamp } from "../../domain/dates.ts";
import { diffOf } from "../../domain/diffs.ts";
import { readJson } from "../../domain/json.ts";
import { checkedModelSelection, modelSelectionOf } from "../../domain/models.ts";
import { cleanNeeds } from "../../domain/needs.ts";
import { repeatOf } from "../../domain/repeat.ts";
import { cleanDoneWhen } from "../../domain/tasks.ts";
import { strings } from "../../domain/text.ts";
import type { Subtask, Task, TaskEdge } from "../../domain/types.ts";
import type { TaskFilter, TaskInput, TaskPatch } from "../contract.ts";
import { listAreas } from "./areas.ts";
import { IN_LIST, pickColumns, updateRow } from "./core.ts";
import { db, tx } from "./db.ts";
import { frozen, keptEdges, keptTasks } from "./plan-cache.ts";
import { getProject } from "./projects.ts";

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
  const project = input.projectId ? getProject(input.projectId) : null;
  const areaId = input.areaId ?? project?.areaId ?? null;
  const projectId = input.projectId ?? null;
  const agent = input.agent ?? project?.agent ?? null;
  const stamp = nowStamp();
  // Another server on the same folder may be giving out keys, too.
  const id = tx(() => {
    const id = db().insert("tasks", {
      key: nextKey(areaId),
      area_id: areaId,
      project_id: projectId,
      title: input.title.trim(),
      description: input.description ?? "",
      status: input.status ?? "todo",
      priority: input.priority ?? 0,
      due_date: input.dueDate ?? null,
      planned_date: input.plannedDate ?? null,
      planned_time: input.plannedDate ? (input.plannedTime ?? null) : null,
      estimate_min: input.estimateMin ?? 60,
      labels: JSON.stringify(input.labels ?? []),
      done_when: JSON.stringify(cleanDoneWhen(input.doneWhen ?? [])),
      needs: JSON.stringify(cleanNeeds(input.needs ?? [])),
      agent,
      run_in: agent === "human" ? null : (input.runIn ?? null),
      sort_order: nextSortOrder(projectId),
      created_at: stamp,
      updated_at: stamp,
      model_settings: JSON.stringify(checkedModelSelection(input.modelSettings)),
      related_project_id: input.relatedProjectId ?? null,
      repeat: input.repeat ?? null,
    });
    const titles = (input.subtasks ?? []).map((title) => title.trim()).filter(Boolean);
    for (const [index, title] of titles.entries()) {
      db().insert("subtasks", { task_id: id, title, sort: index + 1 });
    }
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

const nextSortOrder = (projectId: string | null) => nextOf("sort_order", "project_id IS ?", projectId);

/** One more than the largest. A transaction can't use the tasks kept in memory, and reading them all takes long. */
function nextOf(number: string, which: string, value: string | null): number {
  const { largest } = db().one<{ largest: number }>(
    `SELECT coalesce(max(${number}), 0) AS largest FROM tasks WHERE ${which}`,
    value,
  )!;
  return 1 + largest;
}

export function updateTask(taskId: number, patch: TaskPatch): void {
  if (patch.folder !== undefined) {
    const problem = setTaskFolder("local", taskId, patch.folder);
    if (problem) throw new Error(`Can't use the folder ${patch.folder}: ${problem}`);
  }
  const columns = pickColumns(patch, {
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
    reminder: "reminder",
    agent: "agent",
    runIn: "run_in",
    sortOrder: "sort_order",
  });
  if (patch.plannedDate === null) columns.planned_time = null;
  if (patch.modelSettings !== undefined) {
    columns.model_settings = JSON.stringify(checkedModelSelection(patch.modelSettings));
  }
  if (patch.labels) columns.labels = JSON.stringify(patch.labels);
  if (patch.doneWhen) columns.done_when = JSON.stringify(cleanDoneWhen(patch.doneWhen));
  if (patch.needs) columns.needs = JSON.stringify(cleanNeeds(patch.needs));
  if (patch.status) columns.completed_at = patch.status === "done" ? nowStamp() : null;
  if (Object.keys(columns).length === 0) return;
  updateRow("tasks", taskId, { ...columns, updated_at: nowStamp() });
}

/** Takes everything with it that belongs to the task, its files too. */
export function deleteTask(taskId: number): void {
  const connection = db();
  const images = connection.all<{ file: string }>("SELECT file FROM attachments WHERE task_id = ?", taskId);
  const sessions = connection.all<{ id: string }>("SELECT id FROM sessions WHERE task_id = ?", taskId);
  const reports = connection.all<{ diff: string | null }>(
    "SELECT diff FROM reports WHERE task_id = ?",
    taskId,
  );
  const patches = reports
    .map((report) => diffOf(report.diff)?.patchId)
    .filter((id) => typeof id === "string");

  connection.run("DELETE FROM tasks WHERE id = ?", taskId);
  removeImageFiles(images.map((image) => image.file));
  const sessionIds = sessions.map((session) => session.id);
  removeDiffFiles(sessionIds, patches);
  forgetSessionFiles(sessionIds);
  forgetTask("local", taskId);
}

export function addSubtask(taskId: number, title: string): void {
  const sorts = getTask(taskId)?.subtasks.map((subtask) => subtask.sort) ?? [];
  db().insert("subtasks", { task_id: taskId, title: title.trim(), sort: 1 + Math.max(0, ...sorts) });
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

function readEdges(): TaskEdge[] {
  return db().all("SELECT id, from_task_id AS fromTaskId, to_task_id AS toTaskId FROM edges ORDER BY id");
}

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

type TaskRow = Omit<
  Task,
  "labels" | "doneWhen" | "needs" | "subtasks" | "deviceId" | "folder" | "modelSettings"
> & {
  labels: string;
  doneWhen: string;
  needs: string;
  modelSettings: string | null;
};

function readTasks(ids?: number[]): Task[] {
  const connection = db();
  const only = (column: string) => (ids ? `WHERE ${column} ${IN_LIST}` : "");
  const list = ids ? [JSON.stringify(ids)] : [];

  const subtasks = new Map<number, Subtask[]>();
  const subtaskRows = connection.all<Omit<Subtask, "done"> & { done: number }>(
    `SELECT id, task_id AS taskId, title, done, sort FROM subtasks ${only("task_id")} ORDER BY sort, id`,
    ...list,
  );
  for (const row of subtaskRows) {
    const subtask = frozen({ ...row, done: row.done === 1 });
    const others = subtasks.get(row.taskId);
    if (others) others.push(subtask);
    else subtasks.set(row.taskId, [subtask]);
  }

  const taskRows = connection.all<TaskRow>(
    `SELECT id, key, area_id AS areaId, project_id AS projectId, title, description, status, priority,
      due_date AS dueDate, planned_date AS plannedDate, planned_time AS plannedTime, estimate_min AS estimateMin,
      related_project_id AS relatedProjectId, repeat, labels, done_when AS doneWhen, needs, reminder, agent,
      run_in AS runIn, model_settings AS modelSettings, sort_order AS sortOrder, created_at AS createdAt,
      updated_at AS updatedAt, completed_at AS completedAt
    FROM tasks ${only("id")}`,
    ...list,
  );
  for (const list of subtasks.values()) frozen(list);
  // SQLite makes a text of its own for each row. Pages go through all tasks, and wait for each text that lies
  // somewhere else in memory.
  const texts = new Map<unknown, unknown>();
  const shared = <Text>(text: Text): Text => {
    if (!texts.has(text)) texts.set(text, text);
    return texts.get(text) as Text;
  };
  return taskRows.map((row) =>
    frozen({
      ...row,
      areaId: shared(row.areaId),
      projectId: shared(row.projectId),
      status: shared(row.status),
      plannedDate: shared(row.plannedDate),
      dueDate: shared(row.dueDate),
      description: row.description ?? "",
      plannedTime: row.plannedDate && row.plannedTime,
      repeat: repeatOf(row.repeat),
      labels: textList(row.labels),
      doneWhen: textList(row.doneWhen),
      needs: textList(row.needs, cleanNeeds),
      runIn: row.runIn && Object.hasOwn(SURFACE_LABEL, row.runIn) ? row.runIn : null,
      deviceId: null,
      folder: taskFolder("local", row.id),
      modelSettings: modelSelectionOf(readJson(row.modelSettings)),
      subtasks: subtasks.get(row.id) ?? NONE,
    }),
  );
}

const NONE: never[] = frozen([]);

/** Most lists are empty, and there are tens of thousands. */
function textList(json: string, clean = (list: string[]) => list): string[] {
  return json === "[]" ? NONE : frozen(clean(strings(readJson(json))));
}
