import { AGENT_LABEL } from "./agents.ts";
import { fmtShort } from "./date-words.ts";
import { dateOnly, dayDiff, parseLocal, timeOf, toDateStr } from "./dates.ts";
import { type HeldOutcomes, holdsUp } from "./next-task.ts";
import { isLiveSession } from "./sessions.ts";
import { STATUS_LABEL, tasksById } from "./tasks.ts";
import { createTranslator, listOf, type Translator } from "./translate.ts";
import type { Session, Task, TaskEdge } from "./types.ts";

/** Each task's newest session, by the task's id. */
export type LatestSessions = ReadonlyMap<number, Session>;

export type TaskState = {
  text: string;
  /** For narrow places. */
  short: string;
  tone: "done" | "running" | "waiting" | "active" | "next" | "queued" | "idle";
};

/** Takes the sessions newest first, as the stores list them. */
export function latestSessions(sessions: readonly Session[]): LatestSessions {
  const latest = new Map<number, Session>();
  for (const session of sessions) if (!latest.has(session.taskId)) latest.set(session.taskId, session);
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
  t: Translator = createTranslator("en"),
): Record<number, TaskState> {
  const byId = tasksById(all);
  const prerequisites = Map.groupBy(edges, (edge) => edge.toTaskId);
  const today = toDateStr(now);
  const doneOn = onceADay((day) => ({ text: doneText(day, today, t), short: t("Done"), tone: "done" }));
  const plannedFor = onceADay((day) => plannedState(day, today, t));

  const states: Record<number, TaskState> = {};
  for (const task of tasks) {
    states[task.id] =
      closedState(task, doneOn, t) ??
      sessionState(latest.get(task.id), held, today, t) ??
      activeState(task, today, t) ??
      dependencyState(task, prerequisites.get(task.id), byId, held, t) ??
      openState(task, today, plannedFor, t);
  }
  return states;
}

type StateOfDay = (date: string | null) => TaskState;

function closedState(task: Task, doneOn: StateOfDay, t: Translator): TaskState | null {
  if (task.status === "canceled") return alike(t("Canceled"), "done");
  return task.status === "done" ? doneOn(task.completedAt) : null;
}

/** Many tasks are done, or planned for, on one day: a day's state is written once. */
function onceADay(write: StateOfDay): StateOfDay {
  const byDay = new Map<string | null, TaskState>();
  return (date) => {
    const day = date && dateOnly(date);
    const known = byDay.get(day);
    if (known) return known;
    const state = write(day);
    byDay.set(day, state);
    return state;
  };
}

function doneText(day: string | null, today: string, t: Translator): string {
  if (!day) return t("Done");
  const days = dayDiff(day, today);
  if (days === 0) return t("Done today");
  if (days === 1) return t("Done yesterday");
  return t("Done {0}", [days < 7 ? weekday(day, t) : fmtShort(day, t.language)]);
}

function sessionState(
  session: Session | undefined,
  held: HeldOutcomes,
  today: string,
  t: Translator,
): TaskState | null {
  if (!session) return null;
  if (isLiveSession(session)) {
    if (session.endedAt) return alike(t("Computer offline"), "idle");
    const agent = AGENT_LABEL[session.agent];
    return { text: t("Running in {0}", [agent]), short: t("{0}, running", [agent]), tone: "running" };
  }
  if (session.status !== "finished") return null;
  const when = [relative(session.finishedAt ?? session.startedAt, today, t)];
  const outcome = held.get(session.taskId);
  if (outcome === "blocked") {
    return { text: t("Blocked {0}, needs you", when), short: t("Blocked {0}", when), tone: "waiting" };
  }
  if (outcome === "partial") {
    const text = t("Partly done {0}, waiting for you", when);
    return { text, short: t("Partly done {0}", when), tone: "waiting" };
  }
  return { text: t("Finished {0}, waiting for you", when), short: t("Finished {0}", when), tone: "waiting" };
}

function activeState(task: Task, today: string, t: Translator): TaskState | null {
  if (task.status !== "review" && task.status !== "progress") return null;
  const text = t(STATUS_LABEL[task.status]);
  return { text, short: dueToday(task, today, t) ?? text, tone: "active" };
}

function dependencyState(
  task: Task,
  edges: readonly TaskEdge[] | undefined,
  tasks: readonly (Task | undefined)[],
  held: HeldOutcomes,
  t: Translator,
): TaskState | null {
  if (!edges) return null;
  const holding = edges.map((edge) => tasks[edge.fromTaskId]).filter((from) => holdsUp(from, held));
  if (holding.length === 0) return { text: t("Ready to start"), short: t("Ready"), tone: "next" };

  const keys = holding.map((from) => from.key);
  if (holding.every((from) => from.status === "review")) {
    return { text: t("When you mark {0} done", [listOf(keys, t)]), short: t("Waits for you"), tone: "next" };
  }
  const prefix = task.key.slice(0, task.key.indexOf("-") + 1);
  const short = keys.map((key) => (key.startsWith(prefix) ? key.slice(prefix.length) : key));
  const waitsFor = (names: readonly string[]) => t("Waits for {0}", [listOf(names, t)]);
  return { text: waitsFor(keys), short: waitsFor(short), tone: "queued" };
}

function openState(task: Task, today: string, plannedFor: StateOfDay, t: Translator): TaskState {
  if (task.status === "backlog") return alike(t("Backlog"), "idle");
  const due = dueToday(task, today, t);
  if (due) return alike(due, "idle");
  return plannedFor(task.plannedDate);
}

function plannedState(day: string | null, today: string, t: Translator): TaskState {
  if (!day) return alike(t("Todo"), "idle");
  const text = day === today ? t("Planned for today") : t("Planned {0}", [relative(day, today, t)]);
  return { text, short: t("Planned"), tone: "idle" };
}

const alike = (text: string, tone: TaskState["tone"]): TaskState => ({ text, short: text, tone });

function dueToday({ dueDate }: Task, today: string, t: Translator): string | null {
  const time = timeOf(dueDate);
  return dueDate && time && dateOnly(dueDate) === today ? t("Due {0}", [time]) : null;
}

/** A date or date-time as near to today as it lies: 14:05, Mon 14:05 or 3 Mar. */
function relative(date: string, today: string, t: Translator): string {
  const days = Math.abs(dayDiff(date, today));
  const time = timeOf(date);
  if (days === 0) return time ?? t("today");
  if (days >= 7) return fmtShort(date, t.language);
  return time ? `${weekday(date, t)} ${time}` : weekday(date, t);
}

const weekday = (date: string, t: Translator) => t.date(parseLocal(date), "EEE");
