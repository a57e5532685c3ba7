import { fmtDay } from "../../../server/domain/date-words.ts";
import { hhmm, minutesOf } from "../../../server/domain/dates.ts";
import { blockMinutes } from "../../../server/domain/planner.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Task } from "../../../server/domain/types.ts";
import type { TaskEdit } from "../task-edits.ts";

/* Where a task lands when it is dragged over the week, and what that changes. */

/** An hour of the day is this high. */
const HOUR = 44;

/** How far down its day a minute lies, in pixels. */
export const yOf = (minute: number) => Math.round((minute / 60) * HOUR);

export const minuteAt = (y: number) => (y / HOUR) * 60;

export const DAY_HEIGHT = yOf(24 * 60);

/** The names of the hours stand so wide beside the days. */
export const HOURS_WIDTH = 52;

/** What the pointer took hold of. */
export type Grip = {
  task: Task;
  /** Its body moves a task, its edges change when it starts or ends. */
  mode: "move" | "top" | "bottom";
  /** How many minutes the task takes while it is dragged. */
  length: number;
  /** The minutes from its start to the pointer. */
  grab: number;
  /** Where its block began, for what lies on the hours. */
  origin: { day: string; minute: number } | null;
};

/** The same hold on the task as it is by now. An edge belongs to the hours that the task has; without any it is gone. */
export function gripOn(task: Task, held: Grip): Grip {
  if (held.mode === "move") return { ...held, task };
  const { plannedDate: day, plannedTime } = task;
  if (!day || !plannedTime) return { ...held, task, origin: null };
  const minute = minutesOf(plannedTime);
  return { ...held, task, origin: { day, minute }, length: Math.min(MIDNIGHT - minute, blockMinutes(task)) };
}

export type Drop =
  { on: "grid"; day: string; start: number; length: number } | { on: "allday"; day: string } | { on: "list" };

const MIDNIGHT = 24 * 60;
const STEP = 15;

const snap = (minute: number) => Math.round(minute / STEP) * STEP;

/** Where nothing fits, the lower bound holds. */
const between = (low: number, value: number, high: number) => Math.max(low, Math.min(value, high));

/** Moves a task onto an hour, given where in the day the pointer is. */
export function dropOnDay({ length, grab }: Grip, day: string, pointer: number): Drop {
  return { on: "grid", day, start: between(0, snap(pointer - grab), MIDNIGHT - length), length };
}

/** Drags an edge of a block, on the day of the block wherever the pointer is. */
export function dropEdge({ mode, length, origin }: Grip, pointer: number): Drop {
  const { day, minute } = origin!;
  if (mode === "top") {
    const end = minute + length;
    const start = between(0, snap(pointer), end - STEP);
    return { on: "grid", day, start, length: end - start };
  }
  const end = between(minute + STEP, snap(pointer), MIDNIGHT);
  return { on: "grid", day, start: minute, length: end - minute };
}

/** What a drop changes of the task, and how the user is told. */
export function outcomeOf(
  { task: { key }, mode }: Grip,
  drop: Drop,
  t: Translator,
): { edit: TaskEdit; message: string } {
  if (drop.on === "list") {
    return {
      edit: { plannedDate: null, plannedTime: null },
      message: t("{0} isn't planned for a day now", [key]),
    };
  }
  const day = fmtDay(drop.day, t.language);
  if (drop.on === "allday") {
    return {
      edit: { plannedDate: drop.day, plannedTime: null },
      message: t("{0} is planned for {1}", [key, day]),
    };
  }
  const start = hhmm(drop.start);
  const end = hhmm(drop.start + drop.length);
  switch (mode) {
    case "bottom":
      return { edit: { estimateMin: drop.length }, message: t("{0} finishes at {1} now", [key, end]) };
    case "top":
      return {
        edit: { plannedTime: start, estimateMin: drop.length },
        message: t("{0} starts at {1} now", [key, start]),
      };
    case "move":
      return {
        edit: { plannedDate: drop.day, plannedTime: start },
        message: t("{0} is planned for {1} at {2}", [key, day, start]),
      };
  }
}
