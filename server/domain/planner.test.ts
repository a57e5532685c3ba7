import { expect, test } from "vitest";
import { blockMinutes, type PlanRequest, planTimeBlocks } from "./planner.ts";
import { SETTINGS, sessionOf, subtasksOf, taskOf } from "./records.testing.ts";

const MONDAY = "2026-03-02";
const TUESDAY = "2026-03-03";
const at = (time: string, day = MONDAY) => new Date(`${day}T${time}`);

const eventAt = (start: string, end: string) => ({
  eventId: 1,
  title: "Meeting",
  areaId: null,
  start,
  end,
  weekly: false,
  done: false,
});

function planOf(request: Partial<PlanRequest>) {
  const empty = { tasks: [], events: [], sessions: [], settings: SETTINGS, now: at("08:00"), days: 1 };
  const plan = planTimeBlocks({ ...empty, ...request });
  return {
    ...plan,
    blocks: plan.blocks.map(
      ({ start, end, kind, taskId }) => `${start.slice(8)} to ${end.slice(11)} ${kind} ${taskId}`,
    ),
    unplaced: plan.unplaced.map(({ taskId, minutes }) => [taskId, minutes]),
  };
}

test("reviews come first, then the most urgent work, around everything that has its time", () => {
  const plan = planOf({
    now: at("10:07"),
    days: 2,
    events: [eventAt(`${MONDAY}T14:00`, `${MONDAY}T15:00`)],
    sessions: [sessionOf(7), sessionOf(3, { status: "running" }), sessionOf(99)],
    tasks: [
      taskOf(3, { dueDate: MONDAY, estimateMin: 120 }),
      taskOf(5, {
        status: "progress",
        plannedDate: TUESDAY,
        estimateMin: 240,
        subtasks: subtasksOf(5, 2, 4),
        priority: 2,
      }),
      taskOf(7, { status: "review" }),
      taskOf(9, { priority: 1 }),
      taskOf(11, { priority: 3 }),
      taskOf(12, { agent: "claude", dueDate: MONDAY }),
      taskOf(14, { plannedDate: MONDAY, plannedTime: "16:00", estimateMin: 30 }),
    ],
  });
  expect(plan).toEqual({
    blocks: [
      "02T10:15 to 11:00 check 7",
      "02T11:10 to 12:30 task 3",
      "02T15:10 to 15:50 task 3",
      "03T09:00 to 11:00 task 5",
      "03T11:10 to 12:10 task 9",
    ],
    unplaced: [],
    plannedMinutes: 345,
    capacityMinutes: 595,
  });
});

test("a long task takes one piece of each free stretch and leaves the rest to others", () => {
  const tasks = [taskOf(1, { priority: 1, estimateMin: 300 }), taskOf(2, { priority: 2, estimateMin: 45 })];
  const monday = ["02T09:00 to 11:00 task 1", "02T11:10 to 11:55 task 2", "02T13:30 to 15:30 task 1"];
  expect(planOf({ tasks, days: 2 })).toEqual({
    blocks: [...monday, "03T09:00 to 10:00 task 1"],
    unplaced: [],
    plannedMinutes: 345,
    capacityMinutes: 840,
  });
  expect(planOf({ tasks })).toMatchObject({ blocks: monday, unplaced: [[1, 60]] });
  expect(planOf({ tasks, days: 0 })).toEqual({
    blocks: [],
    unplaced: [
      [1, 300],
      [2, 45],
    ],
    plannedMinutes: 0,
    capacityMinutes: 0,
  });
});

test("what is overdue comes first, then the due day, the planned day, the priority and the older task", () => {
  const tasks = [
    taskOf(1, { priority: 1 }),
    taskOf(2, { dueDate: TUESDAY }),
    taskOf(3, { plannedDate: MONDAY }),
    taskOf(4, { dueDate: `${TUESDAY}T09:00`, plannedDate: MONDAY }),
    taskOf(5, { dueDate: "2026-03-01", priority: 4 }),
    taskOf(6, { dueDate: TUESDAY, priority: 4 }),
    taskOf(10, { dueDate: TUESDAY }),
  ].reverse();
  const settings = { ...SETTINGS, workEnd: "24:00", lunchStart: "09:00", lunchEnd: "09:00" };
  const order = tasks.map((task) => ({ ...task, estimateMin: 15 }));
  expect(planOf({ tasks: order, settings }).blocks.map((block) => Number(block.split(" ").at(-1)))).toEqual([
    5, 4, 6, 2, 10, 3, 1,
  ]);
});

test("a started task needs the share of its open subtasks, a quarter at least, in quarters of an hour", () => {
  const cases: [estimate: number, done: number, all: number, minutes: number][] = [
    [60, 3, 4, 15],
    [60, 1, 4, 45],
    [60, 0, 0, 60],
    [60, 4, 4, 15],
    [90, 1, 4, 75],
    [0, 0, 0, 15],
  ];
  for (const [estimateMin, done, all, minutes] of cases) {
    const task = taskOf(1, {
      status: "progress",
      priority: 1,
      estimateMin,
      subtasks: subtasksOf(1, done, all),
    });
    expect(planOf({ tasks: [task] }).plannedMinutes, `${estimateMin}, ${done} of ${all}`).toBe(minutes);
  }
  expect([10, 90].map((estimateMin) => blockMinutes({ estimateMin }))).toEqual([15, 90]);
});

test("only open tasks with a time and activities take time, one that ends on a later day until midnight", () => {
  const fixed = { plannedDate: MONDAY, plannedTime: "14:00" };
  const free = (request: Partial<PlanRequest>) => planOf(request).capacityMinutes;
  expect(free({ tasks: [taskOf(1, { ...fixed, agent: "codex" })] })).toBe(420 - 80 - 20);
  expect(free({ tasks: [taskOf(1, { ...fixed, status: "done" })] })).toBe(420);
  expect(free({ events: [eventAt(`${MONDAY}T13:40`, `${TUESDAY}T01:00`)] })).toBe(210);
  expect(free({ now: at("10:00") })).toBe(360);
  expect(free({ settings: { ...SETTINGS, lunchStart: "14:00" } })).toBe(480);
  expect(free({ now: at("10:00", "2026-03-07"), days: 2 })).toBe(0);
});
