import { expect, test } from "vitest";
import { addDaysStr } from "./dates.ts";
import { taskOf } from "./records.testing.ts";
import { isShown, type Run, taskSpans } from "./spans.ts";
import type { Task } from "./types.ts";

const from = "2026-03-02";
const day = (position: number) => addDaysStr(from, position);
const created = { createdAt: `${day(2)}T09:00:00`, estimateMin: 60 };

const spanOf = (task: Partial<Task>) => taskSpans([taskOf(1, { ...created, ...task })], [], [], from)[1];

test.each<[string, Partial<Task>, [number, number, number | null]]>([
  ["from the day it was made on, without dates", {}, [2, 3, null]],
  ["a day for each eight hours", { plannedDate: day(4), estimateMin: 600 }, [4, 6, null]],
  ["at least one day", { plannedDate: day(4), estimateMin: 0 }, [4, 5, null]],
  ["to the end of the day it is due on", { dueDate: day(5) }, [2, 6, 6]],
  ["to the minute it is due at", { dueDate: `${day(5)}T15:00` }, [2, 5.625, 5.625]],
  ["past a due date before its start", { plannedDate: day(9), dueDate: day(5) }, [9, 10, 6]],
  ["past midnight of its first day", { plannedDate: day(5), dueDate: `${day(5)}T00:00` }, [5, 6, 5]],
])("a task lasts %s", (_, task, [s, e, due]) => {
  expect(spanOf(task)).toEqual({ s, e, due });
});

test("what has no day of its own follows what it waits for, and a circle ends", () => {
  const tasks = [
    taskOf(1, { ...created, plannedDate: day(18), dueDate: `${day(19)}T12:00` }),
    taskOf(2, created),
    taskOf(3, { ...created, plannedDate: day(4) }),
    taskOf(4, created),
    taskOf(5, created),
  ];
  const waits = [
    [2, 1],
    [3, 1],
    [4, 5],
    [5, 4],
    [5, 99],
  ] as const;
  const edges = waits.map(([toTaskId, fromTaskId], id) => ({ id, fromTaskId, toTaskId }));
  const spans = taskSpans(tasks, [], edges, from, { 99: 6.5 });
  expect([2, 3, 4, 5].map((id) => spans[id]!.s)).toEqual([20, 4, 8, 7]);
});

test("closed tasks have a row while something of them lies on the axis", () => {
  const past = { ...created, plannedDate: day(-9) };
  const run = { status: "done", startedAt: `${day(1)}T09:00:00` } as Run;
  const isDrawn = (task: Partial<Task>, runs: Run[] = []) => {
    const own = taskOf(1, { ...past, ...task });
    return isShown(own, taskSpans([own], [], [], from)[1]!, runs, from, `${day(9)}T09:00:00`);
  };
  expect([
    isDrawn({}),
    isDrawn({ status: "done" }),
    isDrawn({ status: "done" }, [run]),
    isDrawn({ status: "done", plannedDate: day(1) }),
    isDrawn({ status: "canceled", plannedDate: day(1) }),
  ]).toEqual([true, false, true, true, false]);
});
