import { authState } from "../../cloud/connection.ts";
import { MODE } from "../../device/mode.ts";
import { isNeutralEvent } from "../../domain/attention.ts";
import { isLiveSession } from "../../domain/sessions.ts";
import type {
  Area,
  Attachment,
  Project,
  Session,
  SessionEvent,
  SessionReport,
  Task,
} from "../../domain/types.ts";
import { type AgentUse, addUse, NO_USE, sessionUse } from "../../domain/usage.ts";
import { floatingTaskScope } from "../../sessions/scope.ts";
import { store } from "../../store/facade.ts";

/**
 * What a page's task rows show beside the tasks themselves. What agents did on a task is more than all the rest
 * of a page, so only the panel of an open task looks it up: `taskWork`.
 */
export type TaskContext = {
  areas: Area[];
  projects: Project[];
  /** Of each task whose newest session goes on or waits for the user: that session. */
  sessions: Record<number, Session>;
  /** By session that goes on: its newest event that says how it stands. */
  sessionEvents: Record<string, SessionEvent[]>;
  desktop: boolean;
  floatingScope: string | null;
  /** Another number after every change of the plan. */
  version: number;
};

export async function taskContext(tasks: readonly Task[]): Promise<TaskContext> {
  const [newestFirst, areas, projects, auth, version] = await Promise.all([
    store.listSessions(),
    store.listAreas(),
    store.listProjects(),
    authState(),
    store.stateVersion(),
  ]);
  const unseen = new Set(tasks.map(({ id }) => id));
  const newest = newestFirst.filter(({ taskId }) => unseen.delete(taskId));
  const live = newest.filter(isLiveSession);
  const events = Object.entries(await store.sessionEventsFor(live.map(({ id }) => id)));
  return {
    areas,
    projects,
    sessions: Object.fromEntries(
      newest
        .filter((session) => isLiveSession(session) || session.status === "finished")
        .map((session) => [session.taskId, session]),
    ),
    sessionEvents: Object.fromEntries(
      events.map(([id, all]) => [id, all.filter(({ kind }) => !isNeutralEvent(kind)).slice(-1)]),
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
};

const REPORTS = 5;

export async function taskWork(taskId: number): Promise<TaskWork> {
  const [task, sessions, reports] = await Promise.all([
    store.getTask(taskId),
    store.listSessions({ taskId }),
    store.reportsForTasks([taskId], REPORTS),
  ]);
  const [session = null] = sessions;
  const [events, pending] = session
    ? await Promise.all([store.sessionEvents(session.id), store.pendingImages([session.id])])
    : [[], new Map<string, Attachment[]>()];
  return {
    task: task ?? null,
    session,
    events,
    reports: reports.get(taskId) ?? [],
    pending: pending.get(session?.id ?? "") ?? [],
    agentUse: sessions.map(sessionUse).reduce(addUse, NO_USE),
  };
}
