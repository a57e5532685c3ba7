import { randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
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
  /** The last ones that ended, newest first: their agents are told so, however much later they call. */
  endedTokens?: string[];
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

/** What changes of the record as it is now; null for nothing. */
type Change = (now: DeviceConfig) => Partial<DeviceConfig> | null;

const held = processWide("device-config", () => ({
  config: null as DeviceConfig | null,
  changes: 0,
  /** What a full disk kept from being saved. */
  unsaved: [] as Change[],
}));

/** How often this process has changed the record: pages show much of it. */
export const deviceChanges = () => held.changes;

/** This computer's record, read once. It is shared: change it with `updateDevice` and the operations below. */
export function deviceConfig(): DeviceConfig {
  held.config ??= readConfig();
  return held.config;
}

/** The record as its file has it, or as it was last where that is gone. */
function readConfig(): DeviceConfig {
  const stored = readSecureJson(configFile()) as Partial<DeviceConfig> | null;
  let config = stored ? { ...defaults(), ...stored } : (held.config ?? defaults());
  for (const change of held.unsaved) config = { ...config, ...change(config) };
  return config;
}

/** Another server may work with the same folder: each change is made to what the file holds by then. */
export function updateDevice(change: Change | Partial<DeviceConfig>): DeviceConfig {
  const now = readConfig();
  const patch = typeof change === "function" ? change(now) : change;
  if (!patch) return hold(now);
  const config = { ...now, ...patch };
  writeSecureJson(configFile(), config);
  held.unsaved = [];
  held.changes += 1;
  return hold(config);
}

/** The same for what must hold from now on: a disk that is full by then saves it with the next change. */
export function updateDeviceAtOnce(change: Change): void {
  const now = readConfig();
  const patch = change(now);
  hold({ ...now, ...patch });
  if (!patch) return;
  held.unsaved.push(change);
  try {
    updateDevice({});
  } catch (failure) {
    console.error("[ombrisk] this computer's settings couldn't be saved", failure);
  }
}

/** What is as before stays the same object: by that others know that it is. */
function hold(config: DeviceConfig): DeviceConfig {
  const before: Record<string, unknown> = held.config ?? {};
  const same = Object.entries(config).filter(([name, value]) => isDeepStrictEqual(value, before[name]));
  held.config = { ...config, ...Object.fromEntries(same.map(([name]) => [name, before[name]])) };
  return held.config;
}

/** For whoever hands the token on: agents keep it, so it has to hold after the next start too. */
export function lastingOwnerToken(): string {
  return (existsSync(configFile()) ? deviceConfig() : updateDevice({})).ownerToken;
}

/** The record for a signed-in account: the first one takes it over, another one starts afresh. */
export function deviceFor(userId: string): DeviceConfig {
  if (deviceConfig().userId === userId) return deviceConfig();
  return updateDevice((now) => {
    if (now.userId === userId) return null;
    if (now.userId === null) {
      const endedTokens = Object.keys(now.sessionTokens);
      const taken = { userId, deviceId: null, claimedSession: null, cloudConnectOffered: false };
      return { ...taken, sessionTokens: {}, endedTokens };
    }
    const { name, terminal, claudeCommand, codexCommand, trustFolders, remoteAnswers } = now;
    const kept = { name, terminal, claudeCommand, codexCommand, trustFolders, remoteAnswers };
    const gone = Object.fromEntries(Object.keys(now).map((field) => [field, undefined]));
    return { ...gone, ...defaults(), ...kept, userId };
  });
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
    return (
      kept && {
        folders: { ...now.folders, ...kept.folders },
        areaFolders: { ...now.areaFolders, ...kept.areaFolders },
        taskFolders: { ...now.taskFolders, ...kept.taskFolders },
        servers: { ...now.servers, ...kept.servers },
      }
    );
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
