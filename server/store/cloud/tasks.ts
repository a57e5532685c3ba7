import { activeDevice } from "../../account/connection.ts";
import { setTaskFolder, taskFolder } from "../../device/bindings.ts";
import { addDaysStr, toDateStr } from "../../domain/dates.ts";
import { diffOf } from "../../domain/diffs.ts";
import type { Outcome, Task } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import type { StoreFacade } from "../contract.ts";
import { clearUpAfterTask, keepFolder } from "../on-this-computer.ts";
import { type Columns, isEmpty, pickColumns } from "../records/table.ts";
import { EDGES, newSubtasks, newTask, SUBTASKS, TASKS, taskChange, taskOf } from "../records/task.ts";
import {
  checkComputer,
  cloudClient,
  inChunks,
  isUuid,
  largest,
  mustSucceed,
  recordOf,
  rowOf,
  rowsOf,
} from "./frame.ts";
import { allPages } from "./lists.ts";
import { getProject } from "./projects.ts";
import { type Changes, removeRow } from "./together.ts";

const WITH_SUBTASKS = "*, subtasks(*)";

function taskIn(row: Columns): Task {
  const task = recordOf(TASKS, row);
  const subtasks = (row.subtasks as Columns[])
    .map((subtask) => recordOf(SUBTASKS, subtask))
    .sort((a, b) => a.sort - b.sort || a.id - b.id);
  return taskOf(task, MODE === "desktop" ? taskFolder("cloud", task.id) : null, subtasks);
}

/** Null is a place of its own: outside of all areas, or all projects. */
const isPlace = (id: string | null | undefined) => !id || isUuid(id);

export const listTasks: StoreFacade["listTasks"] = async ({ ids, areaId, projectId } = {}) => {
  if (!isPlace(areaId) || !isPlace(projectId) || ids?.length === 0) return [];
  const cloud = await cloudClient();
  const byPlace = (a: Task, b: Task) => a.sortOrder - b.sortOrder || a.id - b.id;
  if (!ids && areaId === undefined && projectId === undefined) {
    // Joined here: the database would join and sort the whole plan anew for each page.
    const [tasks, subtasks] = await Promise.all(
      ["tasks", "subtasks"].map((table) => allPages(() => cloud.from(table).select().order("id"))),
    );
    const byTask = Map.groupBy(subtasks!, ({ task_id: id }) => id);
    return tasks!.map((row) => taskIn({ ...row, subtasks: byTask.get(row.id) ?? [] })).sort(byPlace);
  }
  const read = (chunk?: number[]) =>
    allPages(() => {
      let tasks = cloud.from("tasks").select(WITH_SUBTASKS);
      if (chunk) tasks = tasks.in("id", chunk);
      for (const [column, id] of Object.entries({ area_id: areaId, project_id: projectId })) {
        if (id !== undefined) tasks = id === null ? tasks.is(column, null) : tasks.eq(column, id);
      }
      return tasks.order("id");
    });
  return (await (ids ? inChunks(ids, read) : read())).map(taskIn).sort(byPlace);
};

/** Takes an id, also as a text of digits, or a key in any case. */
export const getTask: StoreFacade["getTask"] = async (ref) => {
  const isId = /^\d+$/.test(String(ref));
  if (isId && !Number.isSafeInteger(Number(ref))) return null;
  const cloud = await cloudClient();
  const tasks = cloud.from("tasks").select(WITH_SUBTASKS);
  const task = isId ? tasks.eq("id", Number(ref)) : tasks.eq("key", String(ref).toUpperCase());
  const row = await rowOf(task.maybeSingle());
  return row && taskIn(row);
};

function checkRelated(projectId: string | null | undefined): void {
  if (projectId != null && !isUuid(projectId)) throw new Error("Unknown project");
}

/** Counted on by those that come after it in the same change. */
const lastPlace = async (column: string, others: Parameters<typeof largest>[1]) => ({
  last: await largest(column, others),
});

export const changes = {
  async createTask(shared, input) {
    checkComputer(input.deviceId);
    checkRelated(input.relatedProjectId);
    const projectId = input.projectId ?? null;
    const cloud = await cloudClient();
    const tasks = cloud.from("tasks").select("sort_order");
    const others = projectId ? tasks.eq("project_id", projectId) : tasks.is("project_id", null);
    const [project, place] = await Promise.all([
      shared(`project ${projectId}`, async () => projectId && getProject(projectId)),
      shared(`tasks of ${projectId}`, () => lastPlace("sort_order", others)),
    ]);
    place.last += 1;
    // The database gives it its key.
    const add = { ...newTask(input, project || null), key: "", sort_order: place.last };
    const subtasks = newSubtasks(input).map(
      (add) => ({ table: "subtasks", add, of: { task_id: 0 }, whole: true }) as const,
    );
    return {
      steps: [{ table: "tasks", add, whole: true }, ...subtasks],
      answer: ([[task], ...subtasks]) => taskIn({ ...task, subtasks: subtasks.flat() }),
    };
  },

  async updateTask(_shared, taskId, patch, seen) {
    checkComputer(patch.deviceId);
    checkRelated(patch.relatedProjectId);
    const set = taskChange(patch);
    const where = { id: taskId, ...pickColumns(seen ?? {}, TASKS.columns) };
    return {
      steps: isEmpty(set) ? [] : [{ table: "tasks", set, where, ...(seen && { must: true }) }],
      here: () =>
        keepFolder(patch.folder, taskFolder("cloud", taskId), (folder) =>
          setTaskFolder("cloud", taskId, folder),
        ),
    };
  },

  async addSubtask(shared, taskId, title) {
    const cloud = await cloudClient();
    const others = cloud.from("subtasks").select("sort").eq("task_id", taskId);
    const place = await shared(`subtasks of ${taskId}`, () => lastPlace("sort", others));
    place.last += 1;
    const add = { task_id: taskId, title: title.trim(), sort: place.last };
    return { steps: [{ table: "subtasks", add }] };
  },

  setSubtaskDone: async (_shared, id, done) => ({
    steps: [{ table: "subtasks", set: { done }, where: { id }, must: true }],
  }),

  deleteSubtask: async (_shared, id) => ({ steps: [{ table: "subtasks", remove: { id } }] }),
} satisfies Partial<Changes>;

/** Takes everything with it that belongs to the task, and the files on this computer that no copy needs. */
export const deleteTask: StoreFacade["deleteTask"] = async (taskId) => {
  if (MODE === "web") return removeRow("tasks", taskId);
  const cloud = await cloudClient();
  const of = (table: string, columns: string) => cloud.from(table).select(columns).eq("task_id", taskId);
  const imagesHere = async () => {
    const { deviceId } = await activeDevice();
    const stored = of("attachments", "file, created_at");
    // Those from before this computer had an id name none.
    return rowsOf(deviceId ? stored.eq("device_id", deviceId) : stored.is("device_id", null));
  };
  const [copied, images, sessions, reports] = await Promise.all([
    dayAfterCopies(),
    imagesHere(),
    rowsOf(of("sessions", "id, started_at")),
    rowsOf(of("reports", "diff, created_at")),
  ]);
  await removeRow("tasks", taskId);
  const isInNoCopy = (row: Columns) => String(row.created_at ?? row.started_at) > copied;
  const ids = (rows: Columns[]) => rows.map(({ id }) => String(id));
  clearUpAfterTask("cloud", taskId, ids(sessions), {
    images: images.filter(isInNoCopy).map(({ file }) => String(file)),
    sessions: ids(sessions.filter(isInNoCopy)),
    patches: reports.filter(isInNoCopy).flatMap(({ diff }) => diffOf(diff)?.patchId ?? []),
  });
};

/**
 * Nobody here knows what the account's copies name, but nothing that came after the newest. The day between is for
 * clocks that differ.
 */
async function dayAfterCopies(): Promise<string> {
  const cloud = await cloudClient();
  const copies = cloud.from("account_copies").select("created_at").gt("tasks", 0);
  const [newest] = await rowsOf(copies.order("created_at", { ascending: false }).limit(1));
  return newest ? addDaysStr(toDateStr(new Date(String(newest.created_at))), 2) : "";
}

const EDGE = Object.values(EDGES.columns).join();

export const listEdges: StoreFacade["listEdges"] = async () => {
  const cloud = await cloudClient();
  const rows = await allPages(() => cloud.from("edges").select(EDGE).order("id"));
  return rows.map((row) => recordOf(EDGES, row));
};

export const createEdge: StoreFacade["createEdge"] = async (fromTaskId, toTaskId) => {
  if (fromTaskId === toTaskId) return null;
  const cloud = await cloudClient();
  const pair = { from_task_id: fromTaskId, to_task_id: toTaskId };
  const options = { onConflict: Object.keys(pair).join(), ignoreDuplicates: true };
  await mustSucceed(cloud.from("edges").upsert(pair, options));
  const row = await rowOf(cloud.from("edges").select(EDGE).match(pair).maybeSingle());
  return row && recordOf(EDGES, row);
};

export const deleteEdge: StoreFacade["deleteEdge"] = (edgeId) => removeRow("edges", edgeId);

/** The tasks that their newest session handed back unfinished, with what it said. */
export const heldOutcomes: StoreFacade["heldOutcomes"] = async () => {
  const cloud = await cloudClient();
  const unfinished = await allPages(() =>
    cloud.from("reports").select("id, task_id").neq("outcome", "done").order("id"),
  );
  const taskIds = [...new Set(unfinished.map(({ task_id: id }) => Number(id)))];
  const newestOf = async (table: string, columns: string, first: string) => {
    const rows = await inChunks(taskIds, (chunk) =>
      allPages(() =>
        cloud.from(table).select(columns).in("task_id", chunk).order(first, { ascending: false }).order("id"),
      ),
    );
    return Map.groupBy(rows, (row) => Number(row.task_id));
  };
  const [reports, sessions] = await Promise.all([
    newestOf("reports", "id, task_id, outcome, session_id", "id"),
    newestOf("sessions", "id, task_id, started_at", "started_at"),
  ]);
  const held = new Map<number, Outcome>();
  for (const [taskId, [report]] of reports) {
    const isNewest = report!.session_id === sessions.get(taskId)?.[0]?.id;
    if (isNewest && report!.outcome !== "done") held.set(taskId, report!.outcome as Outcome);
  }
  return held;
};
