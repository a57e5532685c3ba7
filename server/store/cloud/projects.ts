import { forgetProject, projectFolder, setProjectFolder } from "../../device/bindings.ts";
import { nowStamp } from "../../domain/dates.ts";
import { withEarlierProjects } from "../../domain/order.ts";
import { repoOf } from "../../domain/repo-form.ts";
import type { Project } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import type { StoreFacade } from "../contract.ts";
import { keepFolder } from "../on-this-computer.ts";
import { newProject, PROJECTS, projectChange, projectOf } from "../records/project.ts";
import { type Columns, isEmpty, pickColumns } from "../records/table.ts";
import { checkComputer, cloudClient, isUuid, largest, recordOf, rowOf } from "./frame.ts";
import { allPages } from "./lists.ts";
import { addRow, type Changes, removeRow } from "./together.ts";

function projectIn(row: Columns): Project {
  const project = recordOf(PROJECTS, row);
  return projectOf(project, MODE === "desktop" ? projectFolder(project.id) : null);
}

export const listProjects: StoreFacade["listProjects"] = async () => {
  const cloud = await cloudClient();
  return (await allPages(() => cloud.from("projects").select().order("sort").order("id"))).map(projectIn);
};

export const getProject: StoreFacade["getProject"] = async (projectId) => {
  if (!isUuid(projectId)) return null;
  const cloud = await cloudClient();
  const row = await rowOf(cloud.from("projects").select().eq("id", projectId).maybeSingle());
  return row && projectIn(row);
};

export const createProject: StoreFacade["createProject"] = async (input) => {
  const cloud = await cloudClient();
  const folder = MODE === "desktop" ? input.folder : null;
  const deviceId = isUuid(input.deviceId) ? input.deviceId : null;
  const sort = 1 + (await largest("sort", cloud.from("projects").select("sort")));
  const columns = { ...newProject({ ...input, folder, deviceId }), sort };
  const row = await addRow("projects", columns);
  if (folder) setProjectFolder(String(row.id), folder);
  return projectIn(row);
};

/** Its tasks stay in their area. */
export const deleteProject: StoreFacade["deleteProject"] = async (projectId) => {
  if (!isUuid(projectId)) return;
  await removeRow("projects", projectId);
  if (MODE === "desktop") forgetProject(projectId);
};

export const changes = {
  async updateProject(_shared, id, patch, seen) {
    if (!isUuid(id)) return { steps: [] };
    const { areaId } = patch;
    const set = projectChange(patch);
    checkComputer(patch.deviceId);
    return {
      steps: [
        ...(isEmpty(set) ? [] : [{ table: "projects", set, where: { id, ...seen }, must: true as const }]),
        ...(areaId ? [{ table: "tasks", set: { area_id: areaId }, where: { project_id: id } }] : []),
      ],
      here: () => keepFolder(patch.folder, projectFolder(id), (folder) => setProjectFolder(id, folder)),
    };
  },

  async setProjectRepo(_shared, id, given) {
    const repo = repoOf(given);
    return { steps: repo && isUuid(id) ? [{ table: "projects", set: { repo }, where: { id } }] : [] };
  },

  /** Moves all of the first project into the second, behind its tasks. Folders are the caller's matter. */
  async mergeProject(shared, fromId, intoId) {
    if (!isUuid(fromId) || !isUuid(intoId) || fromId === intoId) return { steps: [] };
    // Several may be merged in one step: what each of them changes is noted here for the next.
    const projects = await shared("projects", async () => (await listProjects()).map((one) => ({ ...one })));
    const from = projects.find(({ id }) => id === fromId);
    const into = projects.find(({ id }) => id === intoId);
    if (!from || !into) return { steps: [] };
    const cloud = await cloudClient();
    const last = (id: string) =>
      shared(`tasks of ${id}`, async () => ({
        last: await largest("sort_order", cloud.from("tasks").select("sort_order").eq("project_id", id)),
      }));
    const [place, moved] = await Promise.all([last(intoId), last(fromId)]);
    const more = { sort_order: place.last };
    place.last += moved.last;

    // What started after the first starts after the second from now on, which must not wait for itself.
    const waits = withEarlierProjects(projects, intoId).has(fromId);
    const lacking = (["agent", "codexEnv", "repo"] as const).filter((field) => !into[field] && from[field]);
    const taken = {
      ...(waits && { afterProjectId: null }),
      ...Object.fromEntries(lacking.map((field) => [field, from[field]])),
    };
    projects.splice(projects.indexOf(from), 1);
    for (const project of projects) if (project.afterProjectId === fromId) project.afterProjectId = intoId;
    Object.assign(into, taken);

    const set = pickColumns(taken, PROJECTS.columns);
    const home = { project_id: intoId, area_id: into.areaId, updated_at: nowStamp() };
    return {
      steps: [
        { table: "tasks", set: home, more, where: { project_id: fromId } },
        { table: "tasks", set: { related_project_id: intoId }, where: { related_project_id: fromId } },
        { table: "projects", set: { after_project_id: intoId }, where: { after_project_id: fromId } },
        ...(isEmpty(set) ? [] : [{ table: "projects", set, where: { id: intoId } }]),
        { table: "projects", remove: { id: fromId } },
      ],
    };
  },
} satisfies Partial<Changes>;
