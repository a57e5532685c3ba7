import { SERVER_NAME } from "../domain/agents.ts";
import {
  type Bindings,
  type DeviceConfig,
  deviceConfig,
  updateDevice,
  updateDeviceAtOnce,
} from "./config.ts";
import { folderProblem } from "./folders.ts";

// The folders and MCP servers that this computer has for the plan's projects, areas and tasks.

/** Which store a task belongs to: both number their tasks from 1. */
export type Scope = "local" | "cloud";

type Folders = Bindings["folders"];

export const projectFolder = (projectId: string | null) => entryOf(deviceConfig().folders, projectId);
export const areaFolder = (areaId: string | null) => entryOf(deviceConfig().areaFolders, areaId);
export const projectServers = (projectId: string | null) => entryOf(deviceConfig().servers, projectId);
export const taskFolder = (scope: Scope, taskId: number) =>
  entryOf(deviceConfig().taskFolders, taskKey(scope, taskId));

/** Binds the folder, or unbinds it with null; answers why the folder can't be used. */
export function setProjectFolder(projectId: string, folder: string | null): string | null {
  return setFolder("folders", projectId, folder);
}

export function setTaskFolder(scope: Scope, taskId: number, folder: string | null): string | null {
  return setFolder("taskFolders", taskKey(scope, taskId), folder);
}

export function setAreaFolder(areaId: string, folder: string | null): string | null {
  const unchanged = (folder || null) === areaFolder(areaId);
  return unchanged ? problemOf(folder) : setFolder("areaFolders", areaId, folder);
}

/** An empty list means that the project's sessions get no server; null lets the agent keep all of its own. */
export function setProjectServers(projectId: string, names: string[] | null): void {
  const chosen = [...new Set(names)].filter((name) => SERVER_NAME.test(name)).sort();
  updateDevice(({ servers }) => ({
    servers: names ? { ...servers, [projectId]: chosen.slice(0, 40) } : without(servers, [projectId]),
  }));
}

export function forgetProject(projectId: string): void {
  updateDevice(({ folders, servers }) =>
    Object.hasOwn(folders, projectId) || Object.hasOwn(servers, projectId)
      ? { folders: without(folders, [projectId]), servers: without(servers, [projectId]) }
      : null,
  );
}

export const forgetArea = (areaId: string) => forget("areaFolders", areaId);
export const forgetTask = (scope: Scope, taskId: number) => forget("taskFolders", taskKey(scope, taskId));

function forget(map: "areaFolders" | "taskFolders", key: string): void {
  updateDevice(({ [map]: folders }) =>
    Object.hasOwn(folders, key) ? { [map]: without(folders, [key]) } : null,
  );
}

/**
 * Forgets what was bound to a whole plan: all tasks of the scope, and the projects and areas listed. What is given
 * `instead` is bound, or set, with the same write.
 */
export function forgetAll(
  scope: Scope,
  projectIds: string[],
  areaIds: string[],
  instead: Partial<DeviceConfig> = {},
): void {
  updateDevice(({ folders, servers, areaFolders, taskFolders }) => ({
    ...instead,
    folders: { ...without(folders, projectIds), ...instead.folders },
    servers: { ...without(servers, projectIds), ...instead.servers },
    areaFolders: { ...without(areaFolders, areaIds), ...instead.areaFolders },
    taskFolders: { ...tasksOf(scope === "local" ? "cloud" : "local", taskFolders), ...instead.taskFolders },
  }));
}

type NewIds = Record<"areas" | "projects" | "tasks", ReadonlyMap<unknown, string | number>>;

/**
 * What is bound to a plan, under the ids that its records get in a plan of the other scope. Folders that can't be
 * used any more are left out. `own` comes first.
 */
export function boundUnder(ids: NewIds, from: Scope, own: Partial<Bindings> = {}): Bindings {
  const { folders, servers, areaFolders, taskFolders } = deviceConfig();
  const to = from === "local" ? "cloud" : "local";
  const tasks = new Map(
    [...ids.tasks].map(([id, newId]) => [taskKey(from, Number(id)), taskKey(to, Number(newId))]),
  );
  const usable = (map: Folders) => filtered(map, (id) => problemOf(map[id]!) === null);
  return {
    folders: usable(renamed({ ...folders, ...own.folders }, ids.projects)),
    areaFolders: usable(renamed(areaFolders, ids.areas)),
    taskFolders: usable(renamed({ ...taskFolders, ...own.taskFolders }, tasks)),
    servers: renamed(servers, ids.projects),
  };
}

/** Binds this too, and leaves the rest as it is. */
export function bindAlso(bindings: Bindings): void {
  updateDevice((now) => joined(now, bindings));
}

export function unbind(bindings: Bindings): void {
  updateDevice((now) => ({
    folders: without(now.folders, Object.keys(bindings.folders)),
    areaFolders: without(now.areaFolders, Object.keys(bindings.areaFolders)),
    taskFolders: without(now.taskFolders, Object.keys(bindings.taskFolders)),
    servers: without(now.servers, Object.keys(bindings.servers)),
  }));
}

const joined = (now: Bindings, more: Bindings): Bindings => ({
  folders: { ...now.folders, ...more.folders },
  areaFolders: { ...now.areaFolders, ...more.areaFolders },
  taskFolders: { ...now.taskFolders, ...more.taskFolders },
  servers: { ...now.servers, ...more.servers },
});

/** Keeps what is bound to the local plan with a copy of its database, which holds no folders. */
export function keepForCopy(copyId: string, projectIds: string[], areaIds: string[]): void {
  updateDevice(({ folders, servers, areaFolders, taskFolders, copies }) => {
    const bindings: Bindings = {
      folders: only(folders, projectIds),
      areaFolders: only(areaFolders, areaIds),
      taskFolders: tasksOf("local", taskFolders),
      servers: only(servers, projectIds),
    };
    return { copies: { ...copies, [copyId]: bindings } };
  });
}

export function bringBackForCopy(copyId: string): void {
  updateDevice((now) => {
    const kept = entryOf(now.copies ?? {}, copyId);
    return kept && joined(now, kept);
  });
}

export function keepOnlyCopies(copyIds: string[]): void {
  updateDevice(({ copies = {} }) => {
    const kept = only(copies, copyIds);
    return Object.keys(kept).length < Object.keys(copies).length ? { copies: kept } : null;
  });
}

/** Notes what is bound to the local plan with this number, before anything of it is forgotten. */
export function beginReplacing(plan: number): void {
  updateDevice(({ folders, servers, areaFolders, taskFolders }) => ({
    replaced: { plan, folders, servers, areaFolders, taskFolders },
  }));
}

/**
 * `plan` is the number of the plan that is there now. Is it still the one that was to be replaced, what was bound to
 * it comes back. A disk that is full by then keeps the note: the next start reads it and gets here again.
 */
export function endReplacing(plan: number): void {
  if (!deviceConfig().replaced) return;
  updateDeviceAtOnce(({ replaced }) => {
    if (!replaced) return null;
    const { plan: before, ...bindings } = replaced;
    return { replaced: undefined, ...(before === plan && bindings) };
  });
}

export const taskKey = (scope: Scope, taskId: number) =>
  scope === "local" ? `local:${taskId}` : String(taskId);

function tasksOf(scope: Scope, taskFolders: Folders): Folders {
  return filtered(taskFolders, (key) => key.startsWith("local:") === (scope === "local"));
}

const problemOf = (folder: string | null) => (folder ? folderProblem(folder) : null);

function setFolder(map: "folders" | "areaFolders" | "taskFolders", key: string, folder: string | null) {
  const problem = problemOf(folder);
  if (problem) return problem;
  updateDevice(({ [map]: current }) => ({
    [map]: folder ? { ...current, [key]: folder } : without(current, [key]),
  }));
  return null;
}

/** An id may well be the name of something that every object inherits: "constructor", for a project called so. */
function entryOf<T>(map: Record<string, T>, key: string | null): T | null {
  return key && Object.hasOwn(map, key) ? (map[key] as T) : null;
}

function filtered<T>(map: Record<string, T>, keep: (key: string) => boolean): Record<string, T> {
  return Object.fromEntries(Object.entries(map).filter(([key]) => keep(key)));
}

function renamed<T>(map: Record<string, T>, ids: ReadonlyMap<unknown, string | number>): Record<string, T> {
  return Object.fromEntries(
    Object.entries(map).flatMap(([id, value]) => (ids.has(id) ? [[String(ids.get(id)), value]] : [])),
  );
}

const only = <T>(map: Record<string, T>, keys: string[]) => filtered(map, (key) => keys.includes(key));
const without = <T>(map: Record<string, T>, keys: string[]) => filtered(map, (key) => !keys.includes(key));
