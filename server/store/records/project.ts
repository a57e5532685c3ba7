import { repoIdentity } from "../../device/repository.ts";
import { codexEnvProblem } from "../../domain/agents.ts";
import { todayStr } from "../../domain/dates.ts";
import { repoOf } from "../../domain/repo-form.ts";
import type { Project } from "../../domain/types.ts";
import type { ProjectInput, ProjectPatch } from "../contract.ts";
import { type Columns, pickColumns, type Table } from "./table.ts";

/** What a caller may give. */
const GIVEN = {
  areaId: "area_id",
  name: "name",
  color: "color",
  startDate: "start_date",
  targetDate: "target_date",
  deviceId: "device_id",
  codexEnv: "codex_env",
  agent: "agent",
  afterProjectId: "after_project_id",
  sort: "sort",
} satisfies Record<keyof Omit<ProjectPatch, "folder">, string>;

type ProjectRow = Omit<Project, "folder">;

export const PROJECTS: Table<ProjectRow> = {
  name: "projects",
  columns: { id: "id", ...GIVEN, repo: "repo" },
  forms: {},
};

export const projectOf = (row: ProjectRow, folder: string | null): Project => ({
  ...row,
  folder,
  repo: repoOf(row.repo),
});

/** Its place among the others is the store's matter. */
export const newProject = (input: ProjectInput): Columns => ({
  ...pickColumns({ ...input, name: input.name.trim() }, GIVEN),
  start_date: todayStr(),
  repo: input.folder ? repoIdentity(input.folder) : null,
});

export function projectChange(patch: ProjectPatch): Columns {
  const columns = pickColumns(patch, GIVEN);
  if (patch.codexEnv !== undefined) {
    const codexEnv = patch.codexEnv?.trim() || null;
    const problem = codexEnv && codexEnvProblem(codexEnv);
    if (problem) throw new Error(problem);
    columns.codex_env = codexEnv;
  }
  const repo = patch.folder && repoIdentity(patch.folder);
  if (repo) columns.repo = repo;
  return columns;
}
