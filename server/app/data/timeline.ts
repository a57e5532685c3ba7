import { isOpenTask } from "../../domain/counts.ts";
import { dayNumber } from "../../domain/dates.ts";
import { ZOOMS, type Zoom } from "../../domain/day-axis.ts";
import {
  addToSums,
  type DrawnTask,
  type Ends,
  isShown,
  ownSpan,
  type ProjectSum,
  type Run,
  runsById,
} from "../../domain/spans.ts";
import type { TaskState } from "../../domain/task-states.ts";
import { tasksById } from "../../domain/tasks.ts";
import type { DayLoads } from "../../domain/timeline.ts";
import type { Session, Task, TaskEdge } from "../../domain/types.ts";
import type { TaskContext } from "./task-context.ts";

/** What stands before any row does. */
export type TimelineFrame = {
  /** The Monday on which the axis begins. */
  from: string;
  /** The day that the address names. */
  focus: string | null;
  zoom: Zoom;
  /** The task that the address names. */
  named: Task | null;
  ctx: TaskContext;
};

/** What the timeline draws, of the areas and projects in its frame's `ctx`. */
export type TimelineData = Omit<TimelineTasks, "tasks"> & {
  /** Those with a row. */
  tasks: DrawnTask[];
  edges: TaskEdge[];
  /** Of the tasks with a row, in their order. */
  states: TaskState[];
  loads: DayLoads;
  dayMinutes: number;
};

type TimelineTasks = {
  /** Those with a row. */
  tasks: Task[];
  /** Their sessions, the oldest first. */
  sessions: Run[];
  /** What the other tasks add to their projects, and where those end that others wait for. */
  others: { sums: [string, ProjectSum][]; ends: Ends };
};

/** The zoom that the address asks for. The view keeps a day's width within its limits. */
export function zoomOf(zoom: string | null, dayWidth: string | null): Zoom {
  if (dayWidth && /^\d{1,4}(\.\d+)?$/.test(dayWidth) && Number(dayWidth) > 0) return Number(dayWidth);
  return zoom && Object.hasOwn(ZOOMS, zoom) ? (zoom as Zoom) : "month";
}

/** Most tasks are long done and get no row: of those the view needs a few sums. */
export function timelineTasks(
  tasks: readonly Task[],
  newestFirst: readonly Session[],
  edges: readonly TaskEdge[],
  from: string,
  now: string,
): TimelineTasks {
  const runs = runsById(newestFirst.toReversed().map(runOf));
  const origin = dayNumber(from);
  const shown: Task[] = [];
  const hidden: Task[] = [];
  const sums = new Map<string, ProjectSum>();
  for (const task of tasks) {
    // An open task has a row wherever it lies, and a closed one no longer waits for others.
    const span = isOpenTask(task) ? null : ownSpan(task, runs[task.id], origin);
    if (!span || isShown(task, span, runs[task.id], from, now)) {
      shown.push(task);
    } else {
      hidden.push(task);
      addToSums(sums, task, span, runs[task.id] !== undefined);
    }
  }
  const byId = tasksById(hidden);
  const ends: Record<number, number> = {};
  for (const { fromTaskId: id } of edges) {
    if (byId[id]) ends[id] = ownSpan(byId[id], runs[id], origin).e;
  }
  return {
    tasks: shown,
    sessions: shown.flatMap(({ id }) => runs[id] ?? []),
    others: { sums: [...sums], ends },
  };
}

const runOf = ({ id, taskId, agent, status, startedAt, finishedAt, endedAt }: Session): Run => ({
  id,
  taskId,
  agent,
  status,
  startedAt,
  finishedAt,
  endedAt,
});
