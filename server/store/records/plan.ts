import type { Columns } from "./table.ts";

/** A whole plan as plain rows, whose ids hold within it: it comes from elsewhere and gets others where it is stored. */

/** Each behind those that its rows name. */
export const PLAN_TABLES = [
  "areas",
  "projects",
  "events",
  "tasks",
  "subtasks",
  "edges",
  "sessions",
  "session_events",
  "reports",
  "attachments",
] as const;

/** Files from before the first release that had them lack these. */
export const LATER_TABLES: readonly string[] = ["reports", "attachments"] satisfies PlanTable[];

/** The column that their rows are read by. */
export const ORDER: Record<PlanTable, string> = {
  areas: "sort",
  projects: "sort",
  events: "id",
  tasks: "id",
  subtasks: "id",
  edges: "id",
  sessions: "started_at",
  session_events: "id",
  reports: "id",
  attachments: "created_at",
};

export type PlanTable = (typeof PLAN_TABLES)[number];

export type PlanRows = Record<PlanTable, Columns[]>;

export type Id = string | number;

/** The ids that rows get, by those that they had. */
export type NewIds = Record<PlanTable, Map<unknown, Id>>;

const forAll = <T>(make: () => T) =>
  Object.fromEntries(PLAN_TABLES.map((table) => [table, make()])) as Record<PlanTable, T>;

export const noRows = (): PlanRows => forAll(() => []);
export const noIds = (): NewIds => forAll(() => new Map());

type References = { [Table in PlanTable]?: Record<string, PlanTable> };

/** What a row belongs to: it doesn't stay without. */
const OWNERS: References = {
  projects: { area_id: "areas" },
  subtasks: { task_id: "tasks" },
  edges: { from_task_id: "tasks", to_task_id: "tasks" },
  sessions: { task_id: "tasks" },
  session_events: { session_id: "sessions" },
  reports: { session_id: "sessions", task_id: "tasks" },
  attachments: { task_id: "tasks" },
};

/** What it names besides. The projects that others start after are left to `chainsOf`. */
const NAMED: References = {
  events: { area_id: "areas" },
  tasks: { area_id: "areas", project_id: "projects", related_project_id: "projects" },
  attachments: { session_id: "sessions", report_id: "reports" },
};

/** The table's rows, as they name others by their new ids. Those whose owner got none are left out. */
export function relinked(plan: PlanRows, table: PlanTable, ids: NewIds): Columns[] {
  const owners = Object.entries(OWNERS[table] ?? {});
  const named = Object.entries(NAMED[table] ?? {});
  return plan[table].flatMap((row) => {
    if (owners.some(([column, owner]) => !ids[owner].has(row[column]))) return [];
    if (table === "edges" && row.from_task_id === row.to_task_id) return [];
    const names = [...owners, ...named].map(([column, of]) => [column, ids[of].get(row[column]) ?? null]);
    return [{ ...row, ...Object.fromEntries(names) }];
  });
}

/** Which project starts after which, by their new ids: the later one first. */
export const chainsOf = ({ projects }: PlanRows, { projects: ids }: NewIds): [Id, Id][] =>
  projects.flatMap(({ id, after_project_id: after }) => {
    const pair = [ids.get(id), ids.get(after)];
    return id !== after && pair.every((id) => id !== undefined) ? [pair as [Id, Id]] : [];
  });
