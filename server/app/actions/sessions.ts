import { deviceIdFor, offeredDevice, runsHere, toolsHere } from "../../agents/this-device.ts";
import { deviceConfig } from "../../device/config.ts";
import { errorText } from "../../device/failures.ts";
import { AGENT_LABEL, agentOf, SURFACES } from "../../domain/agents.ts";
import { deviceWithNeeds, missingFrom, needList } from "../../domain/needs.ts";
import { isLiveSession } from "../../domain/sessions.ts";
import { cut } from "../../domain/text.ts";
import type { ActionResult, Agent, Session, SessionAsk, Surface, Task } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { replaceChanges } from "../../sessions/approvals.ts";
import { askedHere, isLostHold, passOnAnswer, withdrawAsk } from "../../sessions/asks.ts";
import { attachOutsideSession, type OutsideSession } from "../../sessions/attach.ts";
import { type LaunchResult, startSession } from "../../sessions/launch.ts";
import { changesProblem, closeSession, finishTask, requestChanges } from "../../sessions/lifecycle.ts";
import { mayAsk } from "../../sessions/open-again.ts";
import { plannedFolder } from "../../sessions/place.ts";
import { resumeSession } from "../../sessions/resume.ts";
import { store } from "../../store/facade.ts";
import { refreshAndAnswer, refuse, textOf } from "./guard.ts";
import { stepUpProblem, stepUpRefusal } from "./step-up.ts";
import { updateTaskAction } from "./tasks.ts";

const isSurface = (place: unknown) => [null, undefined, ...SURFACES].some((known) => known === place);

/** The work belongs on another computer, which the page offers to ask. */
type Elsewhere = { deviceId: string | null; pinned: boolean; missingHere?: string[] };

const elsewhere = (error: string, computer: Elsewhere): ActionResult => ({
  ok: false,
  error,
  remote: true,
  ...computer,
});

const answerOf = (result: LaunchResult): ActionResult =>
  refreshAndAnswer(result.ok ? { ok: true, message: result.message } : refuse(result.error));

/** `anyway` starts the session here even if this computer lacks a tool that the task needs. */
export async function startSessionAction(
  taskId: number,
  agent: Agent | null,
  place?: Surface | null,
  anyway = false,
): Promise<ActionResult> {
  if (!isSurface(place)) return refuse("Unknown place to run the session");
  if (agent !== null && !Object.hasOwn(AGENT_LABEL, agent)) return refuse("Unknown agent");
  const task = await store.getTask(taskId);
  if (!task) return refuse("Task not found");
  const project = task.projectId ? await store.getProject(task.projectId) : null;
  const worker = agent ?? agentOf(task, project?.agent);
  if (MODE !== "desktop") {
    const computer = offeredDevice(task, project, await store.listDevices(), worker);
    return elsewhere("Choose a computer to start it on.", computer);
  }
  const bound = deviceIdFor(task.deviceId, project?.deviceId);
  if (!runsHere(bound)) {
    return elsewhere(`${task.key} runs on another computer.`, { deviceId: bound, pinned: true });
  }

  const missing =
    worker && task.needs.length > 0 && place !== "cloud"
      ? missingFrom(task.needs, toolsHere(worker, plannedFolder(task)))
      : [];
  if (worker && missing.length > 0 && !anyway && !bound) {
    const better = await betterComputer(task, worker, missing);
    if (better) return better;
  }
  const result = await startSession(taskId, { agent, surface: place, reason: "you" });
  if (!result.ok || !worker || missing.length === 0) return answerOf(result);
  const message = /[.!?]$/.test(result.message) ? result.message : `${result.message}.`;
  return refreshAndAnswer({
    ok: true,
    message: `${message} ${AGENT_LABEL[worker]} doesn't have ${needList(missing)} here, which ${task.key} needs.`,
  });
}

/** The user's other computer on which the agent has all that the task needs, to be offered instead of this one. */
async function betterComputer(task: Task, agent: Agent, missingHere: string[]): Promise<ActionResult | null> {
  const devices = await store.listDevices();
  const other = deviceWithNeeds(task.needs, agent, devices, null, deviceConfig().deviceId);
  if (!other) return null;
  return elsewhere(
    `${task.key} needs ${needList(missingHere)}, which ${AGENT_LABEL[agent]} doesn't have on this computer. ${other.name} has everything it needs.`,
    { deviceId: other.id, pinned: false, missingHere },
  );
}

const isHere = ({ deviceId }: Session) => MODE === "desktop" && runsHere(deviceId);

export async function resumeSessionAction(sessionId: string, place?: Surface | null): Promise<ActionResult> {
  if (!isSurface(place)) return refuse("Unknown place to open the session");
  const session = await store.getSession(sessionId);
  if (!session) return refuse("Session not found");
  const isInCloud = MODE === "desktop" && session.surface === "cloud";
  if (!isInCloud && !isHere(session)) {
    const { deviceId } = session;
    if (deviceId) return elsewhere("Resume it on the computer it ran on.", { deviceId, pinned: true });
    return refuse("This session didn't run on a computer of your account, so it can't be resumed from here.");
  }
  return answerOf(await resumeSession(sessionId, place));
}

/** Opens a session whose terminal is gone in a new one. */
export async function reopenSessionAction(sessionId: string): Promise<ActionResult> {
  if (MODE !== "desktop") {
    return refuse("Reopen it from the Tavrenly desktop app on the computer it runs on.");
  }
  const session = await store.getSession(sessionId);
  if (!session) return refuse("Session not found");
  if (!isHere(session)) return refuse("That session runs on another computer. Reopen it there.");
  const result = await resumeSession(sessionId, null, true);
  return result.ok ? answerOf(result) : refuse(result.error);
}

export async function requestChangesAction(sessionId: string, text: string): Promise<ActionResult> {
  const session = await store.getSession(sessionId);
  if (!session) return refuse("Session not found");
  if (!isHere(session)) {
    const problem = await changesProblem(session, "remote");
    if (problem) return refuse(problem);
    const { deviceId } = session;
    return elsewhere("Send the changes to the computer the session ran on.", { deviceId, pinned: true });
  }
  const result = await requestChanges(sessionId, String(text ?? ""));
  if (result.ok) replaceChanges(sessionId);
  return answerOf(result);
}

/** For work that the user takes over or finds good enough: the task waits for their check. */
export async function finishSessionAction(sessionId: string): Promise<ActionResult> {
  const session = await store.getSession(sessionId);
  if (!session) return refuse("Session not found");
  if (!isLiveSession(session)) return refuse("The session isn't running");
  await finishTask(session.taskId, { by: "you", session });
  const task = await store.getTask(session.taskId);
  return refreshAndAnswer({ ok: true, message: `${task?.key ?? "The task"} waits for your check` });
}

export async function markSessionDoneAction(sessionId: string): Promise<ActionResult> {
  const session = await store.getSession(sessionId);
  return session ? updateTaskAction(session.taskId, { status: "done" }) : refuse("Session not found");
}

export async function closeSessionAction(sessionId: string): Promise<ActionResult> {
  return (await closeSession(sessionId)) ? refreshAndAnswer() : refuse("Session not found");
}

export async function attachSessionAction(given: OutsideSession): Promise<ActionResult> {
  const { computer, harness, ref, taskId, title, projectId } = given;
  const result = await attachOutsideSession({
    computer: String(computer),
    harness,
    ref: String(ref),
    taskId: typeof taskId === "number" ? taskId : null,
    title: typeof title === "string" ? cut(title, 200) : null,
    projectId: typeof projectId === "string" ? projectId : null,
  });
  if (!result.ok) return refuse(result.error);
  return refreshAndAnswer({ ok: true, message: result.message, sessionId: result.session.id });
}

const MOST_ANSWER = 20_000;

/**
 * Gives an agent the answer that it waits for: "allow" or "deny" where it asks for a permission. To another computer's
 * agent it goes by way of the account, with a fresh two-factor code.
 */
export async function answerAskAction(askId: string, answer: string, typedCode = ""): Promise<ActionResult> {
  const ask = await askOf(askId);
  if (ask?.status !== "pending" || Date.parse(ask.expiresAt) <= Date.now()) {
    return refreshAndAnswer(refuse("The agent isn't waiting for this answer any more."));
  }
  const text = textOf(answer).trim().slice(0, MOST_ANSWER);
  if (ask.kind === "permission" && text !== "allow" && text !== "deny") {
    return refuse("Allow it or refuse it.");
  }
  if (!text) return refuse("Write your answer.");
  const session = await store.getSession(ask.sessionId);
  if (!session || !(await mayAsk(session))) {
    return refreshAndAnswer(refuse("That session isn't running any more."));
  }
  const isHere = await askedHere(ask);
  if (!isHere && !ask.remoteOk) {
    return refuse(
      "Its computer takes answers only there. Answer it there, or turn on Answer from elsewhere in that computer's Settings.",
    );
  }
  if (isHere && isLostHold(ask)) return withdrawAskAction(ask.id);
  const code = textOf(typedCode);
  const problem = isHere ? null : await stepUpProblem(code);
  if (problem) return problem;
  try {
    await store.answerAsk(ask.id, text);
  } catch (failure) {
    const refusal = stepUpRefusal(failure, code);
    // Whoever has signed in anew here since it asked is elsewhere to the account.
    if (refusal) return isHere ? withdrawAskAction(ask.id) : refusal;
    return refreshAndAnswer(refuse(errorText(failure)));
  }
  if (!isHere)
    return refreshAndAnswer({ ok: true, message: "Sent. The agent gets it within a few seconds." });
  await passOnAnswer(session, ask);
  return refreshAndAnswer();
}

/** Leaves a question to the agent's own terminal. */
export async function withdrawAskAction(askId: string): Promise<ActionResult> {
  const ask = await askOf(askId);
  if (ask?.status !== "pending") return refreshAndAnswer();
  if (!(await askedHere(ask))) {
    return refuse("Only the computer the session runs on can hand this to its terminal.");
  }
  await withdrawAsk(ask.id);
  return refreshAndAnswer({ ok: true, message: "Answer it in the agent's terminal." });
}

const askOf = (askId: unknown): Promise<SessionAsk | null> | null =>
  typeof askId === "string" ? store.getAsk(askId) : null;
