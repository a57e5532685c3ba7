import { expect, test } from "vitest";
import { createTranslator } from "../../domain/translate.ts";
import type { Session, Task } from "../../domain/types.ts";
import type { WeekPlan } from "../../domain/week.ts";
import { dayOf } from "./planning-pages.ts";
import { sessionRuns, weekLinks, weekOf, weekSubtitle, weekTasks } from "./week.ts";

const today = "2025-01-08";
const days = weekOf(today);

const task = (id: number, given: Partial<Task> = {}) =>
  ({ id, status: "todo", priority: 0, sortOrder: id, plannedDate: null, dueDate: null, ...given }) as Task;

test("a week is named by its days and its number, and lies in the month of its Thursday", () => {
  const t = createTranslator("en");
  expect(weekSubtitle(days, t)).toBe("6 to 12 Jan · week 2");
  expect(weekLinks(days, true)).toEqual({ month: "/calendar", week: "/calendar/week" });
  const newYear = weekOf("2024-12-31");
  expect(weekSubtitle(newYear, t)).toBe("30 Dec to 5 Jan · week 1");
  expect(weekLinks(newYear, false)).toEqual({
    month: "/calendar?m=2025-01",
    week: "/calendar/week?w=2024-12-30",
  });
});

test("only a written day is one, and it rolls over its month's end", () => {
  const days = ["2025-02-28", "2025-02-30", "2025-2-3", ["2025-02-03"], undefined].map(dayOf);
  expect(days).toEqual(["2025-02-28", "2025-03-02", null, null, null]);
});

test("agents' sessions are runs on the days they touch; live ones have no end, failed ones none at all", () => {
  const session = (id: string, startedAt: string, given: Partial<Session> = {}) =>
    ({ id, taskId: 1, status: "done", startedAt, finishedAt: null, endedAt: null, ...given }) as Session;
  const runs = sessionRuns(
    [
      session("live", "2025-01-03T10:00:00", { status: "running" }),
      session("over Sunday night", "2025-01-05T23:00:00", { endedAt: "2025-01-06T01:00:00" }),
      session("without an end", "2025-01-07T10:00:00"),
      session("last week", "2025-01-05T23:00:00", { finishedAt: "2025-01-05T23:30:00" }),
      session("next week", "2025-01-13T00:00:00", { status: "running" }),
      session("failed", "2025-01-08T10:00:00", { status: "failed" }),
      session("of a deleted task", "2025-01-08T10:00:00", { taskId: 2 }),
    ],
    [task(1)],
    days,
  );
  expect(runs.map(({ id, end }) => [id, end])).toEqual([
    ["live", null],
    ["over Sunday night", "2025-01-06T01:00:00"],
    ["without an end", "2025-01-07T10:00:00"],
  ]);
});

test("the week gets its own tasks, then the first of those without a place", () => {
  const tasks = [
    task(1, { plannedDate: "2025-01-12" }),
    task(2, { dueDate: "2025-01-06T10:00", plannedDate: "2024-12-30" }),
    task(3, { plannedDate: "2025-01-07", status: "canceled" }),
    task(4, { plannedDate: "2025-01-20" }),
    task(5, { status: "backlog", priority: 1 }),
    task(6, { priority: 4 }),
    task(7, { priority: 1 }),
    task(8, { status: "done" }),
    task(9),
  ];
  const plan = { blocks: [{ taskId: 9 }], unplaced: [{ taskId: 6 }] } as WeekPlan;
  const found = weekTasks(tasks, plan, [], days, today);
  expect(found.tasks.map(({ id }) => id)).toEqual([1, 2, 6, 9, 7, 5]);
  expect(found.toPlace).toEqual({ ids: [7, 6, 2, 5], total: 4 });

  // The last one is due in the week and sent anyway.
  const many = Array.from({ length: 120 }, (_, id) => task(id, id === 119 ? { dueDate: days[2]! } : {}));
  const { toPlace } = weekTasks(many, null, [], days, today);
  expect([toPlace.ids.length, toPlace.ids.at(-1), toPlace.total]).toEqual([81, 119, 120]);
});
