import { activeDevice, computerAccessProblem } from "../account/connection.ts";
import { conversationFolder } from "../agents/conversations.ts";
import { DRIVERS } from "../agents/driver.ts";
import { openUrl } from "../agents/process.ts";
import { runsHere } from "../agents/this-device.ts";
import { cliCommand } from "../agents/tools.ts";
import { errorText } from "../device/failures.ts";
import { folderProblem } from "../device/folders.ts";
import { isRandomId, isUuid } from "../device/random-id.ts";
import { sessionFolder } from "../device/session-files.ts";
import { issueSessionToken } from "../device/tokens.ts";
import { AGENT_LABEL, APP_LABEL, CLOUD_LABEL, CLOUD_PULL } from "../domain/agents.ts";
import { isNeutralEvent, reopenedText } from "../domain/attention.ts";
import { endingOf } from "../domain/counts.ts";
import { momentOf } from "../domain/dates.ts";
import { isLiveSession } from "../domain/sessions.ts";
import { safeText } from "../domain/text.ts";
import type { Agent, EventKind, Session, SessionEvent, Surface, Task } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import type { SessionPatch } from "../store/contract.ts";
import { store } from "../store/facade.ts";
import { withdrawAsk } from "./asks.ts";
import { isSince } from "./from-elsewhere.ts";
import {
  inLaunchQueue,
  installProblem,
  type LaunchResult,
  modelProblem,
  refuse,
  refuseIf,
  succeeded,
} from "./launch.ts";
import { launchMaterial } from "./material.ts";
import { isHandedBack } from "./open-again.ts";
import {
  asksForTrust,
  plannedFolder,
  reopenProblem,
  resolveFolder,
  taskKeyProblem,
  trustAhead,
  withTrustHint,
} from "./place.ts";
import { awaitConnection, knowsTask } from "./signals.ts";
import { keepConversation } from "./telemetry.ts";
import { openTerminal } from "./terminal.ts";

/**
 * Continues a session that stopped, where it ran or in the agent's desktop app. With `reopen` it opens one that still
 * counts as running in a new terminal, for when the old one is gone.
 */
export const resumeSession = (
  sessionId: string,
  target: Surface | null = null,
  reopen = false,
): Promise<LaunchResult> => inLaunchQueue(() => resume(sessionId, target, reopen));

/** For whoever asked for it at that time, in milliseconds: what has been opened there since then is what they wanted. */
export const resumeOnce = (
  sessionId: string,
  target: "desktop" | null,
  askedAt: number,
): Promise<LaunchResult> =>
  inLaunchQueue(async () => {
    const session = await readSession(sessionId);
    const opened = await openedSince(session, target, askedAt);
    return opened ? succeeded(session, opened.text) : resume(sessionId, target, false);
  });

/** How the session was continued there since then, if it was. */
export async function openedSince(
  { id, agent, surface }: Session,
  target: "desktop" | null,
  time: number,
): Promise<SessionEvent | undefined> {
  const isInApp = (target ?? surface) === "desktop";
  return (await store.sessionEvents(id)).find(
    ({ kind, text, at }) =>
      kind === "resumed" && (text === openedInApp(agent)) === isInApp && isSince(at, time),
  );
}

const openedInApp = (agent: Agent) => `Opened in the ${APP_LABEL[agent]}`;

async function resume(sessionId: string, target: Surface | null, reopen: boolean): Promise<LaunchResult> {
  if (MODE !== "desktop") refuse(ONLY_DESKTOP);
  const known = await readSession(sessionId);
  refuseIf(resumeProblem(known, target, reopen));
  const task = await readTask(known);
  const { folder, isOwn } = await resumeFolder(known, task);
  // A session in the cloud is pulled from there into a terminal: none here knows its conversation.
  const isPulled = known.surface === "cloud" && target === "terminal";
  const surface = isPulled ? "cloud" : (target ?? known.surface);
  refuseIf(await agentProblem(known, task, surface));
  // Its agent may have ended while its models were looked up.
  const session = (await store.getSession(sessionId)) ?? known;
  const isElsewhere = surface === "terminal" && (await mayBeOpen(session));

  if (!isOwn) trustAhead(session.agent, folder);
  const hint = surface !== "desktop" && asksForTrust(session.agent, folder);
  const text = await awaitConnection(sessionId, async () => {
    const text = await OPEN[surface]({ session, task, folder });
    await store.addSessionEvent(sessionId, "resumed", text);
    return text;
  });
  // Closing the session had taken its task back.
  if (surface === "terminal" && session.status === "closed" && task.status === "todo") {
    await store.updateTask(task.id, { status: "progress" });
  }
  return succeeded(session, withTrustHint(isElsewhere ? `${text}. ${ONE_PLACE}` : text, hint));
}

const ONE_PLACE = "If its earlier terminal is still open, go on there, or close it first.";

/** Whether the conversation may be open elsewhere. The session can't go on where its agent wouldn't open it again. */
async function mayBeOpen({ id, agent, cliSessionId }: Session): Promise<boolean> {
  if (!cliSessionId) return false;
  const open = await DRIVERS[agent].running.isOpen(cliSessionId, cliCommand(agent));
  if (typeof open === "string") refuse(open);
  if (open !== null) return open;
  // Who has handed work back tells no more of its end.
  const events = await store.sessionEvents(id);
  return events.findLast(({ kind }) => !isNeutralEvent(kind))?.kind !== "ended";
}

/**
 * Starts a new conversation with the session's agent, which reads there what the user wrote back. Answers the message
 * for the user. Only a launch of the queue may call it.
 */
export async function reopenForChanges(sessionId: string): Promise<string> {
  const session = await readSession(sessionId);
  const { agent } = session;
  const task = await readTask(session);
  refuseIf(reopenProblem(session));
  refuseIf(await agentProblem(session, task, "terminal"));
  const { folder, isOwn } = await resumeFolder(session, task);

  if (!isOwn) trustAhead(agent, folder);
  const hint = asksForTrust(agent, folder);
  await openAgain({ session, task, folder }, "changes", (cliSessionId) => ({ cliSessionId }));
  return withTrustHint(`Sent to ${AGENT_LABEL[agent]} in a new terminal`, hint);
}

const ONLY_DESKTOP = "Resume it from the Tavrenly desktop app, which opens terminals on your computer.";

async function readSession(sessionId: string): Promise<Session> {
  refuseIf(await computerAccessProblem());
  if (!isRandomId(sessionId)) refuse("Session not found");
  await activeDevice();
  return (await store.getSession(sessionId)) ?? refuse("Session not found");
}

async function readTask({ taskId }: Session): Promise<Task> {
  const task = (await store.getTask(taskId)) ?? refuse("The task is gone");
  refuseIf(taskKeyProblem(task.key));
  return task;
}

/** Why the session can't be continued on the surface, or without one where it ran. */
export function resumeProblem(session: Session, target: Surface | null, reopen = false): string | null {
  const inTerminal = session.surface === "terminal";
  if (target === "cloud") return "A session can't move into the cloud. Start a new one there instead.";
  if (session.surface !== "cloud" && !runsHere(session.deviceId)) {
    return "That session ran on another computer. Resume it there.";
  }
  if (!target && !reopen && inTerminal && isLiveSession(session)) {
    return "That session is still running in its terminal. If its terminal is gone, reopen it in a new one.";
  }
  if (reopen && (target || !inTerminal)) return "Only a session in a terminal reopens in a new one.";
  return null;
}

/** Why the session's agent can't be opened there on this computer. */
export function openProblem({ agent }: Session, surface: Surface): string | null {
  // Another cloud is opened by its address.
  return surface === "cloud" && !CLOUD_PULL[agent] ? null : installProblem(agent, surface);
}

const agentProblem = async (session: Session, task: Task, surface: Surface): Promise<string | null> =>
  openProblem(session, surface) ?? modelProblem(task, session.agent, surface);

/** The folder that the session's conversation worked in, where an agent still can. */
async function ownFolder({ agent, surface, cliSessionId }: Session): Promise<string | null> {
  const own = surface === "cloud" ? null : await conversationFolder(agent, cliSessionId);
  return own && !folderProblem(own) ? own : null;
}

/** The folder in which the session would go on. It may not exist. */
export const nextFolder = async (session: Session, task: Task): Promise<string | null> =>
  (await ownFolder(session)) ?? plannedFolder(task);

async function resumeFolder(session: Session, task: Task): Promise<{ folder: string; isOwn: boolean }> {
  const own = await ownFolder(session);
  if (own) return { folder: own, isOwn: true };
  const place = resolveFolder(task);
  if ("error" in place) refuse(place.error);
  return { folder: place.folder, isOwn: false };
}

type Continued = { session: Session; task: Task; folder: string };

/** Each opens the agent and answers what it did. */
const OPEN: Record<Surface, (continued: Continued) => Promise<string>> = {
  async terminal(continued) {
    const { status, cliSessionId } = continued.session;
    await openAgain(continued, "resume", (conversation) => ({
      endedAt: null,
      cliSessionId: conversation ?? cliSessionId,
      ...((status === "closed" || status === "failed") && { status: "running" }),
    }));
    return reopenedText(isLiveSession({ status }));
  },

  async desktop({ session: { agent, surface, cliSessionId } }) {
    const conversation = surface === "terminal" && isUuid(cliSessionId) ? cliSessionId : null;
    refuseIf(await openUrl(DRIVERS[agent].launch.appLink.resume(conversation)));
    return openedInApp(agent);
  },

  async cloud({ session: { id, agent, url }, task, folder }) {
    const { page, tasks } = DRIVERS[agent].launch.cloud;
    const pull = CLOUD_PULL[agent];
    if (!pull) {
      refuseIf(await openUrl(tasks?.isLink(url) ? url : page));
      return `Opened ${CLOUD_LABEL[agent]}`;
    }
    const command = `${cliCommand(agent)} ${pull}`;
    const title = safeText(`${task.key} · teleport`, 60);
    refuseIf(await openTerminal({ scripts: sessionFolder(id), folder, title, command }));
    return `Opened a terminal to pull the cloud session in (${agent} ${pull})`;
  },
};

/** Opens the session's agent in a new terminal. When that fails, the session stays as it was. */
async function openAgain(
  { session, task, folder }: Continued,
  kind: "resume" | "changes",
  changed: (conversation: string | null) => SessionPatch,
): Promise<void> {
  const { id, agent, status, endedAt, cliSessionId } = session;
  const title = safeText(`${task.key} · ${AGENT_LABEL[agent]}`, 60);
  const asks = await store.listAsks({ sessionIds: [id], status: ["pending"] });
  const known = kind === "changes" || (await goesOn(session)) ? session : { ...session, cliSessionId: null };
  let problem: string | null;
  try {
    const scripts = sessionFolder(id);
    const token = issueSessionToken(id, task.id, endingOf(task), task.doneWhen);
    const material = await launchMaterial({ scripts, session: known, task, kind, token, folder });
    await store.updateSession(id, { ...changed(material.conversation), folder });
    problem = await openTerminal({ scripts, folder, title, token, ...material });
  } catch (failure) {
    problem = errorText(failure);
  }
  if (problem) {
    await store.updateSession(id, { status, endedAt, cliSessionId, folder: session.folder });
    refuse(problem);
  }
  if (kind === "changes" && cliSessionId) await keepConversation(id, cliSessionId);
  // Nobody would hear the answers any more: the agent asks again in its new terminal.
  for (const ask of asks) await withdrawAsk(ask.id).catch(() => {});
}

/** What also happens to a session whose agent doesn't work. */
const NO_WORK: readonly string[] = [
  "resumed",
  "connected",
  "setup",
  "ended",
  "closed",
  "done",
] satisfies EventKind[];

/**
 * Whether there is a conversation to go on with. An agent that is given the id of its own before it begins one never does
 * in a terminal that didn't open or was closed at its first question.
 */
async function goesOn(session: Session): Promise<boolean> {
  const { id, agent, cliSessionId } = session;
  const { keepsFor } = DRIVERS[agent].launch;
  if (!keepsFor || !cliSessionId || (await conversationFolder(agent, cliSessionId))) return true;
  const events = await store.sessionEvents(id);
  if (!knowsTask(events)) return false;
  const worked = events.findLast(({ kind }) => !NO_WORK.includes(kind))!;
  if (Date.now() - momentOf(worked.at) < keepsFor) return true;
  // In a new conversation it would do its work again.
  if (isHandedBack(session)) refuse(`${AGENT_LABEL[agent]} has deleted this conversation.`);
  return false;
}
