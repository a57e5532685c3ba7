import type { SessionRun } from "../../../server/app/data/week.ts";
import { AGENT_LABEL } from "../../../server/domain/agents.ts";
import { isOpenTask } from "../../../server/domain/counts.ts";
import { dateOnly, fmtTime, hhmm, minutesOf, timeOf } from "../../../server/domain/dates.ts";
import { blockMinutes, type TimeBlock } from "../../../server/domain/planner.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Agent, EventOccurrence, Task } from "../../../server/domain/types.ts";
import { areaColor, isOverdue, type Places, taskAgent, taskColor, taskName } from "../task-look.ts";

/** A stretch of a day in the week, in minutes of that day. */
export type WeekBlock = {
  /** An activity, a block of the planner, a review it added, a task that the user put there, an agent at work. */
  kind: "fixed" | "auto" | "check" | "pinned" | "session";
  id: string;
  start: number;
  end: number;
  /** Of a task. */
  key?: string;
  title: string;
  /** Where it begins and ends, on whichever day. */
  from: string;
  to: string;
  color: string;
  task?: Task;
  activity?: EventOccurrence;
  agent?: Agent | null;
  running?: boolean;
};

/** Its column among those that the blocks beside it need. */
export type PlacedBlock = WeekBlock & { column: number; columns: number };

export type WeekContent = {
  events: readonly EventOccurrence[];
  /** The planner's blocks, as far as they are shown. */
  planned: readonly TimeBlock[];
  tasks: readonly Task[];
  runs: readonly SessionRun[];
  places: Places;
  now: string;
};

const MIDNIGHT = 24 * 60;

/** The part of a stretch that lies on the day. */
function within(day: string, from: string, to: string): { start: number; end: number } {
  const minute = (moment: string) => {
    if (dateOnly(moment) !== day) return moment < day ? 0 : MIDNIGHT;
    return minutesOf(timeOf(moment) ?? "00:00");
  };
  return { start: minute(from), end: minute(to) };
}

export function blocksOf(day: string, content: WeekContent, t: Translator): WeekBlock[] {
  const { events, planned, tasks, runs, places, now } = content;
  const byId = new Map(tasks.map((task) => [task.id, task]));

  const fixed = events
    .filter(({ start }) => dateOnly(start) === day)
    .map((activity): WeekBlock => {
      const { eventId, title, areaId, start: from, end: to } = activity;
      const color = areaColor(places.areas, areaId);
      return { kind: "fixed", id: `${eventId}`, ...within(day, from, to), title, from, to, color, activity };
    });

  const suggested = planned
    .filter(({ start }) => dateOnly(start) === day)
    .flatMap(({ kind, taskId, key, title, areaId, start: from, end: to }): WeekBlock[] => {
      const task = byId.get(taskId);
      const color = task ? taskColor(task, places) : areaColor(places.areas, areaId);
      const block = { id: `${taskId} ${from}`, ...within(day, from, to), from, to, color, task };
      if (kind === "check") return [{ kind, title: t("Check {0}", [key]), ...block }];
      // The user has found another place for it since.
      if (task?.plannedTime || (task?.plannedDate && task.plannedDate > day)) return [];
      return [{ kind: "auto", key, title, ...block }];
    });

  const pinned = tasks.flatMap((task): WeekBlock[] => {
    const { id, key, title, plannedDate, plannedTime, status } = task;
    if (plannedDate !== day || !plannedTime || status === "canceled") return [];
    const start = minutesOf(plannedTime);
    const end = Math.min(MIDNIGHT, start + blockMinutes(task));
    const [from, to] = [`${day}T${plannedTime}`, `${day}T${hhmm(end)}`];
    const look = { key, title, color: taskColor(task, places), agent: taskAgent(task) };
    return [{ kind: "pinned", id: `${id}`, start, end, from, to, ...look, task }];
  });

  const worked = runs.flatMap((run): WeekBlock[] => {
    const { id, taskId, key, title, agent, start: from, end } = run;
    const to = end ?? now;
    if (day < dateOnly(from) || day > dateOnly(to)) return [];
    const look = { key, title, color: `var(--${agent})`, agent, running: end === null };
    return [{ kind: "session", id, ...within(day, from, to), from, to, ...look, task: byId.get(taskId) }];
  });

  return [...fixed, ...suggested, ...pinned, ...worked];
}

/** The user can put it elsewhere. */
export const isMovable = ({ kind, task }: WeekBlock) => (kind === "pinned" || kind === "auto") && !!task;

export const isPast = ({ to, running }: WeekBlock, now: string) => !running && to <= now;

/** It stands for a task that is done. */
export const isDone = ({ kind, task }: WeekBlock) =>
  (kind === "pinned" || kind === "session") && task?.status === "done";

export const timesOf = ({ from, to, running }: WeekBlock, t: Translator) =>
  `${fmtTime(from)}–${running ? t("now") : fmtTime(to)}`;

/** All there is to say of a block, for who can't see it or wants to know more. */
export function labelOf(block: WeekBlock, t: Translator): string {
  const { kind, key, title, agent, from, running } = block;
  const name = key ? taskName({ key, title }) : title;
  if (kind === "session" && agent) {
    const times = running ? `${fmtTime(from)}–${t("now, running")}` : timesOf(block, t);
    return `${t(AGENT_LABEL[agent])}: ${name}, ${times}`;
  }
  let label = `${name}, ${timesOf(block, t)}`;
  if (kind === "auto") label = t("{0} (auto-planned)", [label]);
  if (isDone(block)) label = t("{0}, done", [label]);
  return isMovable(block) ? t("{0}. Drag to move it.", [label]) : label;
}

/** A shorter block keeps its column for this long, since it is drawn higher than it lasts. */
const SHORTEST = 25;

/** Puts blocks that meet beside each other. */
export function sideBySide<Block extends { start: number; end: number }>(
  blocks: readonly Block[],
): (Block & { column: number; columns: number })[] {
  const placed: (Block & { column: number; columns: number })[] = [];
  /** Where each column of the present group ends. */
  let ends: number[] = [];
  let groupStart = 0;
  const closeGroup = () => {
    for (const block of placed.slice(groupStart)) block.columns = ends.length;
    groupStart = placed.length;
    ends = [];
  };
  for (const block of blocks.toSorted((one, other) => one.start - other.start || other.end - one.end)) {
    if (block.start >= Math.max(...ends)) closeGroup();
    const free = ends.findIndex((end) => end <= block.start);
    const column = free < 0 ? ends.length : free;
    ends[column] = Math.max(block.end, block.start + SHORTEST);
    placed.push({ ...block, column, columns: 0 });
  }
  closeGroup();
  return placed;
}

/** The day's tasks that have no time and stand in no suggested block. */
export function allDayTasks(day: string, tasks: readonly Task[], blocks: readonly WeekBlock[]): Task[] {
  const suggested = new Set(
    blocks.filter(({ kind }) => kind === "auto" || kind === "check").map(({ task }) => task?.id),
  );
  return tasks.filter(
    ({ id, plannedDate, plannedTime, status }) =>
      plannedDate === day && !plannedTime && status !== "canceled" && !suggested.has(id),
  );
}

export type Dues = {
  tasks: Task[];
  /** One of them is overdue. */
  late: boolean;
  /** The time of the only one, where it has one. */
  time: string | null;
};

export function duesOf(day: string, tasks: readonly Task[], now: string): Dues {
  const due = tasks.filter((task) => task.dueDate && dateOnly(task.dueDate) === day && isOpenTask(task));
  return {
    tasks: due,
    late: due.some(({ dueDate }) => isOverdue(dueDate!, now)),
    time: due.length === 1 ? timeOf(due[0]!.dueDate) : null,
  };
}
