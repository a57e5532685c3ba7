import { authState } from "../account/connection.ts";
import { isNobodyIn, planOwner } from "../account/scope.ts";
import { takeDiff } from "../agents/diff.ts";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { cutOffSessions, tokenOfSession } from "../device/tokens.ts";
import {
  endedByYouText,
  isInOwnTerminal,
  lastHeardAt,
  TASK_CANCELED,
  wasHandedBack,
} from "../domain/attention.ts";
import { isOpenTask } from "../domain/counts.ts";
import { nowStamp, toStamp } from "../domain/dates.ts";
import {
  ANSWERS_HEADING,
  CUT_OFF_TEXT,
  isAnswers,
  isLiveSession,
  LIVE_STATUSES,
} from "../domain/sessions.ts";
import { cut } from "../domain/text.ts";
import type { LaunchRequest, Session, SessionReport, StoredImage, Task } from "../domain/types.ts";
import { repeatTask, saveTasks, type TaskChange } from "../plan/repeats.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import type { ReportInput, TaskInput, Write } from "../store/contract.ts";
import { store, together } from "../store/facade.ts";
import { untilCurrent } from "../store/outdated.ts";
import { dropQuestions, withdrawAsks } from "./asks.ts";
import { betweenLaunches, inLaunchQueue, type LaunchResult, refuse, refuseIf, succeeded } from "./launch.ts";
import { changesSurfaceProblem, reopenProblem } from "./place.ts";
import { reopenForChanges } from "./resume.ts";
import { awaitConnection } from "./signals.ts";

/** What an agent hands back with its work. */
export type HandBack = Pick<
  ReportInput,
  "outcome" | "details" | "criteria" | "verify" | "questions" | "links" | "followUps"
> & { images: { img: StoredImage; caption: string | null }[] };

type Finishing = {
  sessionId?: string | null;
  summary?: string;
  by: "you" | "agent" | "cloud";
  handBack?: HandBack;
  /** The session itself, where it is known; null when there is none. */
  session?: Session | null;
};

/** Hands a task's work to the user, who checks it. Answers the session that did the work. */
export async function finishTask(
  taskId: number,
  { sessionId, summary = "", by, handBack, session: known }: Finishing,
): Promise<{ session: Session | null }> {
  const session = known === undefined ? await activeSession(taskId, sessionId) : known;
  const writes: Write[] = [];
  if (session) {
    if (handBack) writes.push(...(await writesOf(session, taskId, summary, handBack)));
    const note = cut(summary, 2000) || null;
    const event = cut(by === "you" ? endedByYouText(summary) : summary, 2000);
    writes.push(
      ["updateSession", session.id, { status: "finished", finishedAt: nowStamp(), note }],
      ["addSessionEvent", session.id, "finished", event],
    );
  }
  await together(...writes, ["updateTask", taskId, { status: "review" }]);
  // Nobody can answer what it still asks: its agent hears so at once.
  if (session) await withdrawAsks(session.id);
  return { session };
}

async function writesOf(
  { id: sessionId }: Session,
  taskId: number,
  summary: string,
  handBack: HandBack,
): Promise<Write[]> {
  const { images, ...report } = handBack;
  const diff = MODE === "desktop" ? await takeDiff(sessionId) : null;
  return [
    // A new report takes in the images that its session has without one.
    ...images.map(({ img, caption }) => ["addAttachment", img, { taskId, sessionId, caption }] as const),
    ["createReport", { ...report, sessionId, taskId, summary, diff }],
  ];
}

/** False when there is no such session. */
export const closeSession = (
  sessionId: string,
  why = "You closed the session",
  endOf: EndOf = nowStamp,
): Promise<boolean> =>
  untilCurrent(async () => {
    const session = await store.getSession(sessionId);
    if (!session) return false;
    if (MODE === "desktop") cutOffSessions([sessionId]);
    if (!isLiveSession(session)) return true;
    const { taskId, status } = session;
    const task = await store.getTask(taskId);
    await together(
      ...(task?.status === "progress" ? [["updateTask", task.id, { status: "todo" }] as const] : []),
      ["updateSession", sessionId, { status: "closed", endedAt: await endOf(session) }, { status }],
      ["addSessionEvent", sessionId, "closed", why],
    );
    await withdrawAsks(sessionId);
    return true;
  });

/** When a session ended that is noted as ended now. */
type EndOf = (session: Session) => string | Promise<string>;

/** It was over before, and nobody saw its end. */
const whenLastHeard: EndOf = async (session) =>
  toStamp(new Date(lastHeardAt(session, await store.sessionEvents(session.id))));

/** Whose plan is in use here; null when nobody's is. */
async function planInUse(): Promise<string | null> {
  const state = await authState();
  return isNobodyIn(state) ? null : planOwner(state);
}

/** Closes the sessions of this plan whose agents lost their access while another one was in use here. */
export async function closeCutOff(): Promise<void> {
  if (!deviceConfig().cutOff) return;
  const plan = await planInUse();
  const ids = plan && deviceConfig().cutOff?.[plan];
  if (!ids) return;
  await betweenLaunches(async () => {
    for (const id of ids) {
      // Somebody was quicker to resume it.
      if (!hasAccess(id)) await closeSession(id, CUT_OFF_TEXT, whenLastHeard);
    }
  });
  updateDevice(({ cutOff = {} }) => {
    const left = cutOff[plan]?.filter((id) => !ids.includes(id));
    return { cutOff: { ...cutOff, [plan]: left?.length ? left : undefined } };
  });
}

/**
 * Saves changes of tasks, with what follows for those that become done or canceled. Answers the next ones of those that
 * repeat.
 */
export async function changeTasks(
  changes: ReadonlyMap<number, TaskChange>,
  subtasks?: readonly Write[],
): Promise<Task[]> {
  const { done, canceled, next } = await saveTasks(changes, subtasks);
  await Promise.all([...done.map((id) => endSessions(id)), ...canceled.map((id) => endSessions(id, true))]);
  return next;
}

/** Makes tasks, some of which may be done already. */
export async function addTasks(inputs: readonly TaskInput[]): Promise<Task[]> {
  const created = await together(...inputs.map((input) => ["createTask", input] as const));
  for (const { id, status } of created) if (status === "done") await afterTaskDone(id);
  return created;
}

/** What follows once a task became done: it comes back if it repeats, and its sessions end. */
async function afterTaskDone(taskId: number): Promise<void> {
  await repeatTask(taskId);
  await endSessions(taskId);
}

/** Whether the session's agent still has its access here. */
const hasAccess = (id: string) => tokenOfSession(id) !== undefined;

/** When the task is done, or canceled. An agent may just have handed it back: then it waits for its user again. */
const endSessions = (taskId: number, isCanceled = false, endOf: EndOf = nowStamp): Promise<void> =>
  untilCurrent(async () => {
    const sessions = await store.listSessions({ taskId });
    if (sessions.length === 0) return;
    const checked = sessions.filter(({ status }) => status === "finished");
    const live = sessions.filter(isLiveSession);
    const heard = sessions.filter((session) => isLiveSession(session) || hasAccess(session.id));
    // After the sessions: a hand-back in between changes both.
    const [task, events] = await Promise.all([
      store.getTask(taskId),
      store.sessionEventsFor(heard.map(({ id }) => id)),
    ]);
    if (!task || isOpenTask(task)) return;
    const goOn = heard.filter((session) => {
      const told = events[session.id] ?? [];
      // An agent loses its access as it hands its work back: where it still has it, another one did that.
      const wasForestalled = wasHandedBack(told) && hasAccess(session.id);
      return wasForestalled || (isLiveSession(session) && isInOwnTerminal(session, told));
    });
    // Nothing tells of their end, so they would go on for ever.
    const alone = live.filter((session) => !goOn.includes(session));
    if (isCanceled) for (const { id } of alone) await closeSession(id, TASK_CANCELED, endOf);
    const why = isCanceled ? TASK_CANCELED : "You marked it done";
    const ended = isCanceled ? checked : [...checked, ...alone];
    const ends = await Promise.all(ended.map((session) => session.finishedAt ?? endOf(session)));
    await together(
      ...ended.map(({ id }) => ["addSessionEvent", id, "done", why] as const),
      ...ended.map(
        ({ id, status }, at) =>
          ["updateSession", id, { status: "done", finishedAt: ends[at] }, { status }] as const,
      ),
    );
    for (const { id } of ended) await withdrawAsks(id);
    // These need no answers any more, only what their terminals ask as well.
    for (const { id } of goOn) await dropQuestions(id, why);
    // Others had ended before without a hand-back.
    const over = sessions.filter((session) => !goOn.includes(session));
    if (MODE === "desktop") cutOffSessions(over.map(({ id }) => id));
  });

const lookedThrough = processWide("plans-looked-through", () => new Set<string>());

/**
 * Ends what outlived its task, once after each start: a planner before this one didn't end it, or stopped before it could.
 */
export async function endLeftOver(): Promise<void> {
  const plan = await planInUse();
  if (!plan || lookedThrough.has(plan)) return;
  // A session that is sent back to its agent runs before its task is open again.
  await betweenLaunches(async () => {
    const open = await store.listSessions({ status: [...LIVE_STATUSES, "finished"] });
    const tasks = await store.listTasks({ ids: [...new Set(open.map(({ taskId }) => taskId))] });
    const over = tasks.filter((task) => !isOpenTask(task));
    for (const { id, status } of over) await endSessions(id, status === "canceled", whenLastHeard);
  });
  lookedThrough.add(plan);
}

/** The session that an agent's call is about: the one it names if that works on the task, else the one at work on it. */
export async function activeSession(taskId: number, sessionId?: string | null): Promise<Session | null> {
  const named = sessionId ? await store.getSession(sessionId) : null;
  if (named?.taskId === taskId) return named;
  const [live] = await store.listSessions({ taskId, status: LIVE_STATUSES });
  return live ?? null;
}

/** What decides whether a session can take written changes. */
type ChangesContext = {
  task: Task | null | undefined;
  /** Whether an agent works on the task. */
  live: boolean;
  /** The task's latest report. */
  newest: Pick<SessionReport, "sessionId"> | null | undefined;
};

/** Where the changes are sent from: the computer that the session ran on, or another one. */
type From = "here" | "remote";

/** Why the session can't take written changes; null when it can. */
export async function changesProblem(session: Session, from: From = "here"): Promise<string | null> {
  const { taskId } = session;
  const [task, live, newest] = await Promise.all([
    store.getTask(taskId),
    store.listSessions({ taskId, status: LIVE_STATUSES }),
    store.latestReport(taskId),
  ]);
  return changesProblemIn(session, { task, live: live.length > 0, newest }, from);
}

export function changesProblemIn(
  session: Session,
  { task, live, newest }: ChangesContext,
  from: From = "here",
): string | null {
  if (session.status !== "finished" && session.status !== "done") {
    return "The agent hasn't handed this task back yet";
  }
  if (!task) return "The task is gone";
  if (task.agent === "human") {
    return `${task.key} is marked as yours. Hand it to Claude Code or Codex first.`;
  }
  if (live) return "This task already has a running session";
  const problem = from === "here" ? reopenProblem(session) : changesSurfaceProblem(session);
  if (problem) return problem;
  if (from === "remote" && !session.deviceId) {
    return "This session didn't run on a computer of your account, so there's nowhere to send the changes.";
  }
  if (newest && newest.sessionId !== session.id) {
    return `${task.key} has a newer report. Ask for the changes on that one.`;
  }
  return null;
}

/** The other computer through which the session can take changes; null when this one sends them, or none can. */
export function changesViaIn(session: Session, context: ChangesContext): string | null {
  if (!session.deviceId || !changesProblemIn(session, context)) return null;
  return changesProblemIn(session, context, "remote") ? null : session.deviceId;
}

/**
 * What the user wrote last to a session on another computer, as long as that one hasn't taken it. Once the agent has
 * handed its work back again, it was about something else.
 */
export function untakenIn(
  { status, finishedAt }: Session,
  /** Those that name the session, newest first. */
  requests: readonly LaunchRequest[],
): string | null {
  if (status !== "finished" && status !== "done") return null;
  const newest = requests.find(({ kind }) => kind === "changes");
  if (!newest || newest.status === "launched") return null;
  const { targetFinishedAt, changes } = newest;
  // An older database doesn't note it.
  const isOver = targetFinishedAt !== null && targetFinishedAt !== finishedAt;
  return isOver ? null : changes;
}

/** Sends a session that was handed back to its agent again, with what the user wrote. */
export const requestChanges = (sessionId: string, text: string): Promise<LaunchResult> =>
  inLaunchQueue(() => sendChanges(sessionId, cut(text.trim(), 20_000)));

async function sendChanges(sessionId: string, changes: string): Promise<LaunchResult> {
  const session = (await store.getSession(sessionId)) ?? refuse("Session not found");
  if (!changes) refuse("Write what should change");
  refuseIf(await changesProblem(session));

  const { taskId, status, finishedAt, endedAt } = session;
  const report = await store.latestSessionReport(sessionId);
  const reportId = report?.id ?? (await store.createReport(emptyReport(session)));
  const message = await awaitConnection(sessionId, async () => {
    let opened: string;
    try {
      await store.setReportChanges(reportId, changes, nowStamp());
      await store.updateSession(sessionId, { status: "running", finishedAt: null, endedAt: null });
      opened = await reopenForChanges(sessionId);
    } catch (failure) {
      await store.updateSession(sessionId, { status, finishedAt, endedAt });
      if (report) await store.setReportChanges(reportId, report.changes, report.changesAt);
      else await store.deleteReport(reportId);
      throw failure;
    }
    await store.addSessionEvent(sessionId, "changes_requested", requestText(changes));
    return opened;
  });

  // A quick agent may have handed the task back again by now.
  const isBack = (await store.getSession(sessionId))?.status === "finished";
  if (!isBack) await store.updateTask(taskId, { status: "progress" });
  return succeeded(session, message);
}

function requestText(changes: string): string {
  const shown = isAnswers(changes) ? changes.slice(ANSWERS_HEADING.length).trim() : changes;
  const brief = shown.length > 140 ? `${cut(shown, 140).trimEnd()}…` : shown;
  return isAnswers(changes) ? `You answered its questions: ${brief}` : `You asked for changes: ${brief}`;
}

/** For a session that handed back without a report: the changes need one to be written on. */
const emptyReport = ({ id, taskId, note, finishedAt }: Session): ReportInput => ({
  sessionId: id,
  taskId,
  outcome: "done",
  summary: cut(note || "Handed back without a report", 2000),
  ...(finishedAt && { createdAt: finishedAt }),
});
