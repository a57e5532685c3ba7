import { expect, test } from "vitest";
import type { Task } from "../../../server/domain/types.ts";
import { hasWords, tasksToPlace, wordsOf } from "./to-place.ts";

const task = (id: number, given: Partial<Task> = {}) =>
  ({ id, key: `WRK-${id}`, title: "Call the printer", status: "todo", plannedDate: null, ...given }) as Task;

test("tasks join the list when they lose their day, and leave it when they get one", () => {
  const tasks = [
    task(1),
    task(2, { plannedDate: "2026-03-04" }),
    task(3, { plannedDate: "2026-02-20" }),
    task(4, { status: "done" }),
    task(5),
    task(6),
  ];
  const shown = tasksToPlace([3, 2, 4, 1], tasks, ["2026-03-04"], new Set([6]));
  expect(shown.map(({ id }) => id)).toEqual([5, 3, 1]);
});

test("a filter's words may stand anywhere in key and title", () => {
  const matches = (typed: string) => hasWords(task(7), wordsOf(typed));
  expect([" PRINTER  wrk-7 ", "printer wrk-8", ""].map(matches)).toEqual([true, false, true]);
});
