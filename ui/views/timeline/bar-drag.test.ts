import { expect, test } from "vitest";
import { addDaysStr } from "../../../server/domain/dates.ts";
import { taskOf } from "../../../server/domain/records.testing.ts";
import { taskSpans } from "../../../server/domain/spans.ts";
import { createTranslator } from "../../../server/domain/translate.ts";
import type { Task } from "../../../server/domain/types.ts";
import type { TaskEdit } from "../task-edits.ts";
import { type BarPart, limitShift, outcomeOf, shiftedSpan, shiftText } from "./bar-drag.ts";
import { linkProblem } from "./links.ts";

const from = "2026-03-02";
const day = (position: number) => addDaysStr(from, position);
const t = createTranslator("en");

const free = { plannedDate: day(4), estimateMin: 900 };
const due = { plannedDate: day(4), dueDate: `${day(6)}T15:00` };

test.each<[BarPart, number, Partial<Task>, string, TaskEdit, string]>([
  ["move", 3, free, "9 Mar to 10 Mar", { plannedDate: day(7) }, "Moved WRK-1 to Mon, 9 Mar"],
  [
    "move",
    -1,
    due,
    "5 Mar to 7 Mar",
    { plannedDate: day(3), dueDate: `${day(5)}T15:00` },
    "Moved WRK-1 to Thu, 5 Mar",
  ],
  ["start", 9, due, "Starts Sun, 8 Mar", { plannedDate: day(6) }, "WRK-1 now starts Sun, 8 Mar"],
  [
    "start",
    -1,
    free,
    "Starts Thu, 5 Mar",
    { plannedDate: day(3), dueDate: day(5) },
    "WRK-1 now starts Thu, 5 Mar and is due Sat, 7 Mar",
  ],
  ["end", -9, due, "Due Fri, 6 Mar", { dueDate: `${day(4)}T15:00` }, "WRK-1 is now due Fri, 6 Mar"],
  ["end", 2, free, "Due Mon, 9 Mar", { dueDate: day(7) }, "WRK-1 is now due Mon, 9 Mar"],
])("the %s dragged by %i days", (part, pulled, dates, text, edit, message) => {
  const task = taskOf(1, dates);
  const span = taskSpans([task], [], [], from)[1]!;
  const days = limitShift(part, span, pulled);
  expect(shiftText(shiftedSpan(span, part, days), part, from, t)).toBe(text);
  expect(outcomeOf(task, span, part, days, from, t)).toEqual({ edit, message });
});

test("a task can't wait twice, for another project's, in a circle, or when it is over", () => {
  const tasks = [
    taskOf(1),
    taskOf(2),
    taskOf(3),
    taskOf(4, { status: "done" }),
    taskOf(5, { projectId: "site" }),
  ];
  const edges = [
    { id: 1, fromTaskId: 1, toTaskId: 2 },
    { id: 2, fromTaskId: 2, toTaskId: 3 },
  ];
  const problem = (first: number, waiting: number) =>
    linkProblem(tasks[first - 1]!, tasks[waiting - 1]!, edges, t);
  expect(problem(1, 2)).toBe("WRK-2 already waits for WRK-1");
  expect(problem(3, 1)).toBe("WRK-3 already waits for WRK-1, so this would make a loop");
  expect(problem(1, 4)).toBe("WRK-4 is done already");
  expect(problem(1, 5)).toContain("different projects");
  expect([problem(4, 1), problem(1, 3)]).toEqual([null, null]);
});
