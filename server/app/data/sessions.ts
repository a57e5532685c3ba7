import { agentOf } from "../../domain/agents.ts";
import type { ComputerOff } from "../../domain/computers.ts";
import { isOpenTask } from "../../domain/counts.ts";
import { dateOnly } from "../../domain/dates.ts";
import { isLiveSession, outsideConversation } from "../../domain/sessions.ts";
import { urgencyOf } from "../../domain/tasks.ts";
import type {
  Agent,
  Attachment,
  OtherSession,
  Project,
  ReportBrief,
  Session,
  SessionEvent,
  SessionReport,
  Task,
  TaskEdge,
  UsageRecord,
} from "../../domain/types.ts";

/* What the sessions page shows, and in which order. */

/** One session as a row, and what can be done with it. What its agent wrote comes by itself: `SessionWork`. */
export type SessionItem = Omit<Session, "taskId" | "usage"> & {
  /** Of the account's computer that it runs on. */
  device: string | null;
  /** The computer that its agent needs to go on, if that is off. */
  off: ComputerOff | null;
  /** Null as long as it goes on or waits for the user. */
  endAt: string | null;
  /** Null once it is deleted. */
  task: Pick<Task, "id" | "key" | "title"> | null;
  project: Pick<Project, "id" | "name"> | null;
  href: string | null;
  /** Why a session that goes on needs the user. */
  attention: Pick<SessionEvent, "kind" | "text"> | null;
  /** Since when its agent should have taken the task up; null once it has. */
  awaitedSince: string | null;
  /** Its agent will ask whether its folder is trusted. */
  asksTrust: boolean;
  /** What the newest report says, and what was answered to that. */
  outcome: ReportBrief["outcome"] | null;
  changes: ReportBrief["changes"];
  /** In the newest report, and those that wait for the next. */
  images: number;
  canRequestChanges: boolean;
  /** The other computer through which changes can be requested. */
  changesVia: string | null;
  /** The first task that waits for this one. */
  next: (Pick<Task, "id" | "key" | "title"> & { href: string; canStart: boolean }) | null;
};

/** What is shown of the selected session only: it can outweigh all rows together. */
export type SessionWork = {
  usage: UsageRecord | null;
  /** The user started it without the planner and attached it to a task. */
  isOutside: boolean;
  events: SessionEvent[];
  /** Newest first. */
  reports: SessionReport[];
  /** Images that wait for its next report. */
  pending: Attachment[];
  /** What the user wrote to it, and the computer that it ran on hasn't taken. */
  untaken: string | null;
};

type GroupId = "finished" | "attention" | "starting" | "running" | "off" | "today" | "earlier";

export type SessionGroup<Item = SessionItem> = { id: GroupId; name: string; items: Item[] };

/** A task that an agent could start on now. */
export type StartableTask = Pick<Task, "id" | "key" | "title"> & { agent: Agent };

/** A task that a session from outside can be attached to. */
export type AttachableTask = Pick<Task, "id" | "key" | "title" | "projectId"> & {
  /** An agent works on it. */
  busy: boolean;
};

/** The sessions that the user started without the planner on one computer. */
export type OutsideSessionGroup = {
  /** "here" for this one. */
  id: string;
  computer: string;
  here: boolean;
  online: boolean;
  /** With the name of their project. */
  sessions: (OtherSession & { project: string | null })[];
};

export type SessionsData = {
  groups: SessionGroup[];
  others: OutsideSessionGroup[];
  /** Some of them may still be missing. */
  isLooking: boolean;
  initialId: string | null;
  startable: StartableTask[];
  /** None where there is nothing to attach. */
  attachable: AttachableTask[];
  /** Another number after every change of the plan. */
  version: number;
};

const EARLIER = 30;
const STARTABLE = 20;
const ATTACHABLE = 400;

/** The latest first. */
const latest =
  <Item>(timeOf: (item: Item) => string) =>
  (one: Item, other: Item) => {
    const [time, otherTime] = [timeOf(one), timeOf(other)];
    return time === otherTime ? 0 : time > otherTime ? -1 : 1;
  };

/** When a session that is over ended. */
export function endOf(session: Session, doneAt: string | undefined, task: Task | undefined): string {
  const { status, endedAt, finishedAt, startedAt } = session;
  if (status !== "done") return endedAt ?? finishedAt ?? startedAt;
  return doneAt ?? endedAt ?? finishedAt ?? task?.completedAt ?? startedAt;
}

type Grouping = {
  needsUser: (session: Session) => boolean;
  isOff: (session: Session) => boolean;
  endOf: (session: Session) => string;
  today: string;
  /** The session that the address names: it is listed however long ago it ended. */
  asked: string | null;
};

/** The sessions by what the user has to do about them. */
export function groupSessions(
  sessions: readonly Session[],
  { needsUser, isOff, endOf, today, asked }: Grouping,
): SessionGroup<Session>[] {
  const finished = sessions.filter(({ status }) => status === "finished");
  const live = sessions
    .filter(isLiveSession)
    .sort(latest(({ startedAt }) => startedAt))
    .reverse();
  const over = sessions
    .filter((session) => session.status !== "finished" && !isLiveSession(session))
    .map((session) => ({ session, end: endOf(session) }))
    .sort(latest(({ end }) => end));
  const isToday = ({ end }: { end: string }) => dateOnly(end) >= today;
  const before = over.filter((ended) => !isToday(ended));
  const earlier = before.filter(({ session }, place) => place < EARLIER || session.id === asked);
  const calm = live.filter((session) => !needsUser(session));
  const atWork = calm.filter((session) => !isOff(session));
  const groups: SessionGroup<Session>[] = [
    {
      id: "finished",
      name: "Finished, waiting for you",
      items: finished.sort(latest(({ finishedAt, startedAt }) => finishedAt ?? startedAt)),
    },
    { id: "attention", name: "Needs attention", items: live.filter(needsUser) },
    { id: "starting", name: "Starting", items: atWork.filter(({ status }) => status === "starting") },
    { id: "running", name: "Running", items: atWork.filter(({ status }) => status === "running") },
    { id: "off", name: "Computer offline", items: calm.filter(isOff) },
    { id: "today", name: "Ended today", items: over.filter(isToday).map(({ session }) => session) },
    { id: "earlier", name: "Earlier", items: earlier.map(({ session }) => session) },
  ];
  return groups.filter(({ items }) => items.length > 0);
}

/** The session that the page opens with: the one asked for, else the one that most needs the user. */
export function initialSession(
  groups: readonly SessionGroup<Pick<Session, "id" | "startedAt">>[],
  asked: string | null,
): string | null {
  const of = (...ids: GroupId[]) => groups.filter(({ id }) => ids.includes(id)).flatMap(({ items }) => items);
  const newestFirst = latest(({ startedAt }: Pick<Session, "startedAt">) => startedAt);
  const all = groups.flatMap(({ items }) => items);
  const choice =
    all.find(({ id }) => id === asked) ??
    of("finished")[0] ??
    of("attention")[0] ??
    of("starting", "running", "off").sort(newestFirst).at(-1) ??
    all.sort(newestFirst)[0];
  return choice?.id ?? null;
}

/** The first task in line behind the given one. */
export function nextInLine(taskId: number, edges: readonly TaskEdge[], tasks: ReadonlyMap<number, Task>) {
  const waiting = edges
    .filter(({ fromTaskId }) => fromTaskId === taskId)
    .flatMap(({ toTaskId }) => tasks.get(toTaskId) ?? [])
    .filter(isOpenTask);
  return waiting.sort((one, other) => one.sortOrder - other.sortOrder)[0] ?? null;
}

const READY: readonly Task["status"][] = ["progress", "todo", "backlog"];

const projectSorts = (projects: readonly Project[]) => {
  const sorts = new Map(projects.map(({ id, sort }) => [id, sort]));
  return ({ projectId }: Task) => sorts.get(projectId ?? "") ?? 999;
};

/** The tasks that wait for an agent, what is under way and urgent first. `busy` are those with a session that goes on. */
export function startableTasks(
  tasks: readonly Task[],
  projects: readonly Project[],
  busy: ReadonlySet<number>,
): StartableTask[] {
  const agents = new Map(projects.map(({ id, agent }) => [id, agent]));
  const sortOf = projectSorts(projects);
  return tasks
    .flatMap((task) => {
      const ofProject = agents.get(task.projectId ?? "");
      const agent = (task.agent ?? ofProject) && agentOf(task, ofProject);
      return agent && READY.includes(task.status) && !busy.has(task.id) ? { task, agent } : [];
    })
    .sort(
      ({ task: one }, { task: other }) =>
        READY.indexOf(one.status) - READY.indexOf(other.status) ||
        urgencyOf(one) - urgencyOf(other) ||
        sortOf(one) - sortOf(other) ||
        one.sortOrder - other.sortOrder,
    )
    .slice(0, STARTABLE)
    .map(({ task: { id, key, title }, agent }) => ({ id, key, title, agent }));
}

export function attachableTasks(
  tasks: readonly Task[],
  projects: readonly Project[],
  busy: ReadonlySet<number>,
): AttachableTask[] {
  const sortOf = projectSorts(projects);
  return tasks
    .filter((task) => isOpenTask(task) && task.agent !== "human")
    .sort((one, other) => sortOf(one) - sortOf(other) || one.sortOrder - other.sortOrder)
    .slice(0, ATTACHABLE)
    .map(({ id, key, title, projectId }) => ({ id, key, title, projectId, busy: busy.has(id) }));
}

/** The computers on which sessions were found that are attached to no task yet. */
export function outsideGroups(
  computers: readonly (Omit<OutsideSessionGroup, "sessions"> & { sessions: readonly OtherSession[] })[],
  attached: ReadonlySet<string>,
  projects: readonly Project[],
): OutsideSessionGroup[] {
  const names = new Map(projects.map(({ id, name }) => [id, name]));
  return computers
    .map((computer) => ({
      ...computer,
      sessions: computer.sessions
        .filter((session) => !attached.has(outsideConversation(session) ?? ""))
        .map((session) => ({ ...session, project: names.get(session.projectId ?? "") ?? null })),
    }))
    .filter(({ sessions }) => sessions.length > 0);
}
