import { isDeepStrictEqual } from "node:util";
import { toolsHere } from "../agents/this-device.ts";
import { AGENT_LABEL, agentOf, SURFACE_LABEL } from "../domain/agents.ts";
import { missingFrom } from "../domain/needs.ts";
import { cut } from "../domain/text.ts";
import type {
  Agent,
  ApprovalItem,
  LaunchRequest,
  LaunchStatus,
  Session,
  Surface,
  Task,
} from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";
import { store } from "../store/facade.ts";
import { clearFolderApprovals, pendingFolderApprovals } from "./folder-requests.ts";
import { deciding, type FromElsewhere, forgetTakenUp, tellDecision } from "./from-elsewhere.ts";
import {
  type Held,
  heldFor,
  isOver,
  keepWaiting,
  pendingIn,
  REQUESTER_TEXT,
  type Requester,
  take,
} from "./held.ts";
import { type LaunchResult, type LaunchSnapshot, orWhyNot, startSession } from "./launch.ts";
import { requestChanges } from "./lifecycle.ts";
import { plannedFolder, plannedSurface } from "./place.ts";
import { nextFolder, resumeOnce } from "./resume.ts";

const TEN_MINUTES = 10 * 60_000;

type Asked =
  | { kind: "start" }
  | { kind: "changes"; sessionId: string; text: string }
  | { kind: "resume"; sessionId: string; to: "desktop" | null };

/** A session that waits for the user's leave, with the task as it was when somebody asked. */
export type Approval = Held &
  LaunchSnapshot &
  Asked & {
    taskId: number;
    /** What the task needs and the agent doesn't have here. */
    missing: string[];
  };

const approvals = processWide("approvals", () => new Map<string, Approval>());

function hold(approval: Approval): Approval {
  approvals.set(approval.id, approval);
  return approval;
}

const taskPart = ({ id, key, modelSettings }: Task) => ({ taskId: id, key, modelSettings });

type StartWanted = {
  agent?: Agent | null;
  surface?: Surface | null;
  from: Requester;
  request?: FromElsewhere;
};

/** What the task needs and the agent doesn't have there. */
const missingThere = ({ needs }: Task, agent: Agent, surface: Surface, folder: string) =>
  needs.length > 0 && surface !== "cloud" ? missingFrom(needs, toolsHere(agent, folder)) : [];

/** Asks the user to let an agent start on the task; null when it can't run here. */
export async function askToStart(task: Task, wanted: StartWanted): Promise<Approval | null> {
  const { from, request } = wanted;
  const project = task.projectId ? await store.getProject(task.projectId) : null;
  const agent = wanted.agent ?? agentOf(task, project?.agent);
  const folder = plannedFolder(task);
  if (!agent || !folder) return null;
  const asked = pendingApprovals().find(
    (earlier) =>
      earlier.kind === "start" &&
      earlier.taskId === task.id &&
      earlier.from === from &&
      earlier.requestId === (request?.requestId ?? null),
  );
  if (asked) return asked;
  const surface = wanted.surface ?? plannedSurface(task, agent);
  return hold({
    ...heldFor(TEN_MINUTES, from, request),
    ...taskPart(task),
    kind: "start",
    agent,
    folder,
    surface,
    missing: missingThere(task, agent, surface, folder),
  });
}

export const REPLACED = "A newer request for the same session replaced it";

/** Somebody has written to the session since: allowed later, the older words would reach its agent after the newer ones. */
export function replaceChanges(sessionId: string): void {
  for (const earlier of [...approvals.values()]) {
    if (earlier.kind !== "changes" || earlier.sessionId !== sessionId) continue;
    approvals.delete(earlier.id);
    settle(earlier, "failed", { note: REPLACED });
  }
}

/** Asks the user to let a session that was handed back go on with the changes; null when it can't run here. */
export async function askForChanges(
  session: Session,
  task: Task,
  text: string,
  request?: FromElsewhere,
): Promise<Approval | null> {
  const folder = await nextFolder(session, task);
  if (!folder) return null;
  replaceChanges(session.id);
  return hold({
    ...heldFor(TEN_MINUTES, request ? "elsewhere" : "agent", request),
    ...taskPart(task),
    kind: "changes",
    sessionId: session.id,
    text,
    agent: session.agent,
    folder,
    surface: "terminal",
    missing: [],
  });
}

/** Asks the user to let a session go on here, where it ran or in the agent's desktop app. */
export async function askToResume(
  session: Session,
  task: Task,
  to: "desktop" | null,
  request: FromElsewhere,
): Promise<Approval | null> {
  const folder = await nextFolder(session, task);
  if (!folder) return null;
  return hold({
    ...heldFor(TEN_MINUTES, "elsewhere", request),
    ...taskPart(task),
    kind: "resume",
    sessionId: session.id,
    to,
    agent: session.agent,
    folder,
    surface: to ?? session.surface,
    missing: [],
  });
}

export const pendingApprovals = (): Approval[] => pendingIn(approvals);

/** All that waits for the user's leave, oldest first. `tasks` holds those whose titles are shown. */
export function approvalItems(tasks: readonly Task[]): ApprovalItem[] {
  const sessions = pendingApprovals().map((approval): ApprovalItem => {
    const { id, kind, key, agent, surface, folder, modelSettings, missing, requestedAt, expiresAt } =
      approval;
    return {
      id,
      kind,
      key,
      title: tasks.find((task) => task.id === approval.taskId)?.title ?? "",
      agent: `${AGENT_LABEL[agent]} · ${SURFACE_LABEL[surface]}`,
      surface,
      folder,
      modelSettings,
      from: fromText(approval),
      changes: kind === "changes" ? approval.text : null,
      missing,
      requestedAt,
      expiresAt,
    };
  });
  const folders = pendingFolderApprovals().map(
    ({ id, name, from, folder, requestedAt, expiresAt }): ApprovalItem => ({
      id,
      kind: "folder",
      key: "",
      title: name,
      agent: "",
      surface: "terminal",
      folder,
      modelSettings: null,
      from: REQUESTER_TEXT[from],
      changes: null,
      missing: [],
      requestedAt,
      expiresAt,
    }),
  );
  return [...sessions, ...folders].sort((one, other) => one.requestedAt - other.requestedAt);
}

function fromText(approval: Approval): string {
  const requester = REQUESTER_TEXT[approval.from];
  if (approval.kind === "start") return requester;
  if (approval.kind === "resume") return /* translated */ `${requester}, resuming its session`;
  const { text } = approval;
  const brief = text.length > 200 ? `${cut(text, 200).trimEnd()}…` : text;
  return /* translated */ `${requester}, sending the session back with changes: “${brief}”`;
}

/** Does what was asked for, as the user allowed. */
export async function approve(id: string): Promise<LaunchResult> {
  const approval = take(approvals, id);
  if (!approval || isOver(approval)) {
    return { ok: false, error: "That request expired. Ask for the session again." };
  }
  return deciding(approval.requestId, async () => {
    const result = await orWhyNot(carryOut(approval));
    if (!result.ok) {
      settle(approval, "failed", { note: result.error });
      return result;
    }
    for (const asked of [approval, ...askedAgain(approval)]) {
      settle(asked, "launched", { sessionId: result.session.id });
    }
    return result;
  });
}

/** What two have to share to be one wish. */
const wishOf = (approval: Approval) =>
  approval.kind === "resume" ? [approval.sessionId, approval.to] : [approval.kind, approval.taskId];

/** Others that wait for the same, and have it now: allowed later, they would open one more terminal. */
function askedAgain(approval: Approval): Approval[] {
  if (approval.kind === "changes") return [];
  const others = pendingApprovals().filter((other) => isDeepStrictEqual(wishOf(other), wishOf(approval)));
  for (const { id } of others) approvals.delete(id);
  return others;
}

/** Once the user has allowed a folder, sessions that wait for their leave work there. */
export async function followFolders(): Promise<void> {
  for (const approval of pendingApprovals()) {
    const task = await store.getTask(approval.taskId);
    const folder = task && (await folderNow(approval, task));
    if (!folder || folder === approval.folder) continue;
    const { kind, agent, surface } = approval;
    Object.assign(approval, {
      folder,
      ...(kind === "start" && { missing: missingThere(task, agent, surface, folder) }),
    });
  }
}

/** Where the session would work if the user allowed it now. */
async function folderNow(approval: Approval, task: Task): Promise<string | null> {
  if (approval.kind === "start") return plannedFolder(task);
  const session = await store.getSession(approval.sessionId);
  return session && nextFolder(session, task);
}

export function deny(id: string): void {
  const approval = take(approvals, id);
  if (approval) settle(approval, "denied", { note: "Refused on the computer" });
}

/** Takes away what no longer waits, of all that the account's launch requests had asked for. */
export const followRequests = (waiting: readonly LaunchRequest[]): void => keepWaiting(approvals, waiting);

/** Forgets all that waits for the user's leave: what it is about is gone. */
export function clearApprovals(): void {
  approvals.clear();
  clearFolderApprovals();
  forgetTakenUp();
}

const GONE = "That session is gone.";
const AGAIN = { changes: "Ask for the changes again.", resume: "Ask to resume it again." };

async function carryOut(approval: Approval): Promise<LaunchResult> {
  const { taskId, key, agent, folder, surface, modelSettings } = approval;
  if (approval.kind === "start") {
    const expect = { key, agent, folder, surface, modelSettings };
    return startSession(taskId, { agent, surface, reason: "approved", expect });
  }
  const again = AGAIN[approval.kind];
  const task = await store.getTask(taskId);
  const session = await store.getSession(approval.sessionId);
  if (task && session?.taskId !== taskId) return { ok: false, error: `${GONE} ${again}` };
  const isSame =
    task?.key === key &&
    (await nextFolder(session!, task)) === folder &&
    isDeepStrictEqual(task.modelSettings, modelSettings);
  if (!isSame) {
    return {
      ok: false,
      error: `${key} changed after you saw the request (its task, folder or model settings). ${again}`,
    };
  }
  return approval.kind === "changes"
    ? requestChanges(approval.sessionId, approval.text)
    : resumeOnce(approval.sessionId, approval.to, approval.requestedAt);
}

function settle(
  { requestId }: Approval,
  status: LaunchStatus,
  outcome: { sessionId?: string; note?: string },
): void {
  if (requestId) tellDecision({ of: "launch", requestId, status, ...outcome });
}
