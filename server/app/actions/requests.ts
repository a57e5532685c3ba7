import { usesCloud } from "../../account/connection.ts";
import { deviceIdFor } from "../../agents/this-device.ts";
import { errorText } from "../../device/failures.ts";
import { isAgent, SURFACES } from "../../domain/agents.ts";
import { deviceOnline } from "../../domain/computers.ts";
import { isLiveSession, LIVE_STATUSES } from "../../domain/sessions.ts";
import type { ActionResult, Agent, Device, Session, Surface } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { changesProblem } from "../../sessions/lifecycle.ts";
import type { LaunchRequestInput } from "../../store/contract.ts";
import { store } from "../../store/facade.ts";
import { refreshAndAnswer, refuse, textOf } from "./guard.ts";
import { stepUpProblem, stepUpRefusal } from "./step-up.ts";

// What this planner asks of the user's other computers. Each decides for itself what it does.

const isOneOf = (value: unknown, known: readonly unknown[]) => known.includes(value);

/** Asks the computer to start the agent on the task. Without a `place` it decides where. */
export async function requestSessionAction(
  taskId: number,
  agent: Agent,
  deviceId: string,
  code: string,
  place?: Surface | null,
): Promise<ActionResult> {
  if (!isAgent(agent)) return refuse("Choose Claude Code or Codex.");
  if (!isOneOf(place ?? null, [null, ...SURFACES])) return refuse("Unknown place to run the session");
  const task = await store.getTask(taskId);
  if (!task) return refuse("Task not found");
  const { key } = task;
  if (task.agent === "human") {
    return refuse(`${key} is marked as yours. Hand it to Claude Code or Codex first.`);
  }
  const [live, project, target] = await Promise.all([
    store.listSessions({ taskId, status: LIVE_STATUSES }),
    task.projectId ? store.getProject(task.projectId) : null,
    targetComputer(deviceId),
  ]);
  if (live.length > 0) return refuse(`${key} already has a running session`);
  if (typeof target === "string") return refuse(target);
  const pinnedId = deviceIdFor(task.deviceId, project?.deviceId);
  if (pinnedId && pinnedId !== target.id) {
    const pinned = await store.getDevice(pinnedId);
    return refuse(
      `${key} runs on ${pinned?.name ?? "another computer"}. Send it there, or pick another computer in its details.`,
    );
  }
  const waits = target.remoteStart !== "auto" || (place ?? task.runIn) === "cloud";
  return sendRequest({ kind: "start", taskId, agent, surface: place }, target, code, waits);
}

/** Asks the session's computer to go on with it, where it ran or in the agent's desktop app. */
export async function requestResumeAction(
  sessionId: string,
  code: string,
  place?: "terminal" | "desktop" | null,
): Promise<ActionResult> {
  if (!isOneOf(place ?? null, [null, "terminal", "desktop"])) {
    return refuse("A session resumes where it ran, or in the Claude app.");
  }
  const session = await store.getSession(textOf(sessionId));
  if (!session) return refuse("Session not found");
  if (!(await store.getTask(session.taskId))) return refuse("The task is gone");
  if (!session.deviceId) {
    return refuse("This session didn't run on a computer of your account, so it can't be resumed from here.");
  }
  const surface = place === "desktop" ? place : null;
  if (!surface && session.surface === "terminal" && isLiveSession(session)) {
    return refuse(
      "That session is still running in its terminal. If its terminal is gone, reopen it in the Tavrenly app on its computer.",
    );
  }
  const target = await targetComputer(session.deviceId);
  if (typeof target === "string") return refuse(target);
  const waits = target.remoteStart !== "auto" || session.surface === "cloud";
  return sendRequest({ kind: "resume", ...ofSession(session), surface }, target, code, waits);
}

const MOST_CHANGES = 20_000;

/** Asks the session's computer to send the session back with what should change. */
export async function requestChangesRemoteAction(
  sessionId: string,
  text: string,
  code: string,
): Promise<ActionResult> {
  const changes = textOf(text).trim();
  if (!changes) return refuse("Write what should change");
  if (changes.length > MOST_CHANGES) return refuse("Keep the changes under 20,000 characters.");
  const session = await store.getSession(textOf(sessionId));
  if (!session) return refuse("Session not found");
  const problem = await changesProblem(session, "remote");
  if (problem) return refuse(problem);
  const target = await targetComputer(session.deviceId);
  if (typeof target === "string") return refuse(target);
  const waits = target.remoteStart !== "auto";
  return sendRequest({ kind: "changes", ...ofSession(session), changes }, target, code, waits);
}

const ofSession = ({ id, taskId, agent }: Session) => ({ taskId, agent, targetSessionId: id });

/** The computer to ask, or why it can't be asked. */
async function targetComputer(deviceId: string | null): Promise<Device | string> {
  if (!(await usesCloud())) return "Sign in to Tavrenly Cloud to use your other computers.";
  const device = deviceId ? await store.getDevice(deviceId) : null;
  if (!device || device.revokedAt) return "That computer isn't signed in to Tavrenly anymore.";
  if (device.remoteStart === "off") {
    return `${device.name} doesn't take sessions from elsewhere. Change that in its Settings.`;
  }
  return device;
}

type Asked = Omit<LaunchRequestInput, "deviceId" | "via"> & Required<Pick<LaunchRequestInput, "kind">>;

/** `waits` tells whether the user will have to allow it there, as far as that can be known here. */
async function sendRequest(
  asked: Asked,
  target: Device,
  given: unknown,
  waits: boolean,
): Promise<ActionResult> {
  const code = textOf(given);
  const problem = target.remoteCode || code.trim() ? await stepUpProblem(code) : null;
  if (problem) return problem;
  try {
    const via = MODE === "web" ? "web" : "desktop";
    const { id } = await store.createLaunchRequest({ ...asked, deviceId: target.id, via });
    return refreshAndAnswer({ ok: true, requestId: id, message: sentText(asked.kind, target, waits) });
  } catch (failure) {
    const now = `${target.name} asks for a two-factor code now. Enter a current one.`;
    return stepUpRefusal(failure, code, target.remoteCode ? undefined : now) ?? refuse(errorText(failure));
  }
}

const NEXT = /* translated */ {
  start: { waits: "allow it there to start", goes: "it starts within seconds" },
  resume: { waits: "allow it there to resume the session", goes: "it opens within seconds" },
  changes: {
    waits: "allow it there to send the changes",
    goes: "the agent gets your changes within seconds",
  },
};

function sentText(kind: Asked["kind"], target: Device, waits: boolean): string {
  const next = NEXT[kind][waits ? "waits" : "goes"];
  if (deviceOnline(target)) return `Sent to ${target.name}: ${next}.`;
  return `Sent to ${target.name}: ${next}. It hasn't been online in the last few minutes; the request waits there for 10 minutes.`;
}
