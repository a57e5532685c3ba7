import { deviceConfig } from "../device/config.ts";
import { folderProblem, keyOf } from "../device/folders.ts";
import { nextColor } from "../domain/palette.ts";
import type { Agent, Project } from "../domain/types.ts";
import { store } from "../store/facade.ts";
import { linkFolder, linkWorkspace } from "./links.ts";
import { markProject } from "./markers.ts";

/** A folder that becomes a project, or that of the project with the id. */
export type ProjectRequest = {
  folder: string;
  name: string;
  projectId?: string | null;
  /** The folder of the area candidate that holds it. */
  area?: string | null;
  agent?: Agent | null;
};

/** A folder that becomes an area, or the workspace of the area with the id: texts, as far as the page sent them. */
export type AreaRequest = { folder?: unknown; name?: unknown; areaId?: unknown };

/** Adds and links what the user chose, new projects in the area that `areaFor` gives. `skipped` are names. */
export async function importProjects(
  requests: readonly ProjectRequest[],
  areaFor: (request: ProjectRequest) => string | null,
): Promise<{ created: Project[]; linked: Project[]; skipped: string[] }> {
  const projects = await store.listProjects();
  const inUse = new Set(projects.map((project) => project.folder && keyOf(project.folder)));
  const created: Project[] = [];
  const linked: Project[] = [];
  const skipped: string[] = [];
  for (const request of requests) {
    const { projectId, agent } = request;
    const folder = request.folder.trim();
    const name = request.name.trim();
    const existing = projects.find(({ id, folder }) => id === projectId && !folder);
    const areaId = projectId ? null : areaFor(request);
    const isFree = !inUse.has(keyOf(folder)) && !folderProblem(folder);
    if (isFree && existing && !linked.includes(existing)) {
      await linkFolder(existing, folder);
      linked.push(existing);
    } else if (isFree && name && areaId) {
      const project = await store.createProject({
        name,
        areaId,
        folder,
        deviceId: deviceConfig().deviceId,
        agent,
      });
      await markProject(project);
      created.push(project);
    } else {
      skipped.push(existing?.name || name || folder);
      continue;
    }
    inUse.add(keyOf(folder));
  }
  return { created, linked, skipped };
}

/**
 * Adds the areas that the user chose and gives them their workspaces here. `areaOf` leads from each workspace's key
 * to its area, also where that keeps another folder; the lists are names.
 */
export async function importAreas(
  requests: readonly AreaRequest[],
): Promise<{ areaOf: Map<string, string>; created: string[]; linked: string[]; skipped: string[] }> {
  const areas = await store.listAreas();
  const areaOf = new Map(areas.flatMap(({ id, folder }) => (folder ? [[keyOf(folder), id]] : [])));
  const withFolder = new Set(areaOf.values());
  const created: string[] = [];
  const linked: string[] = [];
  const skipped: string[] = [];
  for (const request of requests) {
    const folder = trimmed(request.folder);
    const name = trimmed(request.name);
    const areaId = trimmed(request.areaId);
    const wanted = areas.find(({ id }) => id === areaId);
    if (folderProblem(folder) || !(areaId ? wanted : name)) {
      skipped.push(wanted?.name || name || folder || /* translated */ "an area");
      continue;
    }
    // Asked for again after a refusal or in another window, it has become an area already.
    const existing = wanted ?? areas.find(({ id }) => id === areaOf.get(keyOf(folder)));
    const area =
      existing ?? (await store.createArea({ name, color: nextColor(areas.map(({ color }) => color)) }));
    if (!existing) {
      areas.push(area);
      created.push(area.name);
    }
    areaOf.set(keyOf(folder), area.id);
    if (withFolder.has(area.id)) continue;
    if (await linkWorkspace(area, folder)) {
      skipped.push(area.name);
    } else {
      withFolder.add(area.id);
      if (existing) linked.push(area.name);
    }
  }
  return { areaOf, created, linked, skipped };
}

const trimmed = (value: unknown) => (typeof value === "string" ? value.trim() : "");
