import { dayNumber, minutesOf, timeOf } from "./dates.ts";
import { DAYS, dayPos } from "./day-axis.ts";
import { isLiveSession } from "./sessions.ts";
import { tasksById } from "./tasks.ts";
import type { Session, Task, TaskEdge } from "./types.ts";

/* Where tasks and sessions lie on the axis. */

export type Span = { s: number; e: number };

/** It starts and, without a due time, ends with whole days. `due` may lie before it. */
export type TaskSpan = Span & { due: number | null };

/** By the task's id. To fill a Map of ten thousand takes longer than all that is worked out here. */
export type Spans = readonly TaskSpan[];

/** What the timeline draws of a task. */
export type DrawnTask = ReturnType<typeof drawnOf>;

export const drawnOf = ({
  id,
  key,
  title,
  areaId,
  projectId,
  status,
  plannedDate,
  dueDate,
  estimateMin,
  createdAt,
  sortOrder,
}: Task) => ({
  id,
  key,
  title,
  areaId,
  projectId,
  status,
  plannedDate,
  dueDate,
  estimateMin,
  createdAt,
  sortOrder,
});

/** What the timeline draws of a session. */
export type Run = Pick<
  Session,
  "id" | "taskId" | "agent" | "status" | "startedAt" | "finishedAt" | "endedAt"
>;

/** Each task's at its id, the oldest first. */
export type Runs = readonly (readonly Run[] | undefined)[];

export function runsById(oldestFirst: readonly Run[]): Runs {
  const runs: Run[][] = [];
  for (const run of oldestFirst) {
    const others = runs[run.taskId];
    if (others) others.push(run);
    else runs[run.taskId] = [run];
  }
  return runs;
}

/** Where tasks end that others wait for, when those tasks themselves aren't at hand. */
export type Ends = Readonly<Record<number, number>>;

export const isVisible = ({ s, e }: Span) => e > 0 && s < DAYS;

const endOfRun = ({ finishedAt, endedAt, startedAt }: Run) => finishedAt ?? endedAt ?? startedAt;

export function runSpan(run: Run, from: string, now: string): Span {
  const end = isLiveSession(run) ? (run.endedAt ?? now) : endOfRun(run);
  return { s: dayPos(from, run.startedAt), e: dayPos(from, end) };
}

/** The moment itself, or without a time the end of the day. */
function dueOf(dueDate: string): number {
  const time = timeOf(dueDate);
  return dayNumber(dueDate) + (time ? minutesOf(time) / 1440 : 1);
}

/** Of a task that waits for no other. `origin` is the number of the day on which the axis begins. */
export function ownSpan(task: DrawnTask, runs: readonly Run[] | undefined, origin: number): TaskSpan {
  return spanFrom(task, ownStart(task, runs, origin), origin);
}

function ownStart({ plannedDate, createdAt }: DrawnTask, runs: readonly Run[] | undefined, origin: number) {
  return dayNumber(plannedDate ?? runs?.[0]?.startedAt ?? createdAt) - origin;
}

function spanFrom({ dueDate, estimateMin }: DrawnTask, s: number, origin: number): TaskSpan {
  const due = dueDate ? dueOf(dueDate) - origin : null;
  const e = due !== null && due > s ? due : s + Math.max(1, Math.ceil(estimateMin / 480));
  return { s, e, due };
}

/** What isn't planned and has never run starts once the tasks are over that it waits for. */
export function taskSpans(
  tasks: readonly DrawnTask[],
  runs: Runs,
  edges: readonly TaskEdge[],
  from: string,
  ends: Ends = {},
): Spans {
  const spans: TaskSpan[] = [];
  const byId = tasksById(tasks);
  const edgesTo = Map.groupBy(edges, ({ toTaskId }) => toTaskId);
  // Tasks that wait for each other would go round for ever.
  const underWay = new Set<number>();

  const origin = dayNumber(from);

  function startOf(task: DrawnTask): number {
    const start = ownStart(task, runs[task.id], origin);
    if (task.plannedDate || runs[task.id] || (task.status !== "todo" && task.status !== "backlog"))
      return start;
    const before = edgesTo.get(task.id);
    if (!before) return start;
    underWay.add(task.id);
    const ends = before.map(({ fromTaskId }) => Math.ceil(endOf(fromTaskId)));
    underWay.delete(task.id);
    return Math.max(start, ...ends);
  }

  function endOf(id: number): number {
    const task = byId[id];
    if (!task) return ends[id] ?? Number.NEGATIVE_INFINITY;
    return underWay.has(id) ? Number.NEGATIVE_INFINITY : spanOf(task).e;
  }

  function spanOf(task: DrawnTask): TaskSpan {
    const known = spans[task.id];
    if (known) return known;
    const span = spanFrom(task, startOf(task), origin);
    spans[task.id] = span;
    return span;
  }

  for (const task of tasks) spanOf(task);
  return spans;
}

/** Whether the task gets a row: what is closed only while something of it lies on the axis. */
export function isShown(
  task: DrawnTask,
  span: TaskSpan,
  runs: readonly Run[] = [],
  from: string,
  now: string,
): boolean {
  if (task.status === "canceled") return false;
  if (task.status !== "done" || isVisible(span)) return true;
  // Nothing that has ended before the axis needs its days worked out.
  return runs.some(
    (run) => (isLiveSession(run) || endOfRun(run) > from) && isVisible(runSpan(run, from, now)),
  );
}

/** What a project's tasks come to, canceled ones aside. */
export type ProjectSum = Span & {
  done: number;
  total: number;
  started: boolean;
  /** One of them is planned, due or has run. */
  dated: boolean;
};

/** By project. `others` are the sums of tasks that aren't at hand. */
export function projectSums(
  tasks: readonly DrawnTask[],
  runs: Runs,
  spans: Spans,
  others: Iterable<readonly [string, ProjectSum]> = [],
): Map<string, ProjectSum> {
  const sums = new Map(Array.from(others, ([id, sum]) => [id, { ...sum }]));
  for (const task of tasks) addToSums(sums, task, spans[task.id]!, runs[task.id] !== undefined);
  return sums;
}

export function addToSums(
  sums: Map<string, ProjectSum>,
  { projectId, status, plannedDate, dueDate }: DrawnTask,
  { s, e }: Span,
  hasRun: boolean,
): void {
  if (!projectId || status === "canceled") return;
  let sum = sums.get(projectId);
  if (!sum) {
    sum = { s, e, done: 0, total: 0, started: false, dated: false };
    sums.set(projectId, sum);
  }
  sum.s = Math.min(sum.s, s);
  sum.e = Math.max(sum.e, e);
  sum.total++;
  if (status === "done") sum.done++;
  sum.started ||= status !== "todo" && status !== "backlog";
  sum.dated ||= plannedDate !== null || dueDate !== null || hasRun;
}
