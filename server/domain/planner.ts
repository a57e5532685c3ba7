import { isOpenTask } from "./counts.ts";
import { addDaysStr, dateOnly, dayDiff, hhmm, minutesOf, timeOf, toDateStr, workDayOf } from "./dates.ts";
import { tasksById, urgencyOf } from "./tasks.ts";
import type { EventOccurrence, Session, Settings, Task } from "./types.ts";

/** A suggested stretch of focus time: the review of a finished agent session, or the user's own work. */
export type TimeBlock = {
  taskId: number;
  key: string;
  title: string;
  areaId: string | null;
  kind: "check" | "task";
  start: string;
  end: string;
};

export type Unplaced = { taskId: number; key: string; title: string; minutes: number; reason: string };

export type Plan = {
  blocks: TimeBlock[];
  unplaced: Unplaced[];
  plannedMinutes: number;
  capacityMinutes: number;
};

export type PlanRequest = {
  tasks: readonly Task[];
  /** The activities of the planned days; others are ignored. */
  events: readonly EventOccurrence[];
  sessions: readonly Session[];
  settings: Settings;
  now: Date;
  /** How many days are planned, today first. */
  days: number;
};

const MARGIN = 10;
const GAP = 10;
const SHORTEST_SLOT = 30;
const SHORTEST_PIECE = 30;
const SHORTEST_TASK = 15;
const LONGEST_PIECE = 120;
const CHECK_MINUTES = 45;
const DAY_END = 24 * 60;

const TEN_YEARS = 3653;

/** How many days are planned so that the day `last` is; none up to a mistyped year 9999, which would take minutes. */
export function daysToReach(last: string, today: string): number {
  const days = dayDiff(today, last) + 1;
  return days > TEN_YEARS ? 0 : days;
}

type Interval = { from: number; to: number };
type Slot = Interval & { day: string };

/** The minutes that a task with a planned time of day occupies. */
export function blockMinutes(task: Pick<Task, "estimateMin">): number {
  return Math.max(SHORTEST_TASK, task.estimateMin || 0);
}

/** Fills the free work time from `now` on with suggested blocks: reviews first, then the most urgent tasks. */
export function planTimeBlocks(request: PlanRequest): Plan {
  // Most tasks are long closed.
  const openTasks = request.tasks.filter(isOpenTask);
  const slots = freeSlots({ ...request, tasks: openTasks });
  const capacityMinutes = minutesIn(slots);
  const today = toDateStr(request.now);
  const blocks: TimeBlock[] = [];
  const unplaced: Unplaced[] = [];
  /** The slots before this one are full. */
  let open = 0;
  /** By the least minutes that a piece may have: the day from which on no slot has room for them any more. */
  const fullFrom = new Map<number, string>();

  /**
   * Gives the minutes that found no room. A slot takes one piece of a task at most, so that a long task
   * spreads over the days and leaves room for others.
   */
  function place(task: Task, kind: TimeBlock["kind"], minutes: number, firstDay: string): number {
    const least = Math.min(minutes, SHORTEST_PIECE);
    const full = fullFrom.get(least);
    if (full !== undefined && firstDay >= full) return minutes;
    let left = minutes;
    while (open < slots.length && slots[open]!.to - slots[open]!.from < SHORTEST_TASK) open++;
    for (let next = open; next < slots.length && left > 0; next++) {
      const slot = slots[next]!;
      if (slot.day < firstDay) continue;
      const piece = Math.min(left, LONGEST_PIECE, slot.to - slot.from);
      if (piece < Math.min(left, SHORTEST_PIECE)) continue;
      blocks.push({
        taskId: task.id,
        key: task.key,
        title: task.title,
        areaId: task.areaId,
        kind,
        start: `${slot.day}T${hhmm(slot.from)}`,
        end: `${slot.day}T${hhmm(slot.from + piece)}`,
      });
      slot.from += piece + GAP;
      left -= piece;
    }
    if (left === minutes) fullFrom.set(least, firstDay);
    return left;
  }

  const finished = request.sessions.filter((session) => session.status === "finished");
  if (finished.length > 0) {
    const byId = tasksById(request.tasks);
    for (const session of finished) {
      const task = byId[session.taskId];
      if (task) place(task, "check", CHECK_MINUTES, today);
    }
  }

  for (const task of byUrgency(openTasks.filter(isCandidate), today)) {
    const minutes = place(task, "task", openMinutes(task), task.plannedDate ?? today);
    if (minutes > 0) {
      const reason = /* not translated */ "No free focus time left in this range";
      unplaced.push({ taskId: task.id, key: task.key, title: task.title, minutes, reason });
    }
  }

  blocks.sort((a, b) => (a.start < b.start ? -1 : 1));
  return { blocks, unplaced, plannedMinutes: totalMinutes(blocks), capacityMinutes };
}

/** The free work time from `now` on around the activities. */
export function freeMinutes(request: Omit<PlanRequest, "tasks" | "sessions">): number {
  return minutesIn(freeSlots({ ...request, tasks: [] }));
}

const minutesIn = (slots: readonly Slot[]) => slots.reduce((sum, { from, to }) => sum + to - from, 0);

export function totalMinutes(blocks: readonly TimeBlock[]): number {
  return blocks.reduce((sum, block) => sum + lengthOf(block), 0);
}

export function lengthOf({ start, end }: Pick<TimeBlock, "start" | "end">): number {
  return minuteOf(end) - minuteOf(start);
}

function minuteOf(dateTime: string): number {
  return minutesOf(timeOf(dateTime) ?? "00:00");
}

function freeSlots({ tasks, events, settings, now, days }: Omit<PlanRequest, "sessions">): Slot[] {
  const today = toDateStr(now);
  const taken = takenByDay(tasks, events);
  const work = { from: minutesOf(settings.workStart), to: minutesOf(settings.workEnd) };
  const lunch = { from: minutesOf(settings.lunchStart), to: minutesOf(settings.lunchEnd) };
  const past = { from: 0, to: Math.ceil((now.getHours() * 60 + now.getMinutes()) / 15) * 15 };

  const slots: Slot[] = [];
  const weekday = workDayOf(today) - 1;
  for (let i = 0; i < days; i++) {
    if (!settings.workDays.includes(((weekday + i) % 7) + 1)) continue;
    const day = addDaysStr(today, i);
    const blocked = [lunch, ...(taken.get(day) ?? [])];
    if (i === 0) blocked.push(past);
    for (const free of blocked.reduce(without, [work])) {
      if (free.to - free.from >= SHORTEST_SLOT) slots.push({ day, ...free });
    }
  }
  return slots;
}

function without(free: Interval[], { from, to }: Interval): Interval[] {
  // A break whose ends are the wrong way round, or one of no length, is none.
  if (from >= to) return free;
  const left: Interval[] = [];
  for (const interval of free) {
    if (to <= interval.from || from >= interval.to) {
      left.push(interval);
    } else {
      if (interval.from < from) left.push({ from: interval.from, to: from });
      if (to < interval.to) left.push({ from: to, to: interval.to });
    }
  }
  return left;
}

/** What activities and open tasks with a time of their own occupy, with a margin around each. */
function takenByDay(tasks: readonly Task[], events: readonly EventOccurrence[]): Map<string, Interval[]> {
  const taken = new Map<string, Interval[]>();
  const take = (day: string, from: number, to: number) => {
    const interval = { from: from - MARGIN, to: to + MARGIN };
    const ofDay = taken.get(day);
    if (ofDay) ofDay.push(interval);
    else taken.set(day, [interval]);
  };
  for (const { start, end } of events) {
    const day = dateOnly(start);
    take(day, minuteOf(start), dateOnly(end) > day ? DAY_END : minuteOf(end));
  }
  for (const task of tasks) {
    if (!isFixed(task)) continue;
    const from = minutesOf(task.plannedTime);
    take(task.plannedDate, from, from + blockMinutes(task));
  }
  return taken;
}

function isFixed(task: Task): task is Task & { plannedDate: string; plannedTime: string } {
  return task.plannedDate !== null && task.plannedTime !== null;
}

function isCandidate(task: Task): boolean {
  return (
    (task.status === "todo" || task.status === "progress") &&
    (task.agent === null || task.agent === "human") &&
    !isFixed(task) &&
    (task.dueDate !== null || task.plannedDate !== null || task.priority === 1 || task.priority === 2)
  );
}

function byUrgency(tasks: Task[], today: string): Task[] {
  const never = "9999-12-31";
  return tasks
    .map((task) => {
      const due = task.dueDate ? dateOnly(task.dueDate) : never;
      const fields = [
        due < today ? 0 : 1,
        due,
        task.plannedDate ?? never,
        urgencyOf(task),
        String(task.id).padStart(6, "0"),
      ];
      return { task, key: fields.join("|") };
    })
    .sort((a, b) => (a.key < b.key ? -1 : 1))
    .map(({ task }) => task);
}

/** What a task still needs: of a started one the share of its open subtasks, a quarter at least. */
function openMinutes(task: Task): number {
  const all = task.subtasks.length;
  const open = task.subtasks.filter((subtask) => !subtask.done).length;
  const minutes =
    task.status === "progress" && all > 0
      ? Math.max(task.estimateMin / 4, (task.estimateMin * open) / all)
      : task.estimateMin;
  return Math.max(SHORTEST_TASK, Math.round(minutes / 15) * 15);
}
