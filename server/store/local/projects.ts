import { forgetProject, projectFolder, setProjectFolder } from "../../device/bindings.ts";
import { nowStamp } from "../../domain/dates.ts";
import { withEarlierProjects } from "../../domain/order.ts";
import { repoOf } from "../../domain/repo-form.ts";
import type { Project } from "../../domain/types.ts";
import type { ProjectInput, ProjectPatch } from "../contract.ts";
import { keepFolder } from "../on-this-computer.ts";
import { newProject, PROJECTS, projectChange, projectOf } from "../records/project.ts";
import { db, tx } from "./db.ts";
import { keptProjects } from "./plan-cache.ts";
import { checkSeen, insertRow, rowsOf, slugId, updateRow } from "./rows.ts";

const projectRows = rowsOf(PROJECTS, { deviceId: "NULL" });

export function listProjects(): Project[] {
  return [...keptProjects(readProjects)];
}

const readProjects = () =>
  projectRows("ORDER BY sort, rowid").map((row) => projectOf(row, projectFolder(row.id)));

export function getProject(projectId: string): Project | null {
  return keptProjects(readProjects).find((project) => project.id === projectId) ?? null;
}

export function createProject(input: ProjectInput): Project {
  const projects = keptProjects(readProjects);
  const id = slugId(input.name, "project", (slug) => projects.some((project) => project.id === slug));
  const sort = Math.max(0, ...projects.map((project) => project.sort)) + 1;
  insertRow("projects", { id, ...newProject(input), sort });
  if (input.folder) setProjectFolder(id, input.folder);
  return getProject(id)!;
}

export function updateProject(projectId: string, patch: ProjectPatch, seen?: Pick<Project, "sort">): void {
  // A file that another program holds refuses the whole change, the folder too.
  tx(() => {
    if (seen) checkSeen(projectRows("WHERE id = ?", projectId)[0], seen);
    const undo = keepFolder(patch.folder, projectFolder(projectId), (folder) =>
      setProjectFolder(projectId, folder),
    );
    try {
      updateRow("projects", projectId, projectChange(patch));
    } catch (failure) {
      undo();
      throw failure;
    }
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
