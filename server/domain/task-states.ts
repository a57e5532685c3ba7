/* not translated */

import { AGENT_LABEL } from "./agents.ts";
import { dateOnly, dayDiff, fmtShort, parseLocal, timeOf, toDateStr } from "./dates.ts";
import { type HeldOutcomes, holdsUp } from "./next-task.ts";
import { isLiveSession } from "./sessions.ts";
import { formatDate } from "./translate.ts";
import type { Session, Task, TaskEdge } from "./types.ts";

/** Each task's newest session, by the task's id. */
export type LatestSessions = Record<number, Session>;

export type TaskState = {
  text: string;
  /** For narrow places. */
  short: string;
  tone: "done" | "running" | "waiting" | "active" | "next" | "queued" | "idle";
};

/** Takes the sessions newest first, as the stores list them. */
export function latestSessions(sessions: readonly Session[]): LatestSessions {
  const latest: LatestSessions = {};
  for (const session of sessions) latest[session.taskId] ??= session;
  return latest;
}

/** One line for each of these tasks that says where it stands. `all` has the ones they wait for. */
export function statesByTask(
  tasks: readonly Task[],
  all: readonly Task[],
  latest: LatestSessions,
  edges: readonly TaskEdge[],
  held: HeldOutcomes,
  now: Date,
): Record<number, TaskState> {
  const awaited = new Set(edges.map(({ fromTaskId }) => fromTaskId));
  const byId = new Map(all.filter(({ id }) => awaited.has(id)).map((task) => [task.id, task]));
  const prerequisites = Map.groupBy(edges, (edge) => edge.toTaskId);
  const today = toDateStr(now);
  const doneOn = doneStates(today);

  const states: Record<number, TaskState> = {};
  for (const task of tasks) {
    states[task.id] =
      closedState(task, doneOn) ??
      sessionState(latest[task.id], held, today) ??
      activeState(task, today) ??
      dependencyState(task, prerequisites.get(task.id), byId, held) ??
      openState(task, today);
  }
  return states;
}

function closedState(task: Task, doneOn: ReturnType<typeof doneStates>): TaskState | null {
  if (task.status === "canceled") return { text: "Canceled", short: "Canceled", tone: "done" };
  return task.status === "done" ? doneOn(task.completedAt) : null;
}

/** Most tasks are done, many on one day: a day's state is written once. */
function doneStates(today: string): (completedAt: string | null) => TaskState {
  const byDay = new Map<string | null, TaskState>();
  return (completedAt) => {
    const day = completedAt && dateOnly(completedAt);
    const known = byDay.get(day);
    if (known) return known;
    const state: TaskState = { text: doneText(day, today), short: "Done", tone: "done" };
    byDay.set(day, state);
    return state;
  };
}

function doneText(day: string | null, today: string): string {
  if (!day) return "Done";
  const days = dayDiff(day, today);
  if (days === 0) return "Done today";
  if (days === 1) return "Done yesterday";
  return `Done ${days < 7 ? weekday(day) : fmtShort(day)}`;
}

function sessionState(session: Session | undefined, held: HeldOutcomes, today: string): TaskState | null {
  if (!session) return null;
  if (isLiveSession(session)) {
    const agent = AGENT_LABEL[session.agent];
    return { text: `Running in ${agent}`, short: `${agent}, running`, tone: "running" };
  }
  if (session.status !== "finished") return null;
  const when = relative(session.finishedAt ?? session.startedAt, today);
  const outcome = held.get(session.taskId);
  if (outcome === "blocked") {
    return { text: `Blocked ${when}, needs you`, short: `Blocked ${when}`, tone: "waiting" };
  }
  const short = `${outcome === "partial" ? "Partly done" : "Finished"} ${when}`;
  return { text: `${short}, waiting for you`, short, tone: "waiting" };
}

function activeState(task: Task, today: string): TaskState | null {
  if (task.status !== "review" && task.status !== "progress") return null;
  const text = task.status === "review" ? "In review" : "In progress";
  return { text, short: dueToday(task, today) ?? text, tone: "active" };
}

function dependencyState(
  task: Task,
  edges: readonly TaskEdge[] | undefined,
  tasks: ReadonlyMap<number, Task>,
  held: HeldOutcomes,
): TaskState | null {
  if (!edges) return null;
  const holding = edges.map((edge) => tasks.get(edge.fromTaskId)).filter((from) => holdsUp(from, held));
  if (holding.length === 0) return { text: "Ready to start", short: "Ready", tone: "next" };

  const keys = holding.map((from) => from.key);
  if (holding.every((from) => from.status === "review")) {
    return { text: `When you mark ${list(keys)} done`, short: "Waits for you", tone: "next" };
  }
  const prefix = task.key.slice(0, task.key.indexOf("-") + 1);
  const short = keys.map((key) => (key.startsWith(prefix) ? key.slice(prefix.length) : key));
  return { text: `Waits for ${list(keys)}`, short: `Waits for ${list(short)}`, tone: "queued" };
}

function openState(task: Task, today: string): TaskState {
  if (task.status === "backlog") return { text: "Backlog", short: "Backlog", tone: "idle" };
  const due = dueToday(task, today);
  if (due) return { text: due, short: due, tone: "idle" };
  if (!task.plannedDate) return { text: "Todo", short: "Todo", tone: "idle" };
  const day = task.plannedDate === today ? "for today" : relative(task.plannedDate, today);
  return { text: `Planned ${day}`, short: "Planned", tone: "idle" };
}

function dueToday({ dueDate }: Task, today: string): string | null {
  const time = timeOf(dueDate);
  return dueDate && time && dateOnly(dueDate) === today ? `Due ${time}` : null;
}

/** A date or date-time as near to today as it lies: 14:05, Mon 14:05 or 3 Mar. */
function relative(date: string, today: string): string {
  const days = Math.abs(dayDiff(date, today));
  const time = timeOf(date);
  if (days === 0) return time ?? "today";
  if (days >= 7) return fmtShort(date);
  return time ? `${weekday(date)} ${time}` : weekday(date);
}

function weekday(date: string): string {
  return formatDate(parseLocal(date), "EEE");
}

/** WRK-1, WRK-2 and WRK-3. */
function list(keys: readonly string[]): string {
  return keys.length < 2 ? keys.join("") : `${keys.slice(0, -1).join(", ")} and ${keys.at(-1)}`;
}
