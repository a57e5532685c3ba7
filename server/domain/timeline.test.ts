import { expect, test } from "vitest";
import { planTimeBlocks } from "./planner.ts";
import { SETTINGS, taskOf } from "./records.testing.ts";
import { daysToPlan, loadsByDay, workdayMinutes } from "./timeline.ts";
import type { Task } from "./types.ts";

const NOW = new Date("2026-03-05T15:00");

test("a day's load is what is planned from today on and what the user finished before", () => {
  const done = (id: number, completedAt: string, change: Partial<Task> = {}) =>
    taskOf(id, { status: "done", completedAt, estimateMin: 90, ...change });
  const tasks = [
    done(1, "2026-03-04T23:59:00"),
    done(2, "2026-03-04T08:00:00", { agent: "human", estimateMin: 30 }),
    done(3, "2026-03-04T08:00:00", { agent: "claude" }),
    done(4, "2026-03-05T08:00:00"),
    done(5, "2026-02-28T08:00:00"),
    taskOf(6, { priority: 1, estimateMin: 150 }),
  ];
  const { blocks } = planTimeBlocks({
    tasks,
    events: [],
    sessions: [],
    settings: SETTINGS,
    now: NOW,
    days: 2,
  });
  expect(loadsByDay(blocks, tasks, "2026-03-01", NOW)).toEqual({
    "2026-03-04": { planned: 0, done: 120 },
    "2026-03-05": { planned: 120, done: 0 },
    "2026-03-06": { planned: 30, done: 0 },
  });
  expect(["2026-02-26", "2026-03-04", "2028-03-01"].map((from) => daysToPlan(from, 7, NOW))).toEqual([
    0, 6, 400,
  ]);
  expect(workdayMinutes(SETTINGS)).toBe(420);
  expect(workdayMinutes({ ...SETTINGS, workEnd: "10:00" })).toBe(60);
});
