import { deviceConfig, taskFolder } from "../../device/config.ts";
import { processWide } from "../../device/process-wide.ts";
import type { Area, Project, Task, TaskEdge } from "../../domain/types.ts";
import { db } from "../db.ts";
import type { Connection } from "../sqlite.ts";

/**
 * Every page wants the whole plan, so it is kept in memory. Triggers tell which rows this process changed since,
 * and SQLite tells when another process wrote. The records are handed out as they are kept: nobody may change one.
 */
type Plan = {
  connection: Connection;
  /** Differs once another connection has written. */
  version: number;
  areas: Kept<Area> | null;
  projects: Kept<Project> | null;
  edges: Kept<TaskEdge> | null;
  tasks: Kept<Task> | null;
  changedTasks: Set<number>;
};

/** Folders come from this computer's configuration, which replaces a map of folders when one in it changes. */
type Kept<Row> = { rows: readonly Row[]; folders?: unknown };

const SMALL_TABLES = ["areas", "projects", "edges"] as const;

export function keptAreas(read: () => Area[]): readonly Area[] {
  return kept("areas", deviceConfig().areaFolders, read);
}

export function keptProjects(read: () => Project[]): readonly Project[] {
  return kept("projects", deviceConfig().folders, read);
}

export function keptEdges(read: () => TaskEdge[]): readonly TaskEdge[] {
  return kept("edges", undefined, read);
}

function kept<Row extends object>(
  table: (typeof SMALL_TABLES)[number],
  folders: unknown,
  read: () => Row[],
): readonly Row[] {
  const plan = current() as Record<typeof table, Kept<Row> | null> | null;
  if (!plan) return read();
  if (!plan[table] || plan[table].folders !== folders) plan[table] = { rows: read().map(frozen), folders };
  return plan[table].rows;
}

/** Of the tasks, which can be many, only the changed ones are read again. `read` needn't order them. */
export function keptTasks(read: (ids?: number[]) => Task[]): readonly Task[] {
  const plan = current();
  if (!plan) return read().sort(byOrder);
  const folders = deviceConfig().taskFolders;
  if (!plan.tasks) {
    plan.tasks = { rows: read().sort(byOrder), folders };
  } else if (plan.changedTasks.size > 0) {
    const unchanged = plan.tasks.rows.filter((task) => !plan.changedTasks.has(task.id));
    plan.tasks.rows = [...unchanged, ...read([...plan.changedTasks])].sort(byOrder);
  }
  plan.changedTasks.clear();
  if (plan.tasks.folders !== folders) plan.tasks = { rows: plan.tasks.rows.map(withFolder), folders };
  return plan.tasks.rows;
}

function byOrder(a: Task, b: Task): number {
  return a.sortOrder - b.sortOrder || a.id - b.id;
}

function withFolder(task: Task): Task {
  const folder = taskFolder("local", task.id);
  return folder === task.folder ? task : frozen({ ...task, folder });
}

/** A caller that changes a kept record fails, rather than changing what everyone else reads. */
export function frozen<T extends object>(value: T): T {
  return Object.freeze(value) as T;
}

const held = processWide("local-plan", () => ({ plan: null as Plan | null }));

/** Null inside a transaction: what is read there may be undone. */
function current(): Plan | null {
  const connection = db();
  if (connection.inTransaction) return null;
  if (held.plan?.connection !== connection) held.plan = watched(connection);
  const { data_version: version } = connection.one<{ data_version: number }>("PRAGMA data_version")!;
  if (held.plan.version !== version) Object.assign(held.plan, NOTHING_KEPT, { version });
  return held.plan;
}

const NOTHING_KEPT = { areas: null, projects: null, edges: null, tasks: null };

function watched(connection: Connection): Plan {
  const plan: Plan = { connection, version: 0, ...NOTHING_KEPT, changedTasks: new Set() };
  connection.define("table_changed", (table: (typeof SMALL_TABLES)[number]) => {
    plan[table] = null;
  });
  connection.define("task_changed", (id: number) => {
    plan.changedTasks.add(id);
  });
  for (const event of ["INSERT", "UPDATE", "DELETE"]) {
    const row = event === "DELETE" ? "OLD" : "NEW";
    const calls = {
      ...Object.fromEntries(SMALL_TABLES.map((table) => [table, `table_changed('${table}')`])),
      tasks: `task_changed(${row}.id)`,
      subtasks: `task_changed(${row}.task_id)`,
    };
    for (const [table, call] of Object.entries(calls)) {
      connection.exec(
        `CREATE TEMP TRIGGER ${table}_${event} AFTER ${event} ON main.${table} BEGIN SELECT ${call}; END`,
      );
    }
  }
  return plan;
}
