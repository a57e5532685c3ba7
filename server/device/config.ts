import { randomBytes } from "node:crypto";
import { hostname } from "node:os";
import { join } from "node:path";
import { SERVER_NAME } from "../domain/agents.ts";
import type { Agent, RemoteStart } from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";
import { dataDir } from "./data-dir.ts";
import { folderProblem, holdsAny } from "./folders.ts";
import { readSecureJson, writeSecureJson } from "./protected-files.ts";

/** Which store a task belongs to: both number their tasks from 1. */
export type Scope = "local" | "cloud";

export type SessionToken = { sessionId: string; taskId: number; issuedAt: string; expires: number };

type Folders = Record<string, string>;

/** What this computer knows of projects, areas and tasks. It never leaves the computer. */
export type Bindings = {
  folders: Folders;
  areaFolders: Folders;
  taskFolders: Folders;
  /** The MCP servers chosen for a project's sessions. A project without an entry keeps all. */
  servers: Record<string, string[]>;
};

/** What became here of a request from elsewhere. */
export type Decision = {
  of: "launch" | "folder";
  requestId: string;
  status: string;
  sessionId?: string;
  note?: string;
  /** In milliseconds. */
  at: number;
};

/** Everything that belongs to this computer rather than to the plan. */
export type DeviceConfig = Bindings & {
  /** The account that the record belongs to. */
  userId: string | null;
  /** This computer's id in the account. */
  deviceId: string | null;
  /** The sign-in for which this computer last claimed its id. */
  claimedSession: string | null;
  name: string;
  terminal: string;
  claudeCommand: string;
  codexCommand: string;
  remoteStart: RemoteStart;
  remoteCode: boolean;
  trustFolders: boolean;
  remoteAnswers: boolean;
  ownerToken: string;
  /** By the token's SHA-256: the token itself is only with its agent. */
  sessionTokens: Record<string, SessionToken>;
  importOffered: boolean;
  linkOfferSeen: string[];
  withoutAccount: boolean;
  cloudConnectOffered?: boolean;
  /** What was bound when each copy of the local database was made, by the copy's file name. */
  copies?: Record<string, Bindings>;
  /** What was bound to the local plan with this number, while another one takes its place. */
  replaced?: Bindings & { plan: number };
  /** The connectors of its account that an agent last reported. */
  fromAccount?: Partial<Record<Agent, { names: string[]; at: string }>>;
  codexHooksSeen?: boolean;
  /** What the account didn't hear while it was out of reach. */
  untold?: Decision[];
};

export const newOwnerToken = () => `tn_${randomBytes(32).toString("base64url")}`;

function defaults(): DeviceConfig {
  return {
    userId: null,
    deviceId: null,
    claimedSession: null,
    name: hostname().slice(0, 80) || "This computer",
    terminal: "wt",
    claudeCommand: "claude",
    codexCommand: "codex",
    folders: {},
    areaFolders: {},
    taskFolders: {},
    servers: {},
    remoteStart: "ask",
    remoteCode: true,
    trustFolders: true,
    remoteAnswers: false,
    ownerToken: newOwnerToken(),
    sessionTokens: {},
    importOffered: false,
    linkOfferSeen: [],
    withoutAccount: false,
  };
}

/** What a visitor of the hosted service gets. Nobody keeps it: each would replace the one before. */
export const deviceOfVisitor = (userId: string): DeviceConfig => ({ ...defaults(), userId });

const configFile = () => join(dataDir(), "device.json");

const held = processWide("device-config", () => ({ config: null as DeviceConfig | null, changes: 0 }));

/** How often this process has changed the record: pages show much of it. */
export const deviceChanges = () => held.changes;

/** This computer's record, read once. It is shared: change it with `updateDevice` and the operations below. */
export function deviceConfig(): DeviceConfig {
  held.config ??= { ...defaults(), ...(readSecureJson(configFile()) as Partial<DeviceConfig> | null) };
  return held.config;
}

export function updateDevice(patch: Partial<DeviceConfig>): DeviceConfig {
  const config = { ...deviceConfig(), ...patch };
  writeSecureJson(configFile(), config);
  held.config = config;
  held.changes += 1;
  return config;
}

/** The record for a signed-in account: the first one takes it over, another one starts afresh. */
export function deviceFor(userId: string): DeviceConfig {
  const config = deviceConfig();
  if (config.userId === userId) return config;
  if (config.userId === null) {
    return updateDevice({
      userId,
      deviceId: null,
      claimedSession: null,
      sessionTokens: {},
      cloudConnectOffered: false,
    });
  }
  const { name, terminal, claudeCommand, codexCommand, trustFolders, remoteAnswers } = config;
  const kept = { name, terminal, claudeCommand, codexCommand, trustFolders, remoteAnswers };
  const fresh = { ...defaults(), ...kept, userId };
  writeSecureJson(configFile(), fresh);
  held.config = fresh;
  return fresh;
}

const UNSAFE_IN_COMMAND = ["&", "|", "<", ">", "^", "%", "!", "`", "$", ";", "(", ")"];

/** Why the text can't start an agent, or null when it can. */
export function commandProblem(text: string): string | null {
  const command = text.trim();
  if (!command) return "Enter the command that starts the agent, like claude.";
  if (command.length > 300) return "That command is too long.";
  if (holdsAny(command, UNSAFE_IN_COMMAND)) {
    return "Use a plain command with its options; & | < > ^ % ! ` $ ; and brackets aren't allowed.";
  }
  return null;
}

export function agentCommandFor(agent: Agent): string {
  const { claudeCommand, codexCommand } = deviceConfig();
  const command = agent === "claude" ? claudeCommand : codexCommand;
  return commandProblem(command) ? agent : command.trim();
}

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
  const { servers } = deviceConfig();
  const chosen = [...new Set(names)].filter((name) => SERVER_NAME.test(name)).sort();
  updateDevice({
    servers: names ? { ...servers, [projectId]: chosen.slice(0, 40) } : without(servers, [projectId]),
  });
}

export function forgetProject(projectId: string): void {
  if (projectFolder(projectId) === null && projectServers(projectId) === null) return;
  const { folders, servers } = deviceConfig();
  updateDevice({ folders: without(folders, [projectId]), servers: without(servers, [projectId]) });
}

export function forgetArea(areaId: string): void {
  if (areaFolder(areaId) !== null) setFolder("areaFolders", areaId, null);
}

export function forgetTask(scope: Scope, taskId: number): void {
  if (taskFolder(scope, taskId) !== null) setTaskFolder(scope, taskId, null);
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
  const { folders, servers, areaFolders, taskFolders } = deviceConfig();
  updateDevice({
    ...instead,
    folders: { ...without(folders, projectIds), ...instead.folders },
    servers: { ...without(servers, projectIds), ...instead.servers },
    areaFolders: { ...without(areaFolders, areaIds), ...instead.areaFolders },
    taskFolders: { ...tasksOf(scope === "local" ? "cloud" : "local", taskFolders), ...instead.taskFolders },
  });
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

/** Keeps what is bound to the local plan with a copy of its database, which holds no folders. */
export function keepForCopy(copyId: string, projectIds: string[], areaIds: string[]): void {
  const { folders, servers, areaFolders, taskFolders, copies } = deviceConfig();
  const bindings: Bindings = {
    folders: only(folders, projectIds),
    areaFolders: only(areaFolders, areaIds),
    taskFolders: tasksOf("local", taskFolders),
    servers: only(servers, projectIds),
  };
  updateDevice({ copies: { ...copies, [copyId]: bindings } });
}

export function bringBackForCopy(copyId: string): void {
  const config = deviceConfig();
  const kept = entryOf(config.copies ?? {}, copyId);
  if (!kept) return;
  updateDevice({
    folders: { ...config.folders, ...kept.folders },
    areaFolders: { ...config.areaFolders, ...kept.areaFolders },
    taskFolders: { ...config.taskFolders, ...kept.taskFolders },
    servers: { ...config.servers, ...kept.servers },
  });
}

export function keepOnlyCopies(copyIds: string[]): void {
  const { copies = {} } = deviceConfig();
  const kept = only(copies, copyIds);
  if (Object.keys(kept).length < Object.keys(copies).length) updateDevice({ copies: kept });
}

/** Notes what is bound to the local plan with this number, before anything of it is forgotten. */
export function beginReplacing(plan: number): void {
  const { folders, servers, areaFolders, taskFolders } = deviceConfig();
  updateDevice({ replaced: { plan, folders, servers, areaFolders, taskFolders } });
}

/**
 * `plan` is the number of the plan that is there now. Is it still the one that was to be replaced, what was bound to
 * it comes back. A disk that is full by then keeps the note: the next start reads it and gets here again.
 */
export function endReplacing(plan: number): void {
  const { replaced, ...config } = deviceConfig();
  if (!replaced) return;
  const { plan: before, ...bindings } = replaced;
  held.config = before === plan ? { ...config, ...bindings } : config;
  try {
    updateDevice({});
  } catch (failure) {
    console.error("[ombrisk] the folders of the plan couldn't be saved", failure);
  }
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
  const current = deviceConfig()[map];
  updateDevice({ [map]: folder ? { ...current, [key]: folder } : without(current, [key]) });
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
