import { forgetProject, projectFolder } from "../device/bindings.ts";
import type { Project } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import type { ProjectPatch } from "../store/contract.ts";
import { store, together } from "../store/facade.ts";
import { markProject } from "./markers.ts";

export async function saveProject(projectId: string, patch: ProjectPatch): Promise<void> {
  await store.updateProject(projectId, patch);
  const project = patch.folder ? await store.getProject(projectId) : null;
  if (project) await markProject(project);
}

/** Merges the listed projects into one, with their folder on this computer when the one has none here. */
export async function mergeProjects(
  ids: readonly string[],
  intoId: string,
): Promise<{ into: Project; merged: Project[] } | { error: string }> {
  const projects = await store.listProjects();
  const into = projects.find(({ id }) => id === intoId);
  if (!into) return { error: "Project not found" };
  const others = projects.filter(({ id }) => id !== intoId);
  const merged = [...new Set(ids)].flatMap((id) => others.find((project) => project.id === id) ?? []);
  if (merged.length === 0) return { error: "Pick another project to merge into this one" };

  await together(...merged.map(({ id }) => ["mergeProject", id, intoId] as const));
  let pinnedTo = into.deviceId;
  for (const { id, deviceId } of merged) {
    if (deviceId && deviceId !== pinnedTo) pinnedTo = null;
    if (MODE === "desktop") await moveFolder(id, intoId);
  }
  if (pinnedTo !== into.deviceId) await store.updateProject(intoId, { deviceId: null });
  return { into, merged };
}

async function moveFolder(fromId: string, intoId: string): Promise<void> {
  const folder = projectFolder(fromId);
  forgetProject(fromId);
  // A folder that has gone since is no reason to fail a merge that is done.
  if (folder && !projectFolder(intoId)) await store.updateProject(intoId, { folder }).catch(() => {});
}
