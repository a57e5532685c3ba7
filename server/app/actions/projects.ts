import { folderProblem } from "../../device/folders.ts";
import { codexEnvProblem } from "../../domain/agents.ts";
import { isDay } from "../../domain/dates.ts";
import { sortChanges } from "../../domain/order.ts";
import type { ActionResult } from "../../domain/types.ts";
import { markProject } from "../../folders/markers.ts";
import { mergeProjects, saveProject } from "../../folders/projects.ts";
import { MODE } from "../../process/mode.ts";
import type { ProjectInput, ProjectPatch } from "../../store/contract.ts";
import { store, together } from "../../store/facade.ts";
import { untilCurrent } from "../../store/outdated.ts";
import { areTexts, refreshAndAnswer, refuse, refuseFor } from "./guard.ts";

const areDays = (...dates: unknown[]) => dates.every((date) => !date || isDay(date));

export async function createProjectAction(input: ProjectInput): Promise<ActionResult> {
  if (!input.name?.trim()) return refuse("Give the project a name");
  const areas = await store.listAreas();
  if (!areas.some(({ id }) => id === input.areaId)) return refuse("Pick an area for the project");
  if (input.folder) {
    if (MODE !== "desktop") return refuse("Folders are set in the Tavrenly desktop app.");
    const problem = folderProblem(input.folder);
    if (problem) return refuse(`Can't use the folder ${input.folder}: ${problem}`);
  }
  if (!areDays(input.targetDate)) return refuse("That isn't a day");
  const project = await store.createProject(input);
  await markProject(project);
  return refreshAndAnswer({ ok: true, id: project.id, message: `Created ${project.name}` });
}

export async function updateProjectAction(projectId: string, patch: ProjectPatch): Promise<ActionResult> {
  if (!areDays(patch.startDate, patch.targetDate)) return refuse("That isn't a day");
  try {
    await saveProject(projectId, patch);
  } catch (failure) {
    return refuseFor(failure);
  }
  return refreshAndAnswer();
}

export async function deleteProjectAction(projectId: string): Promise<ActionResult> {
  const project = await store.getProject(projectId);
  if (!project) return refuse("Project not found");
  const tasks = await store.listTasks({ projectId });
  await store.deleteProject(projectId);
  const message =
    tasks.length > 0 ? `Deleted ${project.name}. Its tasks stay in the area.` : `Deleted ${project.name}`;
  return refreshAndAnswer({ ok: true, message });
}

export async function mergeProjectsAction(projectIds: string[], intoId: string): Promise<ActionResult> {
  if (!areTexts(projectIds) || typeof intoId !== "string") return refuse("That isn't a list of projects.");
  const outcome = await mergeProjects(projectIds, intoId);
  if ("error" in outcome) return refuse(outcome.error);
  const { merged, into } = outcome;
  const message =
    merged.length === 1
      ? `Merged ${merged[0]!.name} into ${into.name}`
      : `Merged ${merged.length} projects into ${into.name}`;
  return refreshAndAnswer({ ok: true, message });
}

export async function moveProjectsAction(
  projectIds: string[],
  areaId: string,
  order: string[],
): Promise<ActionResult> {
  if (!areTexts(projectIds) || !areTexts(order) || typeof areaId !== "string") {
    return refuse("Choose projects and a destination area.");
  }
  try {
    return await untilCurrent(async () => {
      const [areas, projects] = await Promise.all([store.listAreas(), store.listProjects()]);
      const area = areas.find(({ id }) => id === areaId);
      const moving = projects.filter(({ id }) => projectIds.includes(id));
      if (!area || moving.length < new Set(projectIds).size) {
        return refuse("A project or the destination area no longer exists.");
      }
      await together(
        ...moving
          .filter((project) => project.areaId !== areaId)
          .map(({ id }) => ["updateProject", id, { areaId }] as const),
        ...sortChanges(projects, order, projectIds).map((change) => ["updateProject", ...change] as const),
      );
      const message =
        projectIds.length === 1
          ? `Moved ${moving[0]!.name} to ${area.name}`
          : `Moved ${projectIds.length} projects to ${area.name}`;
      return refreshAndAnswer({ ok: true, message });
    });
  } catch (failure) {
    // What the page shows may be why it failed.
    return refreshAndAnswer(refuseFor(failure));
  }
}

export async function reorderProjectsAction(projectIds: string[]): Promise<ActionResult> {
  if (!areTexts(projectIds)) return refuse("That isn't a list of projects.");
  return untilCurrent(async () => {
    const moved = sortChanges(await store.listProjects(), projectIds);
    await together(...moved.map((change) => ["updateProject", ...change] as const));
    return refreshAndAnswer();
  });
}

export async function setCodexEnvAction(
  projectId: string,
  environment: string | null,
): Promise<ActionResult> {
  const codexEnv = environment?.trim() || null;
  const problem = codexEnv && codexEnvProblem(codexEnv);
  if (problem) return refuse(problem);
  if (!(await store.getProject(projectId))) return refuse("Project not found");
  await store.updateProject(projectId, { codexEnv });
  return refreshAndAnswer();
}

/** Makes `nextId` the one project that starts after this one; null leaves none. */
export async function setNextProjectAction(projectId: string, nextId: string | null): Promise<ActionResult> {
  if (nextId === projectId) return refuse("A project can't start after itself");
  const projects = await store.listProjects();
  const exists = (wanted: string) => projects.some(({ id }) => id === wanted);
  if (!exists(projectId) || (nextId && !exists(nextId))) return refuse("Project not found");
  const others = projects.filter(({ id, afterProjectId }) => afterProjectId === projectId && id !== nextId);
  await together(
    ...(nextId ? [["updateProject", nextId, { afterProjectId: projectId }] as const] : []),
    ...others.map(({ id }) => ["updateProject", id, { afterProjectId: null }] as const),
  );
  return refreshAndAnswer();
}
