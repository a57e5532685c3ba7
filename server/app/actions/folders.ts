import { findWork } from "../../agents/discovery.ts";
import { linkFolder, linkWorkspace } from "../../agents/links.ts";
import { folderProblem } from "../../device/folders.ts";
import { MODE } from "../../device/mode.ts";
import type { FoundWork } from "../../domain/found-work.ts";
import type { ActionResult } from "../../domain/types.ts";
import { store } from "../../store/facade.ts";
import { errorText, refreshAndAnswer, refuse } from "./guard.ts";

/** What the folders on this computer offer to the plan. The hosted service sees none. */
export async function findWorkAction(): Promise<FoundWork> {
  return MODE === "desktop" ? findWork() : { projects: [], areas: [] };
}

/** Gives the area its workspace on this computer, or takes it away. */
export async function setAreaFolderAction(areaId: string, folder: string | null): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Workspaces are set in the Tavrenly desktop app on this computer.");
  if (folder !== null && typeof folder !== "string") return refuse("Enter a folder path.");
  const area = (await store.listAreas()).find(({ id }) => id === areaId);
  if (!area) return refuse("Area not found");
  const problem = await linkWorkspace(area, folder?.trim() || null);
  return refreshAndAnswer(problem ? refuse(problem) : { ok: true, message: "Workspace saved" });
}

/** The project works in a folder that was found on this computer. */
export async function linkFoundFolderAction(projectId: string, folder: string): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Folders are set in the Tavrenly desktop app.");
  if (typeof folder !== "string") return refuse("Choose a folder.");
  const problem = folderProblem(folder);
  if (problem) return refuse(`Can't use ${folder}: ${problem}`);
  const project = await store.getProject(projectId);
  if (!project) return refuse("Project not found");
  try {
    await linkFolder(project, folder);
  } catch (failure) {
    return refreshAndAnswer(refuse(errorText(failure)));
  }
  return refreshAndAnswer({ ok: true, message: `${project.name} works in ${folder} on this computer` });
}
