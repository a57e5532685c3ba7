import { expect, test } from "vitest";
import { SETTINGS, sessionOf, taskOf } from "./records.testing.ts";
import { type WeekRequest, weekPlan } from "./week.ts";

const planOf = (request: Partial<WeekRequest>) =>
  weekPlan({
    start: "2026-03-09",
    end: "2026-03-15",
    now: new Date("2026-03-06T16:00"),
    tasks: [],
    events: [],
    sessions: [],
    settings: SETTINGS,
    ...request,
  });

test("a later week holds what the days before it have no room for", () => {
  const tasks = [
    taskOf(21, { dueDate: "2026-03-06", estimateMin: 120 }),
    taskOf(22, { plannedDate: "2026-03-10" }),
    taskOf(23, { plannedDate: "2026-03-17" }),
    taskOf(24, { dueDate: "2026-03-20" }),
  ];
  const plan = planOf({ tasks });
  expect(plan).toMatchObject({ unplaced: [], plannedMinutes: 180, capacityMinutes: 5 * 420, at: "16:00" });
  expect(plan?.blocks.map(({ taskId, start, end }) => [taskId, start, end])).toEqual([
    [21, "2026-03-09T09:00", "2026-03-09T10:00"],
    [24, "2026-03-09T10:10", "2026-03-09T11:10"],
    [22, "2026-03-10T09:00", "2026-03-10T10:00"],
  ]);
});

test("the running week counts from now, and names what concerns it and found no room", () => {
  const sunday = new Date("2026-03-15T18:00");
  const tasks = [
    taskOf(1, { priority: 1 }),
    taskOf(2, { plannedDate: "2026-03-17", dueDate: "2026-03-14" }),
    taskOf(3, { dueDate: "2026-03-15T20:00" }),
    taskOf(4, { dueDate: "2026-03-16" }),
  ];
  const plan = planOf({ now: sunday, tasks, sessions: [sessionOf(1)] });
  expect(plan).toMatchObject({ blocks: [], capacityMinutes: 0 });
  expect(plan?.unplaced.map((entry) => entry.taskId)).toEqual([3, 1]);
  expect(planOf({ now: new Date("2026-03-16T00:00") })).toBeNull();
});

test("a week in a mistyped year holds what is planned for it, without a plan up to it", () => {
  const tasks = [taskOf(1, { priority: 1 }), taskOf(2, { plannedDate: "9999-01-05", estimateMin: 6000 })];
  const plan = planOf({ start: "9999-01-04", end: "9999-01-10", tasks });
  expect(plan).toMatchObject({ plannedMinutes: 8 * 120, capacityMinutes: 5 * 420 });
  expect(plan?.unplaced).toMatchObject([{ taskId: 2, minutes: 6000 - 8 * 120 }]);
});
