import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { activeDevice, computerAccessProblem } from "../account/connection.ts";
import { noteStart } from "../agents/diff.ts";
import { DRIVERS } from "../agents/driver.ts";
import { deviceIdFor, runsHere } from "../agents/this-device.ts";
import { cliProblem, localTools, refreshAgentModels, toolsCheckedAt } from "../agents/tools.ts";
import { errorText } from "../device/failures.ts";
import { repoRoot } from "../device/folders.ts";
import { sessionFolder } from "../device/session-files.ts";
import {
  AGENT_LABEL,
  APP_LABEL,
  agentFor,
  CLOUD_LABEL,
  canRun,
  isAgent,
  noCloudText,
} from "../domain/agents.ts";
import { modelSelectionProblem } from "../domain/models.ts";
import { isLiveSession } from "../domain/sessions.ts";
import { cut, safeText } from "../domain/text.ts";
import type { Agent, Session, Surface, Task } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import { store, together } from "../store/facade.ts";
import {
  asksForTrust,
  plannedSurface,
  resolveFolder,
  taskKeyProblem,
  trustAhead,
  withTrustHint,
} from "./place.ts";
import { type Opening, openAgent } from "./surfaces.ts";

const REASON_TEXT = /* translated */ {
  you: "you started it here",
  approved: "you allowed a request",
  remote: "a request with a fresh 2FA code",
  remoteNoCode: "a request without a 2FA code, as this computer allows",
  agent: "an agent's request from elsewhere, as this computer allows",
};

/** What a request was allowed for. */
export type LaunchSnapshot = Pick<Task, "key" | "modelSettings"> & {
  agent: Agent;
  /** As `plannedFolder` gave it. */
  folder: string;
  surface: Surface;
};

export type LaunchOptions = {
  agent?: Agent | null;
  surface?: Surface | null;
  reason: keyof typeof REASON_TEXT;
  /** The session starts only while the task is still what the request was allowed for. */
  expect?: LaunchSnapshot;
};

export type LaunchResult = { ok: true; session: Session; message: string } | { ok: false; error: string };

class LaunchRefusal extends Error {
  override name = "LaunchRefusal";
}

/** Ends a launch with a sentence for the user. */
export function refuse(problem: string): never {
  throw new LaunchRefusal(problem);
}

export function refuseIf(problem: string | null): void {
  if (problem) refuse(problem);
}

const queue = processWide("launches", () => ({ last: Promise.resolve() as Promise<unknown> }));

/** Runs the work while no agent is being opened, whose session and task change one after the other. */
export function betweenLaunches<Result>(work: () => Promise<Result>): Promise<Result> {
  const result = queue.last.then(work);
  queue.last = result.catch(() => {});
  return result;
}

/** Runs one launch after the other, so that each sees the sessions of those before it. */
export const inLaunchQueue = (launch: () => Promise<LaunchResult>): Promise<LaunchResult> =>
  betweenLaunches(launch).catch((failure): LaunchResult => {
    if (failure instanceof LaunchRefusal) return { ok: false, error: failure.message };
    throw failure;
  });

/** For whoever asked from elsewhere: they hear also of a launch that broke off. */
export const orWhyNot = (launch: Promise<LaunchResult>): Promise<LaunchResult> =>
  launch.catch((failure) => ({ ok: false, error: errorText(failure) }));

/** Starts an agent on the task. It answers once the agent is open, or with why it can't be. */
export const startSession = (taskId: number, options: LaunchOptions): Promise<LaunchResult> =>
  inLaunchQueue(() => start(taskId, options));

async function start(taskId: number, options: LaunchOptions): Promise<LaunchResult> {
  if (MODE !== "desktop") refuse("Sessions start in the Tavrenly desktop app.");
  refuseIf(await computerAccessProblem());
  const { deviceId } = await activeDevice();
  const task = await store.getTask(taskId);
  if (!task) refuse("Task not found");
  const { key } = task;
  refuseIf(taskKeyProblem(key));
  if (task.agent === "human") {
    refuse(`${key} is marked as yours. Hand it to Claude Code or Codex before starting a session.`);
  }
  const sessions = await store.listSessions({ taskId });
  if (sessions.some(isLiveSession)) refuse(`${key} already has a running session`);

  const project = task.projectId ? await store.getProject(task.projectId) : null;
  const agent = options.agent ?? agentFor(task, project?.agent);
  if (!isAgent(agent)) refuse("Unknown agent");
  const computer = deviceIdFor(task.deviceId, project?.deviceId);
  if (!runsHere(computer)) {
    const name = safeText((await store.getDevice(computer!))?.name ?? "", 80) || "another computer";
    refuse(`${key} runs on ${name}. Start it there, or pick this computer in its details.`);
  }

  const surface = options.surface ?? plannedSurface(task, agent);
  refuseIf(installProblem(agent, surface));
  refuseIf(await modelProblem(task, agent, surface));
  const { cloud, keepsFor } = DRIVERS[agent].launch;
  if (surface === "cloud") refuseIf(cloud.tasks?.problem(project) ?? null);
  const place = resolveFolder(task, sessions.length === 0);
  if ("error" in place) refuse(place.error);
  const { folder } = place;
  if (surface === "cloud" && !repoRoot(folder)) {
    refuse(
      `${CLOUD_LABEL[agent]} works on a git repository, and ${folder} isn't in one. Give ${key} or its project a repository folder.`,
    );
  }
  const found: LaunchSnapshot = { key, agent, folder, surface, modelSettings: task.modelSettings };
  if (options.expect && !isDeepStrictEqual({ ...options.expect }, found)) {
    refuse(
      `${key} changed after you allowed it (its task, agent, folder, model settings or where it runs). Ask for the session again.`,
    );
  }

  const session = await store.createSession({
    taskId,
    agent,
    surface,
    folder,
    deviceId,
    // Only there are agents told to make one.
    branch: surface === "cloud" ? `agent/${key.toLowerCase()}` : null,
    cliSessionId: keepsFor && surface === "terminal" ? randomUUID() : null,
  });
  return launchSession({ session, task, folder, project, reason: REASON_TEXT[options.reason] });
}

/** Opens the agent of a session that was just made. When that fails, so has the session. */
async function launchSession(launch: Omit<Opening, "scripts" | "title">): Promise<LaunchResult> {
  const { session, task, folder } = launch;
  const { id, agent, surface } = session;
  const label = (surface === "cloud" ? CLOUD_LABEL : AGENT_LABEL)[agent];
  let message: string;
  try {
    if (task.agent !== agent) await store.updateTask(task.id, { agent });
    const scripts = sessionFolder(id);
    if (surface !== "cloud" || !DRIVERS[agent].launch.cloud.tasks) trustAhead(agent, folder);
    const hint = surface !== "desktop" && asksForTrust(agent, folder);
    if (surface !== "cloud") await noteStart(id, folder);
    const title = safeText(`${task.key} · ${label}`, 60);
    message = withTrustHint(await openAgent({ ...launch, scripts, title }), hint);
  } catch (failure) {
    const error = errorText(failure);
    const note = cut(error, 2000);
    // It never ran.
    await together(
      ["updateSession", id, { status: "failed", endedAt: session.startedAt, note }],
      ["addSessionEvent", id, "failed", note],
    );
    return { ok: false, error };
  }
  // A quick agent may have handed the task back by now.
  const status = (await store.getTask(task.id))?.status;
  if (status === "todo" || status === "backlog") await store.updateTask(task.id, { status: "progress" });
  return succeeded(session, message);
}

/** The answer of a launch that worked, with the session as it is now. */
export async function succeeded(session: Session, message: string): Promise<LaunchResult> {
  return { ok: true, session: (await store.getSession(session.id)) ?? session, message };
}

/** As people know the agent's command-line tool. */
const cliLabel = (agent: Agent) => `${AGENT_LABEL[agent]} CLI (${agent})`;

/** Why this computer can't open the agent there. */
export function installProblem(agent: Agent, surface: Surface): string | null {
  const tools = localTools()[agent];
  if (toolsCheckedAt() && !canRun(tools, surface)) {
    if (surface === "desktop") return `The ${APP_LABEL[agent]} isn't installed on this computer.`;
    if (surface === "cloud" && tools.cli) return noCloudText(agent);
    if (surface === "cloud") {
      return `${CLOUD_LABEL[agent]} sessions start from the ${cliLabel(agent)}, which isn't installed on this computer.`;
    }
    const missing = `The ${cliLabel(agent)} isn't installed on this computer.`;
    return tools.app ? `${missing} Run it in the ${APP_LABEL[agent]} instead.` : missing;
  }
  return surface === "desktop" ? null : cliProblem(agent);
}

/** Why the models chosen for the task can't be used there. */
export async function modelProblem(
  { modelSettings }: Pick<Task, "modelSettings">,
  agent: Agent,
  surface: Surface,
): Promise<string | null> {
  if (!modelSettings) return null;
  return modelSelectionProblem(modelSettings, agent, surface, await refreshAgentModels(agent));
}
