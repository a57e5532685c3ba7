import { authState, MODE } from "../../cloud/connection.ts";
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

/** What a page's task rows and details show beside the tasks themselves, by task id or by session id. */
export type TaskContext = {
  areas: Area[];
  projects: Project[];
  /** Each task's newest session. */
  sessions: Record<number, Session>;
  sessionEvents: Record<string, SessionEvent[]>;
  /** Newest first. */
  reports: Record<number, SessionReport[]>;
  /** Images that wait for their session's report. */
  pending: Record<string, Attachment[]>;
  agentUse: Record<number, AgentUse>;
  desktop: boolean;
  floatingScope: string | null;
};

const REPORTS_EACH = 5;

export async function taskContext(tasks: readonly Task[]): Promise<TaskContext> {
  const [allSessions, areas, projects, auth] = await Promise.all([
    store.listSessions(),
    store.listAreas(),
    store.listProjects(),
    authState(),
  ]);
  const shown = new Set(tasks.map(({ id }) => id));
  const sessions: TaskContext["sessions"] = {};
  const agentUse: TaskContext["agentUse"] = {};
  for (const session of allSessions) {
    const { taskId } = session;
    if (!shown.has(taskId)) continue;
    sessions[taskId] ??= session;
    agentUse[taskId] = addUse(agentUse[taskId] ?? NO_USE, sessionUse(session));
  }
  const sessionIds = Object.values(sessions).map(({ id }) => id);
  const [sessionEvents, reports, pending] = await Promise.all([
    store.sessionEventsFor(sessionIds),
    store.reportsForTasks([...shown], REPORTS_EACH),
    store.pendingImages(sessionIds),
  ]);
  return {
    areas,
    projects,
    sessions,
    sessionEvents,
    reports: Object.fromEntries(reports),
    pending: Object.fromEntries(pending),
    agentUse,
    desktop: MODE === "desktop",
    floatingScope: floatingTaskScope(auth),
  };
}
