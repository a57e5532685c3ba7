import { usesCloud } from "../account/connection.ts";
import { breathe } from "../agents/pace.ts";
import { runsHere } from "../agents/this-device.ts";
import {
  areaFolder,
  forgetProject,
  projectFolder,
  setAreaFolder,
  setProjectFolder,
} from "../device/bindings.ts";
import { deviceConfig } from "../device/config.ts";
import { withinReach } from "../device/folders.ts";
import { isUuid } from "../device/random-id.ts";
import { repoIdentity } from "../device/repository.ts";
import type { Area, Project } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { store } from "../store/facade.ts";
import { markArea, markProject } from "./markers.ts";

/** The project works in the folder on this computer from now on, also when it was pinned to another one. */
export async function linkFolder(project: Project, folder: string): Promise<void> {
  await store.updateProject(project.id, { folder });
  if (!runsHere(project.deviceId)) await store.updateProject(project.id, { deviceId: null });
  await markProject({ ...project, folder });
}

/** Makes the folder the area's workspace on this computer; answers why it can't be. Null takes it away. */
export async function linkWorkspace(area: Area, folder: string | null): Promise<string | null> {
  const problem = setAreaFolder(area.id, folder);
  if (problem || !folder) return problem;
  const repo = repoIdentity(folder);
  if (repo && repo !== area.repo) await store.setAreaRepo(area.id, repo);
  await markArea({ ...area, folder });
  return null;
}

/**
 * Notes which repositories the linked folders hold. A folder whose project is gone passes to the one project that
 * has the same repository and no folder here.
 */
export async function linkProjects(): Promise<void> {
  if (MODE !== "desktop") return;
  // Read before the plan: a project made meanwhile has its place there before it has a folder here.
  const { folders } = deviceConfig();
  const [projects, areas, inCloud] = await Promise.all([
    store.listProjects(),
    store.listAreas(),
    usesCloud(),
  ]);
  const linked = [...projects, ...areas].flatMap(({ folder }) => folder ?? []);
  const inReach = new Set(await withinReach([...linked, ...Object.values(folders)]));
  const repoIn = async (folder: string) => {
    await breathe();
    return inReach.has(folder) ? repoIdentity(folder) : null;
  };

  for (const { id, folder, repo } of projects) {
    const found = folder && !repo && (await repoIn(folder));
    if (found && projectFolder(id) === folder) await store.setProjectRepo(id, found);
  }
  for (const { id, folder, repo } of areas) {
    const found = folder && !repo && (await repoIn(folder));
    if (found && areaFolder(id) === folder) await store.setAreaRepo(id, found);
  }

  for (const [goneId, folder] of Object.entries(folders)) {
    // The other store's projects have ids of the other kind, and aren't gone.
    if (isUuid(goneId) !== inCloud || projects.some(({ id }) => id === goneId)) continue;
    const repo = await repoIn(folder);
    const waiting = projects.filter((project) => repo && project.repo === repo && !projectFolder(project.id));
    if (waiting.length !== 1 || projectFolder(goneId) !== folder) continue;
    if (setProjectFolder(waiting[0]!.id, folder) === null) forgetProject(goneId);
  }
}
