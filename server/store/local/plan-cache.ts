import { taskFolder } from "../../device/bindings.ts";
import { deviceConfig } from "../../device/config.ts";
import type { Area, EventOccurrence, Project, Session, Task, TaskEdge } from "../../domain/types.ts";
import { processWide } from "../../process/process-wide.ts";
import { db } from "./db.ts";
import type { Connection } from "./sqlite.ts";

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
  sessions: Kept<Session> | null;
  /** The rows of the long tables that changed since they were read. */
  changed: { tasks: Set<unknown>; sessions: Set<unknown> };
  eventIds: EventIds | null;
  /** By their range of days. */
  occurrences: Map<string, readonly EventOccurrence[]> | null;
};

/** Folders come from this computer's configuration, which replaces a map of folders when one in it changes. */
type Kept<Row> = { rows: readonly Row[]; folders?: unknown };

/** Each session's events, up to the last one looked at. */
type EventIds = { bySession: Map<string, number[]>; last: number };

const MOST_RANGES = 30;
const MOST_OCCURRENCES = 3000;

const SHORT_TABLES = ["areas", "projects", "edges"] as const;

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
  table: (typeof SHORT_TABLES)[number],
  folders: unknown,
  read: () => Row[],
): readonly Row[] {
  const plan = current() as Record<typeof table, Kept<Row> | null> | null;
  if (!plan) return read();
  if (!plan[table] || plan[table].folders !== folders) plan[table] = { rows: read().map(frozen), folders };
  return plan[table].rows;
}

/** The activities of a range of days: to work out when weekly ones fall takes longer than to read them. */
export function keptOccurrences(range: string, read: () => EventOccurrence[]): readonly EventOccurrence[] {
  const plan = current();
  if (!plan) return read();
  plan.occurrences ??= new Map();
  const known = plan.occurrences.get(range);
  if (known) return known;
  const found = read().map(frozen);
  // A week years ahead is planned from today on: those years would soon fill the memory.
  if (found.length > MOST_OCCURRENCES) return found;
  // Each day has its own ranges, and so has each week that someone leafs through.
  if (plan.occurrences.size === MOST_RANGES) plan.occurrences.clear();
  plan.occurrences.set(range, found);
  return found;
}

/** `read` needn't order the records. */
export function keptTasks(read: (ids?: Task["id"][]) => Task[]): readonly Task[] {
  const byOrder = (a: Task, b: Task) => a.sortOrder - b.sortOrder || a.id - b.id;
  const folders = deviceConfig().taskFolders;
  const tasks = keptByRow("tasks", read, byOrder, folders);
  if (tasks.folders !== folders) Object.assign(tasks, { rows: tasks.rows.map(withFolder), folders });
  return tasks.rows;
}

/** Newest first. `read` needn't order the records. */
export function keptSessions(read: (ids?: Session["id"][]) => Session[]): readonly Session[] {
  const newestFirst = (a: Session, b: Session) =>
    a.startedAt === b.startedAt ? (a.id < b.id ? -1 : 1) : a.startedAt > b.startedAt ? -1 : 1;
  return keptByRow("sessions", read, newestFirst).rows;
}

/** Of a table that grows long, only the changed rows are read again. */
function keptByRow<Row extends { id: number | string }>(
  table: "tasks" | "sessions",
  read: (ids?: Row["id"][]) => Row[],
  order: (a: Row, b: Row) => number,
  folders?: unknown,
): Kept<Row> {
  const plan = current() as (Record<typeof table, Kept<Row> | null> & Pick<Plan, "changed">) | null;
  if (!plan) return { rows: read().sort(order), folders };
  const changed = plan.changed[table] as Set<Row["id"]>;
  if (!plan[table]) {
    plan[table] = { rows: read().sort(order), folders };
  } else if (changed.size > 0) {
    const unchanged = plan[table].rows.filter((row) => !changed.has(row.id));
    plan[table].rows = [...unchanged, ...read([...changed])].sort(order);
  }
  changed.clear();
  return plan[table];
}

/**
 * The events of the sessions, by their ids; null inside a transaction. The file has no index that leads to them,
 * and reading all events for those of one session would take longer with every session.
 */
export function keptEventIds(sessionIds: string[]): number[] | null {
  const plan = current();
  if (!plan) return null;
  plan.eventIds ??= { bySession: new Map(), last: 0 };
  const { bySession } = plan.eventIds;
  const added = plan.connection.all<{ id: number; sessionId: string }>(
    "SELECT id, session_id AS sessionId FROM session_events WHERE id > ? ORDER BY id",
    plan.eventIds.last,
  );
  for (const { id, sessionId } of added) {
    const ids = bySession.get(sessionId);
    if (ids) ids.push(id);
    else bySession.set(sessionId, [id]);
    plan.eventIds.last = id;
  }
  return sessionIds.flatMap((id) => bySession.get(id) ?? []);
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

const NOTHING_KEPT = {
  areas: null,
  projects: null,
  edges: null,
  tasks: null,
  sessions: null,
  eventIds: null,
  occurrences: null,
};

function watched(connection: Connection): Plan {
  const changed = { tasks: new Set(), sessions: new Set() };
  const plan: Plan = { connection, version: 0, ...NOTHING_KEPT, changed };
  connection.define("forget", (kept: keyof typeof NOTHING_KEPT) => {
    plan[kept] = null;
  });
  connection.define("task_changed", (id: number) => {
    changed.tasks.add(id);
  });
  connection.define("session_changed", (id: string) => {
    changed.sessions.add(id);
  });
  for (const event of ["INSERT", "UPDATE", "DELETE"]) {
    const row = event === "DELETE" ? "OLD" : "NEW";
    const calls: Record<string, string> = {
      ...Object.fromEntries(SHORT_TABLES.map((table) => [table, `forget('${table}')`])),
      events: "forget('occurrences')",
      tasks: `task_changed(${row}.id)`,
      subtasks: `task_changed(${row}.task_id)`,
      sessions: `session_changed(${row}.id)`,
    };
    // New events are found by their ids, which only grow while none is deleted.
    if (event === "DELETE") calls.session_events = "forget('eventIds')";
    for (const [table, call] of Object.entries(calls)) {
      connection.exec(
        `CREATE TEMP TRIGGER ${table}_${event} AFTER ${event} ON main.${table} BEGIN SELECT ${call}; END`,
      );
    }
  }
  return plan;
}
