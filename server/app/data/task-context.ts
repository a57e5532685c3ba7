import { authState } from "../../account/connection.ts";
import { floatingTaskScope } from "../../account/scope.ts";
import { deviceIdFor, runsHere } from "../../agents/this-device.ts";
import { deviceConfig } from "../../device/config.ts";
import { agentOf } from "../../domain/agents.ts";
import { needOf } from "../../domain/attention.ts";
import { isLiveSession } from "../../domain/sessions.ts";
import type {
  Agent,
  Area,
  Attachment,
  Project,
  Session,
  SessionEvent,
  SessionReport,
  Task,
} from "../../domain/types.ts";
import { type AgentUse, addUse, NO_USE, sessionUse } from "../../domain/usage.ts";
import { MODE } from "../../process/mode.ts";
import { changesProblemIn, changesViaIn, untakenIn } from "../../sessions/lifecycle.ts";
import { reopenedSessions } from "../../sessions/open-again.ts";
import { asksForTrust, plannedFolder, plannedSurface } from "../../sessions/place.ts";
import { store } from "../../store/facade.ts";
import { pagePlan } from "./page-plan.ts";

/**
 * What a page's task rows show beside the tasks themselves. What agents did on a task is more than all the rest
 * of a page, so only the panel of an open task looks it up: `taskWork`.
 */
export type TaskContext = {
  areas: Area[];
  projects: Project[];
  /** Of each task whose newest session goes on or waits for the user: that session. */
  sessions: Record<number, Session>;
  /** By session whose agent is at work, also after its hand-back: the event for which it needs the user, if any. */
  sessionEvents: Record<string, SessionEvent[]>;
  desktop: boolean;
  floatingScope: string | null;
  /** Another number after every change of the plan. */
  version: number;
};

export async function taskContext(tasks: readonly Task[]): Promise<TaskContext> {
  const [newestFirst, areas, projects, auth, version] = await Promise.all([
    pagePlan.sessions(),
    pagePlan.areas(),
    pagePlan.projects(),
    authState(),
    store.stateVersion(),
  ]);
  const unseen = new Set(tasks.map(({ id }) => id));
  const newest = newestFirst.filter(({ taskId }) => unseen.delete(taskId));
  const live = newestFirst.filter(isLiveSession);
  const atWork = new Set([...live, ...(await reopenedSessions(live))].map(({ id }) => id));
  const shown = newest.filter(({ id }) => atWork.has(id));
  const events = await store.sessionEventsFor(shown.map(({ id }) => id));
  return {
    areas,
    projects,
    sessions: Object.fromEntries(
      newest
        .filter((session) => isLiveSession(session) || session.status === "finished")
        .map((session) => [session.taskId, session]),
    ),
    sessionEvents: Object.fromEntries(
      shown.map((session) => {
        const need = needOf(session, events[session.id] ?? []);
        return [session.id, need ? [need] : []];
      }),
    ),
    desktop: MODE === "desktop",
    floatingScope: floatingTaskScope(auth),
    version,
  };
}

/** One task, which its page may no longer list, and what agents did on it. */
export type TaskWork = {
  /** Null once it is deleted. */
  task: Task | null;
  /** The newest. */
  session: Session | null;
  events: SessionEvent[];
  /** Newest first. */
  reports: SessionReport[];
  /** Images that wait for the session's report. */
  pending: Attachment[];
  /** In all sessions. */
  agentUse: AgentUse;
  /** The session belongs to another computer. */
  elsewhere: boolean;
  /** That computer's name, while the account knows it. */
  computer: string | null;
  /** Whether the session takes written changes from this computer. */
  changesOk: boolean;
  /** The other computer that they can be sent to instead. */
  changesVia: string | null;
  /** What the user wrote to the session, and the computer that it ran on hasn't taken. */
  untaken: string | null;
  /** The agent will first ask in its terminal whether the user trusts the folder. */
  asksTrust: boolean;
};

const REPORTS = 5;

export async function taskWork(taskId: number): Promise<TaskWork> {
  const [task = null, sessions, reportsOf] = await Promise.all([
    store.getTask(taskId),
    store.listSessions({ taskId }),
    store.reportsForTasks([taskId], REPORTS),
  ]);
  const [session = null] = sessions;
  const reports = reportsOf.get(taskId) ?? [];
  const elsewhere = session !== null && !(MODE === "desktop" && runsHere(session.deviceId));
  const [events, pending, project, computer, requests] = await Promise.all([
    session ? store.sessionEvents(session.id) : [],
    session ? store.pendingImages([session.id]) : new Map<string, Attachment[]>(),
    task?.projectId ? store.getProject(task.projectId) : null,
    elsewhere && session.deviceId ? store.getDevice(session.deviceId) : null,
    session ? store.listLaunchRequests({ targetSessionId: session.id }) : [],
  ]);
  const changes = { task, live: sessions.some(isLiveSession), newest: reports[0] };
  return {
    task,
    session,
    events,
    reports,
    pending: pending.get(session?.id ?? "") ?? [],
    agentUse: sessions.map(sessionUse).reduce(addUse, NO_USE),
    elsewhere,
    computer: computer?.name ?? null,
    changesOk: session !== null && !changesProblemIn(session, changes),
    changesVia: session && changesViaIn(session, changes),
    untaken: session && untakenIn(session, requests),
    asksTrust: task !== null && asksTrust(task, project, session),
  };
}

/** Whether the agent will ask about the folder in which it works on the task, or would when it is started. */
function asksTrust(task: Task, project: Project | null | undefined, session: Session | null): boolean {
  if (MODE !== "desktop") return false;
  const live = session && isLiveSession(session) ? session : null;
  const agent = live?.agent ?? agentOf(task, project?.agent);
  const folder = live ? folderOf(live) : agent && nextFolder(task, project, agent);
  return agent !== null && folder !== null && asksForTrust(agent, folder);
}

const folderOf = ({ surface, deviceId, folder }: Session) =>
  surface === "terminal" && runsHere(deviceId) ? folder : null;

function nextFolder(task: Task, project: Project | null | undefined, agent: Agent): string | null {
  // Otherwise the planner answers for the user when it starts the agent.
  if (deviceConfig().trustFolders) return null;
  const isHere = runsHere(deviceIdFor(task.deviceId, project?.deviceId));
  return isHere && plannedSurface(task, agent) !== "desktop" ? plannedFolder(task) : null;
}
