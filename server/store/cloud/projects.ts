import { forgetProject, projectFolder, setProjectFolder } from "../../device/bindings.ts";
import { nowStamp } from "../../domain/dates.ts";
import { withEarlierProjects } from "../../domain/order.ts";
import { repoOf } from "../../domain/repo-form.ts";
import type { Project } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import type { StoreFacade } from "../contract.ts";
import { keepFolder } from "../on-this-computer.ts";
import { newProject, PROJECTS, projectChange, projectOf } from "../records/project.ts";
import type { Columns } from "../records/table.ts";
import {
  allPages,
  checkComputer,
  chunksOf,
  cloudClient,
  isUuid,
  largest,
  mustSucceed,
  recordOf,
  rowOf,
  WRITES_AT_ONCE,
} from "./frame.ts";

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
  const row = (await rowOf(cloud.from("projects").insert(columns).select().single()))!;
  if (folder) setProjectFolder(String(row.id), folder);
  return projectIn(row);
};

export const updateProject: StoreFacade["updateProject"] = async (projectId, patch) => {
  if (!isUuid(projectId)) return;
  const refused = keepFolder(patch.folder, projectFolder(projectId), (folder) =>
    setProjectFolder(projectId, folder),
  );
  const save = async () => {
    const columns = projectChange(patch);
    checkComputer(patch.deviceId);
    if (Object.keys(columns).length === 0) return;
    const cloud = await cloudClient();
    await mustSucceed(cloud.from("projects").update(columns).eq("id", projectId));
  };
  await save().catch(refused);
  if (!patch.areaId) return;
  const cloud = await cloudClient();
  await mustSucceed(cloud.from("tasks").update({ area_id: patch.areaId }).eq("project_id", projectId));
};

/** Its tasks stay in their area. */
export const deleteProject: StoreFacade["deleteProject"] = async (projectId) => {
  if (!isUuid(projectId)) return;
  const cloud = await cloudClient();
  await mustSucceed(cloud.from("projects").delete().eq("id", projectId));
  if (MODE === "desktop") forgetProject(projectId);
};

export const setProjectRepo: StoreFacade["setProjectRepo"] = async (projectId, repo) => {
  const identity = repoOf(repo);
  if (!identity || !isUuid(projectId)) return;
  const cloud = await cloudClient();
  await mustSucceed(cloud.from("projects").update({ repo: identity }).eq("id", projectId));
};

/** Moves all of the first project into the second, behind its tasks. Folders are the caller's matter. */
export const mergeProject: StoreFacade["mergeProject"] = async (fromId, intoId) => {
  if (!isUuid(fromId) || !isUuid(intoId) || fromId === intoId) return;
  const projects = await listProjects();
  const from = projects.find(({ id }) => id === fromId);
  const into = projects.find(({ id }) => id === intoId);
  if (!from || !into) return;

  const cloud = await cloudClient();
  const [last, moved] = await Promise.all([
    largest("sort_order", cloud.from("tasks").select("sort_order").eq("project_id", intoId)),
    allPages(() => cloud.from("tasks").select("id, sort_order").eq("project_id", fromId).order("id")),
  ]);
  const place = { project_id: intoId, area_id: into.areaId, updated_at: nowStamp() };
  await mustSucceed(cloud.from("tasks").update(place).eq("project_id", fromId));
  await mustSucceed(
    cloud.from("tasks").update({ related_project_id: intoId }).eq("related_project_id", fromId),
  );
  for (const tasks of chunksOf(moved, WRITES_AT_ONCE)) {
    await Promise.all(
      tasks.map(({ id, sort_order: order }) =>
        mustSucceed(
          cloud
            .from("tasks")
            .update({ sort_order: Number(order) + last })
            .eq("id", id),
        ),
      ),
    );
  }

  // What started after the first starts after the second from now on, which must not wait for itself.
  const waits = withEarlierProjects(projects, intoId).has(fromId);
  const lacking = (["agent", "codexEnv", "repo"] as const).filter((field) => !into[field] && from[field]);
  const columns = {
    ...(waits && { after_project_id: null }),
    ...Object.fromEntries(lacking.map((field) => [PROJECTS.columns[field], from[field]])),
  };
  if (Object.keys(columns).length > 0) {
    await mustSucceed(cloud.from("projects").update(columns).eq("id", intoId));
  }
  await mustSucceed(
    cloud
      .from("projects")
      .update({ after_project_id: intoId })
      .eq("after_project_id", fromId)
      .neq("id", intoId),
  );
  await mustSucceed(cloud.from("projects").delete().eq("id", fromId));
};
