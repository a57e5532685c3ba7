import { dayDiff, timeOf } from "./dates.ts";
import { DAYS, dayPos } from "./day-axis.ts";
import { isLiveSession } from "./sessions.ts";
import type { Session, Task, TaskEdge } from "./types.ts";

/* Where tasks and sessions lie on the axis. */

export type Span = { s: number; e: number };

/** It starts and, without a due time, ends with whole days. `due` may lie before it. */
export type TaskSpan = Span & { due: number | null };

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

export function runSpan(run: Run, from: string, now: string): Span {
  const end = isLiveSession(run) ? now : (run.finishedAt ?? run.endedAt ?? run.startedAt);
  return { s: dayPos(from, run.startedAt), e: dayPos(from, end) };
}

/** What isn't planned and has never run starts once the tasks are over that it waits for. */
export function taskSpans(
  tasks: readonly Task[],
  runs: Runs,
  edges: readonly TaskEdge[],
  from: string,
  ends: Ends = {},
): Map<number, TaskSpan> {
  const spans = new Map<number, TaskSpan>();
  const byId = new Map(tasks.map((task) => [task.id, task]));
  const edgesTo = Map.groupBy(edges, ({ toTaskId }) => toTaskId);
  // Tasks that wait for each other would go round for ever.
  const underWay = new Set<number>();

  function startOf(task: Task): number {
    const [oldest] = runs.get(task.id) ?? [];
    const start = dayDiff(from, task.plannedDate ?? oldest?.startedAt ?? task.createdAt);
    if (task.plannedDate || oldest || (task.status !== "todo" && task.status !== "backlog")) return start;
    const earlier = (edgesTo.get(task.id) ?? []).map(({ fromTaskId }) => endOf(fromTaskId));
    return Math.max(start, ...earlier.map(Math.ceil));
  }

  function endOf(id: number): number {
    const task = byId.get(id);
    if (!task) return ends[id] ?? Number.NEGATIVE_INFINITY;
    return underWay.has(id) ? Number.NEGATIVE_INFINITY : spanOf(task).e;
  }

  function spanOf(task: Task): TaskSpan {
    const known = spans.get(task.id);
    if (known) return known;
    underWay.add(task.id);
    const s = startOf(task);
    underWay.delete(task.id);
    const due = duePos(task.dueDate, from);
    const e = due !== null && due > s ? due : s + Math.max(1, Math.ceil(task.estimateMin / 480));
    const span = { s, e, due };
    spans.set(task.id, span);
    return span;
  }

  for (const task of tasks) spanOf(task);
  return spans;
}

/** The moment itself, or without a time the end of the day. */
function duePos(due: string | null, from: string): number | null {
  if (!due) return null;
  return timeOf(due) ? dayPos(from, due) : dayDiff(from, due) + 1;
}

/** Whether the task gets a row: what is closed only while something of it lies on the axis. */
export function isShown(
  task: Task,
  span: TaskSpan,
  runs: readonly Run[] = [],
  from: string,
  now: string,
): boolean {
  if (task.status === "canceled") return false;
  return task.status !== "done" || isVisible(span) || runs.some((run) => isVisible(runSpan(run, from, now)));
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
  tasks: readonly Task[],
  runs: Runs,
  spans: ReadonlyMap<number, TaskSpan>,
  others: Iterable<readonly [string, ProjectSum]> = [],
): Map<string, ProjectSum> {
  const sums = new Map(others);
  for (const { id, projectId, status, plannedDate, dueDate } of tasks) {
    if (!projectId || status === "canceled") continue;
    const { s, e } = spans.get(id)!;
    const sum = sums.get(projectId) ?? { s, e, done: 0, total: 0, started: false, dated: false };
    sums.set(projectId, {
      s: Math.min(sum.s, s),
      e: Math.max(sum.e, e),
      done: sum.done + (status === "done" ? 1 : 0),
      total: sum.total + 1,
      started: sum.started || (status !== "todo" && status !== "backlog"),
      dated: sum.dated || plannedDate !== null || dueDate !== null || runs.has(id),
    });
  }
  return sums;
}
