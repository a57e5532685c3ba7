import { createHash } from "node:crypto";
import { computersOff, runsHere } from "../../agents/this-device.ts";
import { type ComputerOff, computerNeeded } from "../../domain/computers.ts";
import { projectColor } from "../../domain/palette.ts";
import { isLiveSession } from "../../domain/sessions.ts";
import type {
  Area,
  Device,
  Project,
  Session,
  SessionEvent,
  SessionReport,
  Task,
} from "../../domain/types.ts";
import { store } from "../../store/facade.ts";

/**
 * What a task note shows. The desktop compares it by its hash, so the fields always stand in this order, here and
 * in `snapshotOf`.
 */
export type TaskNoteSnapshot = {
  scope: string;
  task: Pick<Task, "id" | "key" | "title" | "status" | "dueDate" | "createdAt" | "priority" | "plannedDate">;
  projectId: string | null;
  projectName: string | null;
  areaId: string | null;
  areaName: string | null;
  place: string;
  color: string | null;
  /** The task's place in the planner. */
  href: string;
  subtasks: { done: number; total: number };
  /** The newest. */
  session: Session | null;
  events: SessionEvent[];
  report: Pick<SessionReport, "outcome" | "summary"> | null;
  /** The computer that the session's agent needs to go on, if that is off. */
  off: Pick<Device, "name"> | null;
};

/** The task that a note was opened for: its id may have gone to another one since. */
export type NoteTask = Pick<Task, "id" | "createdAt">;

type Known = {
  project: Project | null | undefined;
  areas: readonly Area[];
  session: Session | null | undefined;
  events: SessionEvent[] | undefined;
  reports: readonly SessionReport[] | undefined;
  off: readonly ComputerOff[];
};

const REPORTS = 5;

export const versionOf = (snapshot: TaskNoteSnapshot | null) =>
  createHash("sha256").update(JSON.stringify(snapshot)).digest("hex");

/** What one note shows, or null when its task is gone. */
export async function noteSnapshot(
  scope: string,
  { id, createdAt }: NoteTask,
): Promise<TaskNoteSnapshot | null> {
  const task = await store.getTask(id);
  if (task?.createdAt !== createdAt) return null;
  const [areas, project, [session]] = await Promise.all([
    store.listAreas(),
    task.projectId ? store.getProject(task.projectId) : null,
    store.listSessions({ taskId: id }),
  ]);
  const [events, reports, off] = await Promise.all([
    store.sessionEventsFor(session ? [session.id] : []),
    session && store.reportsForTasks([id], REPORTS),
    offAmong(session ? [session] : []),
  ]);
  return snapshotOf(scope, task, {
    project,
    areas,
    session,
    events: session && events[session.id],
    reports: reports?.get(id),
    off,
  });
}

/** The notes are compared every few seconds: only for an agent that works on another computer are these asked for. */
async function offAmong(sessions: readonly Session[]): Promise<ComputerOff[]> {
  const isElsewhere = sessions.some((session) => isLiveSession(session) && !runsHere(session.deviceId));
  return isElsewhere ? computersOff(await store.listDevices()) : [];
}

/**
 * The versions of all open notes, in their order. It reads lists instead of every note's task by itself, and of a plan that
 * changes while agents work no more than the notes show.
 */
export async function noteVersions(scope: string, notes: readonly NoteTask[]): Promise<string[]> {
  if (notes.length === 0) return [];
  // Else each list of an account would ask by itself whether it has changed. From here on nothing is written.
  await store.stateVersion();
  const ids = notes.map(({ id }) => id);
  const [tasks, areas, projects, sessions] = await Promise.all([
    store.listTasks({ ids }),
    store.listAreas(),
    store.listProjects(),
    store.listSessions({ taskIds: ids }),
  ]);
  const open = new Map(notes.map(({ id, createdAt }) => [id, createdAt]));
  const shown = new Map(
    tasks.filter(({ id, createdAt }) => open.get(id) === createdAt).map((task) => [task.id, task]),
  );
  const newest = new Map<number, Session>();
  for (const session of sessions) {
    if (shown.has(session.taskId) && !newest.has(session.taskId)) newest.set(session.taskId, session);
  }
  const [events, reports, off] = await Promise.all([
    store.sessionEventsFor([...newest.values()].map(({ id }) => id)),
    store.reportsForTasks([...newest.keys()], REPORTS),
    offAmong([...newest.values()]),
  ]);
  return notes.map(({ id }) => {
    const task = shown.get(id);
    const session = newest.get(id);
    return versionOf(
      task
        ? snapshotOf(scope, task, {
            project: projects.find((project) => project.id === task.projectId),
            areas,
            session,
            events: session && events[session.id],
            reports: reports.get(id),
            off,
          })
        : null,
    );
  });
}

function snapshotOf(
  scope: string,
  task: Task,
  { project, areas, session, events = [], reports = [], off }: Known,
): TaskNoteSnapshot {
  const { id, key, title, status, dueDate, createdAt, priority, plannedDate, subtasks } = task;
  const area = areas.find((one) => one.id === (project?.areaId ?? task.areaId));
  const report = session && reports.find(({ sessionId }) => sessionId === session.id);
  const computer = session && computerNeeded(session, off);
  return {
    scope,
    task: { id, key, title, status, dueDate, createdAt, priority, plannedDate },
    projectId: project?.id ?? null,
    projectName: project?.name ?? null,
    areaId: area?.id ?? null,
    areaName: area?.name ?? null,
    place: project?.name ?? area?.name ?? "Inbox",
    color: project ? projectColor(project, areas) : (area?.color ?? null),
    href: `${pageOf(task)}?task=${encodeURIComponent(key)}`,
    subtasks: { done: subtasks.filter(({ done }) => done).length, total: subtasks.length },
    session: session ?? null,
    events,
    report: report ? { outcome: report.outcome, summary: report.summary } : null,
    off: computer ? { name: computer.name } : null,
  };
}

function pageOf({ projectId, areaId }: Task): string {
  if (projectId) return `/project/${projectId}`;
  return areaId ? `/area/${areaId}/todos` : "/inbox";
}
