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

/** Each task's, the oldest first. */
export type Runs = ReadonlyMap<number, readonly Run[]>;

/** Where tasks end that others wait for, when those tasks themselves aren't at hand. */
export type Ends = Readonly<Record<number, number>>;

export const isVisible = ({ s, e }: Span) => e > 0 && s < DAYS;

const endOfRun = ({ finishedAt, endedAt, startedAt }: Run) => finishedAt ?? endedAt ?? startedAt;

export function runSpan(run: Run, from: string, now: string): Span {
  const end = isLiveSession(run) ? now : endOfRun(run);
  return { s: dayPos(from, run.startedAt), e: dayPos(from, end) };
}

/** The moment itself, or without a time the end of the day. */
function dueOf(dueDate: string): number {
  const time = timeOf(dueDate);
  return dayNumber(dueDate) + (time ? minutesOf(time) / 1440 : 1);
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
    const oldest = runs.get(task.id)?.[0]?.startedAt;
    const start = dayNumber(task.plannedDate ?? oldest ?? task.createdAt) - origin;
    if (task.plannedDate || oldest || (task.status !== "todo" && task.status !== "backlog")) return start;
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
    const s = startOf(task);
    const due = task.dueDate ? dueOf(task.dueDate) - origin : null;
    const e = due !== null && due > s ? due : s + Math.max(1, Math.ceil(task.estimateMin / 480));
    const span = { s, e, due };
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
  for (const { id, projectId, status, plannedDate, dueDate } of tasks) {
    if (!projectId || status === "canceled") continue;
    const { s, e } = spans[id]!;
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
    sum.dated ||= plannedDate !== null || dueDate !== null || runs.has(id);
  }
  return sums;
}
