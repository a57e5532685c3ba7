/* not translated */
import { NO_AGENT_TOOLS } from "./agents.ts";
import type { AgentExtras, Device, Project, Session, Settings, Task } from "./types.ts";

// Records for the tests of the planning modules: a test names only the fields that matter to it.

export const SETTINGS: Settings = {
  workStart: "09:00",
  workEnd: "17:00",
  lunchStart: "12:30",
  lunchEnd: "13:30",
  workDays: [1, 2, 3, 4, 5],
};

/**
 * `change` is spread last, so a field named in it wins, even when it is null or undefined. Key,
 * title and sort order follow the id: tasks made with rising ids are already in order.
 */
export function taskOf(id: number, change: Partial<Task> = {}): Task {
  return {
    id,
    key: `WRK-${id}`,
    areaId: "work",
    projectId: null,
    title: `Task ${id}`,
    description: "",
    status: "todo",
    priority: 0,
    dueDate: null,
    plannedDate: null,
    plannedTime: null,
    estimateMin: 60,
    relatedProjectId: null,
    repeat: null,
    labels: [],
    doneWhen: [],
    needs: [],
    reminder: null,
    agent: null,
    runIn: null,
    deviceId: null,
    folder: null,
    modelSettings: null,
    sortOrder: id,
    createdAt: "2026-02-01T09:00:00",
    updatedAt: "2026-02-01T09:00:00",
    completedAt: null,
    subtasks: [],
    ...change,
  };
}

/**
 * Shares the area "work" with taskOf, but a task belongs to the project only when the test sets
 * its projectId. Without a targetDate in `change`, projectTargets leaves the project out.
 */
export function projectOf(id: string, change: Partial<Project> = {}): Project {
  return {
    id,
    areaId: "work",
    name: id,
    color: null,
    startDate: null,
    targetDate: null,
    folder: null,
    deviceId: null,
    codexEnv: null,
    repo: null,
    agent: null,
    afterProjectId: null,
    sort: 0,
    ...change,
  };
}

/**
 * The first `done` steps are finished: 2 of 3 gives true, true, false. Ids start at 0 for each
 * task, so they repeat between tasks.
 */
export const subtasksOf = (taskId: number, done: number, all: number): Task["subtasks"] =>
  Array.from({ length: all }, (_, sort) => ({ id: sort, taskId, title: "Step", done: sort < done, sort }));

/**
 * The id comes from the task, so a second session of the same task needs its own id in `change`.
 * The status is "finished" while finishedAt stays null; a test that depends on the time has to
 * give it.
 */
export function sessionOf(taskId: number, change: Partial<Session> = {}): Session {
  return {
    id: `session-${taskId}`,
    taskId,
    agent: "claude",
    surface: "terminal",
    deviceId: null,
    folder: null,
    branch: null,
    url: null,
    status: "finished",
    startedAt: "2026-03-02T08:00:00",
    finishedAt: null,
    endedAt: null,
    note: null,
    cliSessionId: null,
    usage: null,
    ...change,
  };
}

/** A computer of the account; `extras` are what Claude Code has there. */
export function deviceOf(id: string, change: Partial<Device> = {}, extras?: Partial<AgentExtras>): Device {
  // Builds a new object around the shared constant, with empty lists for the extras that aren't
  // named. Without `extras`, both agents point to NO_AGENT_TOOLS itself, so a test that altered
  // one in place would alter it for all.
  const tools = extras
    ? { ...NO_AGENT_TOOLS, extras: { mcp: [], plugins: [], skills: 0, hooks: [], ...extras } }
    : NO_AGENT_TOOLS;
  // The spread isn't deep: `agents` in `change` replaces both entries, and `extras` is lost with
  // them.
  return {
    id,
    name: id,
    platform: "win32",
    remoteStart: "auto",
    remoteCode: false,
    agents: { claude: tools, codex: NO_AGENT_TOOLS },
    createdAt: "",
    lastSeenAt: null,
    checkedAt: null,
    revokedAt: null,
    isDefault: false,
    appVersion: null,
    otherSessions: [],
    ...change,
  };
}
