import { forgetProject, projectFolder, setProjectFolder } from "../../device/config.ts";
import { repoIdentity } from "../../device/repository.ts";
import { codexEnvProblem } from "../../domain/agents.ts";
import { nowStamp, todayStr } from "../../domain/dates.ts";
import { withEarlierProjects } from "../../domain/order.ts";
import { repoOf } from "../../domain/repo-form.ts";
import type { Project } from "../../domain/types.ts";
import type { ProjectInput, ProjectPatch } from "../contract.ts";
import { pickColumns, slugId, updateRow } from "./core.ts";
import { db, tx } from "./db.ts";
import { keptProjects } from "./plan-cache.ts";

export function listProjects(): Project[] {
  return [...keptProjects(readProjects)];
}

function readProjects(): Project[] {
  return db()
    .all<Project>(
      `SELECT id, area_id AS areaId, name, color, start_date AS startDate, target_date AS targetDate,
        codex_env AS codexEnv, repo, agent, after_project_id AS afterProjectId, sort
      FROM projects ORDER BY sort, rowid`,
    )
    .map((row) => ({ ...row, folder: projectFolder(row.id), deviceId: null, repo: repoOf(row.repo) }));
}

export function getProject(projectId: string): Project | null {
  return keptProjects(readProjects).find((project) => project.id === projectId) ?? null;
}

export function createProject(input: ProjectInput): Project {
  const projects = keptProjects(readProjects);
  const id = slugId(input.name, "project", (slug) => projects.some((project) => project.id === slug));
  db().insert("projects", {
    id,
    area_id: input.areaId,
    name: input.name.trim(),
    start_date: todayStr(),
    target_date: input.targetDate ?? null,
    agent: input.agent ?? null,
    sort: Math.max(0, ...projects.map((project) => project.sort)) + 1,
    color: input.color ?? null,
    repo: input.folder ? repoIdentity(input.folder) : null,
  });
  if (input.folder) setProjectFolder(id, input.folder);
  return getProject(id)!;
}

export function updateProject(projectId: string, patch: ProjectPatch): void {
  if (patch.folder !== undefined) {
    const problem = setProjectFolder(projectId, patch.folder);
    if (problem) throw new Error(`Can't use the folder ${patch.folder}: ${problem}`);
  }
  const codexEnv = patch.codexEnv?.trim() || null;
  const problem = codexEnv && codexEnvProblem(codexEnv);
  if (problem) throw new Error(problem);

  const columns = pickColumns(patch, {
    areaId: "area_id",
    name: "name",
    color: "color",
    startDate: "start_date",
    targetDate: "target_date",
    agent: "agent",
    afterProjectId: "after_project_id",
    sort: "sort",
  });
  if (patch.codexEnv !== undefined) columns.codex_env = codexEnv;
  const repo = patch.folder && repoIdentity(patch.folder);
  if (repo) columns.repo = repo;
  tx(() => {
    updateRow("projects", projectId, columns);
    if (patch.areaId) db().run("UPDATE tasks SET area_id = ? WHERE project_id = ?", patch.areaId, projectId);
  });
}

/** Its tasks stay in their area. */
export function deleteProject(projectId: string): void {
  tx(() => {
    const connection = db();
    connection.run("UPDATE projects SET after_project_id = NULL WHERE after_project_id = ?", projectId);
    connection.run("UPDATE tasks SET project_id = NULL WHERE project_id = ?", projectId);
    connection.run("UPDATE tasks SET related_project_id = NULL WHERE related_project_id = ?", projectId);
    connection.run("DELETE FROM projects WHERE id = ?", projectId);
  });
  forgetProject(projectId);
}

export function setProjectRepo(projectId: string, repo: string | null): void {
  const identity = repoOf(repo);
  if (identity) updateRow("projects", projectId, { repo: identity });
}

/** Moves all of the first project into the second, behind its tasks. Folders are the caller's matter. */
export function mergeProject(fromId: string, intoId: string): void {
  const into = getProject(intoId);
  if (!into || !getProject(fromId) || fromId === intoId) return;
  tx(() => {
    const connection = db();
    connection.run(
      `UPDATE tasks SET project_id = ?, area_id = ?, updated_at = ?,
        sort_order = sort_order + (SELECT coalesce(max(sort_order), 0) FROM tasks WHERE project_id = ?)
      WHERE project_id = ?`,
      intoId,
      into.areaId,
      nowStamp(),
      intoId,
      fromId,
    );
    connection.run("UPDATE tasks SET related_project_id = ? WHERE related_project_id = ?", intoId, fromId);
    // What started after the first starts after the second from now on, which must not wait for itself.
    if (withEarlierProjects(listProjects(), intoId).has(fromId)) {
      updateRow("projects", intoId, { after_project_id: null });
    }
    connection.run("UPDATE projects SET after_project_id = ? WHERE after_project_id = ?", intoId, fromId);
    connection.run(
      `UPDATE projects SET agent = coalesce(projects.agent, other.agent), repo = coalesce(projects.repo, other.repo),
        codex_env = coalesce(projects.codex_env, other.codex_env)
      FROM projects AS other WHERE projects.id = ? AND other.id = ?`,
      intoId,
      fromId,
    );
    connection.run("DELETE FROM projects WHERE id = ?", fromId);
  });
}
