/*
 * Decides what becomes of the launch requests that are pending for this computer. Each goes
 * through decide, which checks the computer's settings, the task and the session, and then hands
 * it to start, resume or change. These either act at once or ask the user. An answer is told to
 * the account, while null leaves the request pending, so that it is listed again next time. For
 * that reason start, resume and change first look whether the wish was already met.
 */
import { deviceIdFor } from "../agents/this-device.ts";
import type { DeviceConfig } from "../device/config.ts";
import { LIVE_STATUSES } from "../domain/sessions.ts";
import { cut } from "../domain/text.ts";
import type { LaunchRequest, LaunchStatus, Session, Task } from "../domain/types.ts";
import { store } from "../store/facade.ts";
import {
  type Approval,
  askForChanges,
  askToResume,
  askToStart,
  followRequests,
  REPLACED,
} from "./approvals.ts";
import { type FromElsewhere, isSince, takeUp, tellDecision } from "./from-elsewhere.ts";
import { installProblem, type LaunchResult, orWhyNot, startSession } from "./launch.ts";
import { changesProblem, requestChanges } from "./lifecycle.ts";
import { plannedFolder, plannedSurface } from "./place.ts";
import { openedSince, openProblem, resumeOnce, resumeProblem } from "./resume.ts";

/** This computer as the account knows it, with its own rules for what others ask of it. */
type Asked = Pick<DeviceConfig, "remoteStart" | "remoteCode"> & { deviceId: string };

/**
 * Carries out what the account's other computers, the web app and agents ask of this one, holds it or refuses it.
 * Answers whether any of it waited.
 */
export async function takeLaunchRequests(computer: Asked): Promise<boolean> {
  const { deviceId } = computer;
  const requests = await store.listLaunchRequests({ deviceId, status: ["pending"] });
  // Has to run for an empty list too: approvals whose request was decided elsewhere go even when
  // nothing is pending any more.
  followRequests(requests);
  await takeUp("launch", requests, async (request, times) => {
    // Replacement is checked first, so older changes never reach the session, whatever the order
    // of work.
    const answer = isReplaced(request, requests) ? failed(REPLACED) : await decide(request, times, computer);
    if (answer) tellDecision({ of: "launch", requestId: request.id, ...answer });
  });
  // Tells whether anything was pending at the start, even if all of it has been answered by now.
  return requests.length > 0;
}

/** Whoever wrote to a session again has seen what they wrote before. The requests come newest first. */
const isReplaced = (request: LaunchRequest, requests: readonly LaunchRequest[]) =>
  request.kind === "changes" &&
  requests.find(
    ({ kind, targetSessionId }) => kind === "changes" && targetSessionId === request.targetSessionId,
  ) !== request;

/** Null while the request waits for the user of this computer. */
type Answer = { status: LaunchStatus; sessionId?: string; note?: string } | null;

/**
 * Denied is for what this computer's settings or the rule for agents forbid, failed for what can't
 * be carried out.
 */
const denied = (note: string): Answer => ({ status: "denied", note });
const failed = (note: string): Answer => ({ status: "failed", note });

/**
 * A start that fails ends the request with its reason instead of leaving it pending for another
 * try.
 */
const outcomeOf = (result: LaunchResult): Answer =>
  result.ok ? { status: "launched", sessionId: result.session.id } : failed(result.error);

const heldOr = (approval: Approval | null): Answer =>
  approval ? null : failed("That task can't run on this computer");

/**
 * The order of the checks decides which note the sender reads. The settings come before any read
 * of the store, so a computer that takes nothing says so without looking at the task.
 */
async function decide(request: LaunchRequest, times: FromElsewhere, computer: Asked): Promise<Answer> {
  const { kind, taskId, freshCode } = request;
  const isFromAgent = request.requestedVia === "agent";
  if (computer.remoteStart === "off") return denied("Taking sessions from elsewhere is off on this computer");
  if (isFromAgent && kind !== "start") return denied("Agents ask for new sessions only");
  // Only an explicit false lifts the need for a code; a missing setting keeps it. Where it holds,
  // agents are refused even if freshCode is set.
  if (computer.remoteCode !== false && (isFromAgent || !freshCode)) {
    return denied("This computer takes sessions from elsewhere only with a two-factor code");
  }
  const task = await store.getTask(taskId);
  if (!task) return failed("The task is gone");
  if (task.agent === "human") return failed(`${task.key} is marked as yours`);
  if (kind === "start") return start(request, task, times, computer);

  const session = request.targetSessionId ? await store.getSession(request.targetSessionId) : null;
  // Task, agent and computer must all match. A session that doesn't exist fails the first
  // comparison.
  const isFromHere =
    session?.taskId === taskId && session.agent === request.agent && session.deviceId === computer.deviceId;
  if (!isFromHere) return failed("That session didn't run on this computer");
  const goOn = kind === "resume" ? resume : change;
  return goOn(request, task, session, times, computer);
}

async function start(
  { agent, freshCode, ...request }: LaunchRequest,
  task: Task,
  times: FromElsewhere,
  computer: Asked,
): Promise<Answer> {
  const { key, projectId, modelSettings } = task;
  const project = projectId ? await store.getProject(projectId) : null;
  // A task bound to no computer may run here.
  const bound = deviceIdFor(task.deviceId, project?.deviceId);
  if (bound && bound !== computer.deviceId) return failed(`${key} runs on another computer`);

  // Twice asked, or started just before the server was stopped: whoever asked has what they wanted.
  const [live] = await store.listSessions({ taskId: task.id, status: LIVE_STATUSES });
  // A session that was live before the request doesn't answer it, and the request goes on to the
  // checks below.
  if (live?.deviceId === computer.deviceId && isSince(live.startedAt, times.at)) {
    return { status: "launched", sessionId: live.id };
  }

  const isFromAgent = request.requestedVia === "agent";
  const surface = request.surface ?? plannedSurface(task, agent);
  // Checked before the user is asked, so nobody allows a start that can't open.
  const problem = installProblem(agent, surface);
  if (problem) return failed(problem);
  const folder = plannedFolder(task);
  // Without a planned folder, or for the cloud, the auto policy isn't enough and the user is
  // asked.
  if (computer.remoteStart === "auto" && surface !== "cloud" && folder) {
    const reason = freshCode ? "remote" : "remoteNoCode";
    // Hands startSession the state that was judged here, so that it refuses if the task has
    // changed in between.
    const expect = { key, agent, folder, surface, modelSettings };
    const options = { agent, surface, reason: isFromAgent ? "agent" : reason, expect } as const;
    return outcomeOf(await orWhyNot(startSession(task.id, options)));
  }
  const from = isFromAgent ? "agentElsewhere" : "elsewhere";
  return heldOr(await askToStart(task, { agent, surface, from, request: times }));
}

async function resume(
  { surface }: LaunchRequest,
  task: Task,
  session: Session,
  times: FromElsewhere,
  { remoteStart }: Asked,
): Promise<Answer> {
  // Only the desktop is passed on as a wish. Anything else becomes null, and the session's own
  // surface counts.
  const to = surface === "desktop" ? surface : null;
  // Comes before the checks for problems, so a repeated request is answered by the earlier opening
  // whatever they would say now.
  if (await openedSince(session, to, times.at)) return { status: "launched", sessionId: session.id };
  const problem = resumeProblem(session, to) ?? openProblem(session, to ?? session.surface);
  if (problem) return failed(problem);
  if (remoteStart === "auto" && session.surface !== "cloud") {
    return outcomeOf(await orWhyNot(resumeOnce(session.id, to, times.at)));
  }
  return heldOr(await askToResume(session, task, to, times));
}

async function change(
  { changes }: LaunchRequest,
  task: Task,
  session: Session,
  times: FromElsewhere,
  { remoteStart }: Asked,
): Promise<Answer> {
  // Trimmed and cut before it is compared or sent. The report is compared with this same form, so
  // a text over the limit is still recognised after a restart.
  const text = cut((changes ?? "").trim(), 20_000);
  if (!text) return failed("No changes were written");
  // The agent has them, and the server was stopped before it could say so.
  const report = await store.latestSessionReport(session.id);
  // The time counts as well as the text: the same words asked for again after an older report are
  // a new request.
  if (report?.changes === text && report.changesAt && isSince(report.changesAt, times.at)) {
    return { status: "launched", sessionId: session.id };
  }
  const problem = (await changesProblem(session)) ?? openProblem(session, "terminal");
  if (problem) return failed(problem);
  if (remoteStart === "auto") return outcomeOf(await orWhyNot(requestChanges(session.id, text)));
  return heldOr(await askForChanges(session, task, text, times));
}
