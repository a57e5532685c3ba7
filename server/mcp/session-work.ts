import { isDeepStrictEqual } from "node:util";
import { DRIVERS } from "../agents/driver.ts";
import { agentExtras, folderExtras, serverChoices, sortReported } from "../agents/extras.ts";
import { noteAccountServers, runsHere } from "../agents/this-device.ts";
import { projectServers } from "../device/bindings.ts";
import { deviceConfig } from "../device/config.ts";
import { removeImageFiles, storeImage } from "../device/images.ts";
import { isRandomId } from "../device/random-id.ts";
import { tokenOfSession } from "../device/tokens.ts";
import { AGENT_LABEL, agentFor, MCP_NAME, OLD_MCP_NAME } from "../domain/agents.ts";
import { mcpProblemsOf, mcpProblemsText, STARTED_OUTSIDE } from "../domain/attention.ts";
import type { Agent, Session, SessionAsk, StoredImage, Task } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import { activeSession } from "../sessions/lifecycle.ts";
import { plannedFolder } from "../sessions/place.ts";
import { store } from "../store/facade.ts";
import { currentCaller, sessionCaller } from "./caller.ts";
import { taskByKey } from "./lookups.ts";
import { refuse } from "./refusal.ts";

// Which session an agent's call is about, and what it says of itself.

/** The session whose agent calls; null for the user's own agents. It speaks for its own task alone. */
async function ownSession(task: Task, sessionId?: string): Promise<Session | null> {
  const caller = sessionCaller();
  if (!caller) return null;
  const session = await store.getSession(caller.sessionId);
  const isOwn =
    caller.taskId === task.id &&
    session?.taskId === caller.taskId &&
    (!sessionId || sessionId === caller.sessionId);
  if (session && isOwn) return session;
  const own = session && (await store.getTask(session.taskId));
  refuse(
    `This session works on ${own?.key ?? "another task"}${session ? ` (session ${session.id})` : ""}; it can only report on that task.`,
  );
}

/**
 * The task that an agent works on. The key of a deleted one comes back, so its session has to be there still. Agents
 * without one may give any other words.
 */
export async function workTask(key: string, sessionId?: string): Promise<Task> {
  const isGone = isRandomId(sessionId) && !sessionCaller() && !(await store.getSession(sessionId));
  return isGone ? refuse(goneText(key, sessionId)) : taskByKey(key);
}

export const goneText = (key: string, sessionId: string) =>
  `The user's plan has no session ${sessionId} any more: its task is gone, and ${key} may be another one now. If get_task shows the task you work on, call again without session. If not, stop here and ask in this conversation.`;

/** The session that a call on a task is about. */
export const workSession = async (task: Task, sessionId?: string): Promise<Session | null> =>
  (await ownSession(task, sessionId)) ?? activeSession(task.id, sessionId);

/** The same for a hand-back: a session that has finished may report again. */
export async function sessionToFinish(task: Task, sessionId?: string): Promise<Session | null> {
  const session = await workSession(task, sessionId);
  if (session) return session;
  const latest = await store.latestSession(task.id);
  return latest?.status === "finished" ? latest : null;
}

/** Whether the session's own agent calls. The user's agents may also speak for one that the planner started. */
export const isOwnAgent = ({ id, deviceId }: Session): boolean =>
  sessionCaller() !== null || (runsHere(deviceId) && !tokenOfSession(id));

/** The Done when items that the agent of each session read last: their numbers mean these. */
const doneWhenRead = processWide("done-when-read", () => new Map<string, readonly string[]>());

/**
 * Notes that an agent reads or writes the Done when items of the task that it works on, and tells whether it knew others.
 * Of the user's own agents only the `session` tells which works on it.
 */
export function noteDoneWhen({ id, doneWhen }: Task, session?: Session | null): boolean {
  const caller = sessionCaller();
  const reader = caller
    ? caller.taskId === id && caller.sessionId
    : session && isOwnAgent(session) && session.id;
  if (!reader) return false;
  // The planner may have been updated since it read them.
  const known = doneWhenRead.get(reader) ?? tokenOfSession(reader)?.doneWhen ?? doneWhen;
  doneWhenRead.set(reader, doneWhen);
  return !isDeepStrictEqual(known, doneWhen);
}

export function refuseHumanTask({ key, agent }: Task): void {
  if (agent !== "human") return;
  refuse(
    `${key} is marked as the user's own task (human), so it never gets an agent session. Ask the user before changing that with update_task.`,
  );
}

export async function taskAgent(task: Task): Promise<Agent> {
  const project = task.projectId ? await store.getProject(task.projectId) : null;
  return agentFor(task, project?.agent);
}

/** Records the session of an agent that took up a task by itself. */
export async function startOutsideSession(task: Task, agent?: Agent): Promise<Session> {
  refuseHumanTask(task);
  const session = await store.createSession({
    taskId: task.id,
    agent: agent ?? currentCaller().agent ?? (await taskAgent(task)),
    status: "running",
    ...(MODE === "desktop" && { folder: plannedFolder(task), deviceId: deviceConfig().deviceId }),
  });
  await store.addSessionEvent(session.id, "started", STARTED_OUTSIDE);
  return session;
}

/** What the user answered, for an agent to read. */
export const answerText = ({ text, answer }: SessionAsk) => `Asked: ${text}\nThe user answered: ${answer}`;

type GivenImage = { path: string; caption?: string };

/** Takes all images in, or none. Their paths may start at the folder in which the session's agent works. */
export function storeImages(
  images: readonly GivenImage[],
  task: Task,
  session: Session | null,
): { img: StoredImage; caption: string | null }[] {
  const folder = (session && runsHere(session.deviceId) && session.folder) || plannedFolder(task);
  const stored: { img: StoredImage; caption: string | null }[] = [];
  try {
    for (const { path, caption } of images) {
      stored.push({ img: storeImage(path, folder), caption: caption?.trim() || null });
    }
    return stored;
  } catch (failure) {
    removeImageFiles(stored.map(({ img }) => img.file));
    if (!(failure instanceof Error) || failure.name !== "ImageError") throw failure;
    const again = images.length > 1 ? " Nothing was recorded; fix it and call again." : "";
    refuse(failure.message + again);
  }
}

export type Environment = { model?: string; mcp_servers?: string[] };

/** Records what a session says that it runs with, and which of its configured servers it lacks. */
export async function noteEnvironment(session: Session, task: Task, given: Environment): Promise<void> {
  const { agent, folder } = session;
  const reported = given.mcp_servers
    ?.map((name) => name.trim())
    .filter((name) => /^[\w.@:+-]{1,60}$/.test(name) && name !== MCP_NAME && name !== OLD_MCP_NAME);
  const plugins =
    MODE === "web" ? [] : [...agentExtras(agent).plugins, ...(folder ? folderExtras(folder).plugins : [])];
  const sorted = reported ? sortReported(reported, plugins) : null;
  const model = given.model
    ?.replace(/[^\w .:()/+-]/g, "")
    .trim()
    .slice(0, 80);

  if (model || sorted) {
    const groups = sorted && [
      sorted.own.length > 0 && `the MCP servers ${sorted.own.join(", ")}`,
      sorted.account.length > 0 && `the Claude account's connectors ${sorted.account.join(", ")}`,
      sorted.plugins.length > 0 && `the servers of its plugins ${sorted.plugins.join(", ")}`,
    ];
    const servers = groups && (groups.filter(Boolean).join("; ") || "no other MCP servers");
    const runs = [model && `runs as ${model}`, servers && `${model ? "" : "runs "}with ${servers}`];
    const text = `${AGENT_LABEL[agent]} says it ${runs.filter(Boolean).join(", ")}`;
    await store.addSessionEvent(session.id, "environment", text);
  }

  const isLaunched = sessionCaller()?.sessionId === session.id && folder;
  if (!isLaunched || !sorted || !DRIVERS[agent].settings.namesServers) return;
  const chosen = projectServers(task.projectId);
  // Tools carry the names of their servers with other signs.
  const keyOf = (name: string) => name.replace(/[^\w-]/g, "_");
  const there = new Set(sorted.own.map(keyOf));
  const configured = chosen ?? serverChoices(folder)[agent];
  const missing = configured.filter(
    (name) => name !== MCP_NAME && name !== OLD_MCP_NAME && !there.has(keyOf(name)),
  );
  const label = AGENT_LABEL[agent];
  if (missing.length > 0) {
    await store.addSessionEvent(session.id, "mcp_status", mcpProblemsText(label, missing));
  } else if (mcpProblemsOf(await store.sessionEvents(session.id))) {
    await store.addSessionEvent(
      session.id,
      "mcp_status",
      `All its MCP servers are available to ${label} now`,
    );
  }
  if (!chosen) await noteAccountServers(agent, sorted.account).catch(() => {});
}
