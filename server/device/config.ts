import { randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { AGENTS } from "../domain/agents.ts";
import type { Agent, LaunchStatus, RemoteStart } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import { dataDir } from "./data-dir.ts";
import { holdsAny, safeStat } from "./folders.ts";
import { readSecureJson, writeSecureJson } from "./protected-files.ts";

export type SessionToken = {
  sessionId: string;
  taskId: number;
  /** How the task had ended already when the agent was started on it. Earlier versions didn't note it. */
  taskEnding?: string | null;
  /** The Done when items that the task had by then. */
  doneWhen?: string[];
  issuedAt: string;
  expires: number;
};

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
export type Decision = ({ of: "launch"; status: LaunchStatus } | { of: "folder"; status: string }) & {
  requestId: string;
  sessionId?: string;
  note?: string;
};

/** Decided at that time, in milliseconds. */
type Untold = Decision & { at: number };

/** What starts each agent here. */
export type AgentCommands = Record<`${Agent}Command`, string>;

const commands = (commandOf: (agent: Agent) => string) =>
  Object.fromEntries(AGENTS.map((agent) => [`${agent}Command`, commandOf(agent)])) as AgentCommands;

export type DeviceConfig = AgentCommands & DeviceRecord;

/** Everything that belongs to this computer rather than to the plan. */
type DeviceRecord = Bindings & {
  /** The account that the record belongs to. */
  userId: string | null;
  /** This computer's id in the account. */
  deviceId: string | null;
  /** The sign-in for which this computer last claimed its id. */
  claimedSession: string | null;
  name: string;
  terminal: string;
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
  untold?: Untold[];
  /** How often sessions or images were stored in the account while this computer had no id there. */
  storedWithoutId?: number;
  /** Whether the local plan shares no images and diffs with an account's: earlier versions moved plans so. */
  hasOwnFiles?: boolean;
  /** The sessions whose agents lost their access, by the plan they worked for: "local", or an account's user. */
  cutOff?: Record<string, string[] | undefined>;
};

export const newOwnerToken = () => `tn_${randomBytes(32).toString("base64url")}`;

function defaults(): DeviceConfig {
  return {
    userId: null,
    deviceId: null,
    claimedSession: null,
    name: hostname().slice(0, 80) || "This computer",
    terminal: "wt",
    ...commands((agent) => agent),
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
  /** Which state of the file that was. */
  state: "",
  changes: 0,
  /** What a full disk kept from being saved. */
  unsaved: [] as Change[],
}));

/** How often the record has changed in this process: pages show much of it. */
export const deviceChanges = () => held.changes;

/** Whoever goes through the tasks asks for each, and the system would take a while to answer so often. */
let wasLookedAt = false;

/**
 * This computer's record, read again once another server on the same folder has changed it. It is shared: only
 * `updateDevice` changes it.
 */
export function deviceConfig(): DeviceConfig {
  if (held.config && wasLookedAt) return held.config;
  wasLookedAt = true;
  queueMicrotask(() => {
    wasLookedAt = false;
  });
  const state = stateOfFile();
  if (held.config && held.state === state) return held.config;
  const config = readConfig();
  if (held.config) held.changes += 1;
  held.state = state;
  return hold(config);
}

/** Each write replaces the file by another one. */
function stateOfFile(): string {
  const { ino, mtimeMs, size } = safeStat(configFile()) ?? {};
  return [ino, mtimeMs, size].join();
}

/** The record as its file has it, or as it was last where that is gone. */
function readConfig(): DeviceConfig {
  const stored = readSecureJson(configFile()) as Partial<DeviceConfig> | null;
  let config = stored ? { ...defaults(), ...stored } : (held.config ?? defaults());
  for (const change of held.unsaved) config = { ...config, ...change(config) };
  return config;
}

/** The record for whoever changes it. All visitors of a hosted server would share one. */
function configToChange(): DeviceConfig {
  if (MODE === "web") {
    throw /* not translated */ new Error("A hosted server keeps nothing of its visitors' computers.");
  }
  return readConfig();
}

/** Another server may work with the same folder: each change is made to what the file holds by then. */
export function updateDevice(change: Change | Partial<DeviceConfig>): DeviceConfig {
  const now = configToChange();
  const patch = typeof change === "function" ? change(now) : change;
  if (!patch) return hold(now);
  const config = { ...now, ...patch };
  writeSecureJson(configFile(), config);
  held.state = stateOfFile();
  held.unsaved = [];
  held.changes += 1;
  return hold(config);
}

/** The same for what must hold from now on: a disk that is full by then saves it with the next change. */
export function updateDeviceAtOnce(change: Change): void {
  const now = configToChange();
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
      return {
        userId,
        deviceId: null,
        claimedSession: null,
        cloudConnectOffered: false,
        hasOwnFiles: true,
        sessionTokens: {},
        endedTokens: Object.keys(now.sessionTokens),
        cutOff: withCutOff(now, "local"),
      };
    }
    const { name, terminal, trustFolders, remoteAnswers, hasOwnFiles } = now;
    const own = commands((agent) => now[`${agent}Command`]);
    const kept = { name, terminal, ...own, trustFolders, remoteAnswers, hasOwnFiles };
    const gone = Object.fromEntries(Object.keys(now).map((field) => [field, undefined]));
    // The other account's sessions are closed there once it is used again.
    return { ...gone, ...defaults(), ...kept, userId, cutOff: withCutOff(now, now.userId) };
  });
}

const MOST_CUT_OFF = 200;

/** What is noted of agents that lost their access, once all those at work have lost that to this plan. */
export function withCutOff({ sessionTokens, cutOff }: DeviceConfig, plan: string): DeviceConfig["cutOff"] {
  const ids = Object.values(sessionTokens).map(({ sessionId }) => sessionId);
  if (ids.length === 0) return cutOff;
  const all = new Set([...ids, ...(cutOff?.[plan] ?? [])]);
  return { ...cutOff, [plan]: [...all].slice(0, MOST_CUT_OFF) };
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
  const command = deviceConfig()[`${agent}Command`];
  return commandProblem(command) ? agent : command.trim();
}
