import { activeDevice } from "../account/connection.ts";
import { harnessAgent } from "../domain/agents.ts";
import { toStamp } from "../domain/dates.ts";
import { LIVE_STATUSES, outsideConversation } from "../domain/sessions.ts";
import type { Harness, OtherSession, Task } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { store, together } from "../store/facade.ts";
import { inLaunchQueue, type LaunchResult, refuse, succeeded } from "./launch.ts";
import { lookSoon } from "./living.ts";
import { attachedConversations, otherSessionHere } from "./outside.ts";

/** A session that the user started without the planner, as its list names it, and the task it works on. */
export type OutsideSession = {
  /** "here", or the account's computer that told of it. */
  computer: string;
  harness: Harness;
  ref: string;
  /** Null makes a task with the title and project. */
  taskId: number | null;
  title: string | null;
  projectId: string | null;
};

/** From then on the planner follows the conversation like those that it started. */
export const attachOutsideSession = (outside: OutsideSession): Promise<LaunchResult> =>
  inLaunchQueue(() => attach(outside));

async function attach(outside: OutsideSession): Promise<LaunchResult> {
  const { session: found, ...place } = (await find(outside)) ?? refuse("That session isn't there any more");
  const conversation = outsideConversation(found) ?? found.ref;
  if ((await attachedConversations()).has(conversation)) refuse("That session is attached to a task already");
  const agent = harnessAgent(found.harness);
  const goesOn = found.state !== "idle";
  const task = await taskFor(outside, found, goesOn);
  // A closed session that had it before begins a new one when it is resumed.
  const before = (await store.listSessions()).filter(({ cliSessionId }) => cliSessionId === conversation);

  // It counts as running only once its events say that the agent knows its task.
  const session = await store.createSession({
    ...place,
    taskId: task.id,
    agent,
    surface: found.harness.endsWith("-app") ? "desktop" : "terminal",
    status: "closed",
    startedAt: toStamp(new Date(found.startedAt)),
    cliSessionId: conversation,
  });
  const begins = goesOn && (task.status === "todo" || task.status === "backlog");
  await together(
    ["addSessionEvent", session.id, "attached", "You attached a session started outside Tavrenly"],
    [
      "updateSession",
      session.id,
      goesOn ? { status: "running" } : { endedAt: toStamp(new Date(found.activeAt)) },
    ],
    ...(begins ? [["updateTask", task.id, { status: "progress" }] as const] : []),
    ...before.map(({ id }) => ["updateSession", id, { cliSessionId: null }] as const),
  );
  lookSoon();
  return succeeded(session, `Attached to ${task.key}`);
}

type Found = { session: OtherSession; folder: string | null; deviceId: string | null };

async function find({ computer, harness, ref }: OutsideSession): Promise<Found | null> {
  if (computer === "here") {
    if (MODE !== "desktop") return null;
    const found = await otherSessionHere(harness, ref);
    return found && { ...found, deviceId: (await activeDevice()).deviceId };
  }
  const device = await store.getDevice(computer);
  const session = device?.otherSessions.find((other) => other.harness === harness && other.ref === ref);
  return session ? { session, folder: null, deviceId: computer } : null;
}

async function taskFor(outside: OutsideSession, found: OtherSession, goesOn: boolean): Promise<Task> {
  const { taskId } = outside;
  if (taskId === null) {
    const project = outside.projectId ? await store.getProject(outside.projectId) : null;
    const title = outside.title?.trim() || found.title || "Untitled session";
    return store.createTask({ title, projectId: project?.id, agent: harnessAgent(found.harness) });
  }
  const task = (await store.getTask(taskId)) ?? refuse("Task not found");
  if (task.agent === "human") {
    refuse(`${task.key} is marked as yours. Hand it to Claude Code or Codex first.`);
  }
  const live = goesOn ? await store.listSessions({ taskId, status: LIVE_STATUSES }) : [];
  if (live.length > 0) refuse(`${task.key} already has a running session`);
  return task;
}
