import { expect, test } from "vitest";
import { projectOf, taskOf } from "../../../server/domain/records.testing.ts";
import type { EventOccurrence } from "../../../server/domain/types.ts";
import { chipsByDay, fittingChips, shownChips } from "./chips.ts";
import { movedTo, withoutDate } from "./moves.ts";

test("each day has its deadlines, targets, plans, activities and what is done, in this order", () => {
  const now = "2026-03-10T12:00";
  const activity = { title: "Standup", start: "2026-03-10T11:30", end: now } as EventOccurrence;
  const chips = chipsByDay(
    [
      taskOf(1, { dueDate: "2026-03-10", priority: 0 }),
      taskOf(2, { dueDate: "2026-03-10", priority: 4 }),
      taskOf(3, { dueDate: "2026-03-10T11:59", plannedDate: "2026-03-10" }),
      taskOf(4, { dueDate: "2026-03-10T12:30", plannedDate: "2026-03-09" }),
      taskOf(5, { dueDate: "2026-03-10", plannedDate: "2026-03-09", status: "done" }),
      taskOf(6, { plannedDate: "2026-03-10" }),
      taskOf(7, { dueDate: "2026-03-10", status: "canceled" }),
      taskOf(8, { dueDate: "2026-03-09" }),
    ],
    [activity],
    [projectOf("launch", { targetDate: "2026-03-10" })],
    now,
  );
  const shown = (day: string) =>
    chips.get(day)!.map((chip) => {
      const subject = "task" in chip ? chip.task.id : "";
      const late = (chip.kind === "due" && chip.overdue) || (chip.kind === "event" && chip.past);
      return `${chip.kind}${subject}${late ? " late" : ""}`;
    });
  expect(shown("2026-03-10")).toEqual([
    "due3 late",
    "due4",
    "due2",
    "due1",
    "target",
    "plan6",
    "event late",
    "done5",
  ]);
  expect(shown("2026-03-09")).toEqual(["due8 late", "plan4"]);
  expect(chips.get("2026-03-10")!.at(-1)!.filter).toBe("due");
});

test("a day shows at most three chips, and fewer where the others' button needs the line", () => {
  expect([fittingChips(600, 5), fittingChips(100, 6)]).toEqual([3, 1]);
  const cases = [
    [3, 3],
    [5, 5],
    [4, 4],
    [4, 3],
    [2, 1],
    [1, 1],
  ] as const;
  expect(cases.map(([count, fitting]) => shownChips(count, fitting))).toEqual([3, 3, 3, 2, 0, 1]);
});

test("a moved date takes along what belongs to it", () => {
  const day = "2026-03-12";
  const together = taskOf(1, { dueDate: "2026-03-10T14:30", plannedDate: "2026-03-10" });
  const apart = taskOf(2, { dueDate: "2026-03-10T14:30", plannedDate: "2026-03-09" });
  const undated = taskOf(3);
  const due = `${day}T14:30`;
  expect(movedTo(together, "due", day)).toEqual({ dueDate: due, plannedDate: day });
  expect(movedTo(apart, "due", day)).toEqual({ dueDate: due });
  expect(movedTo(apart, "due", day, { time: "" })).toEqual({ dueDate: day });
  expect(movedTo(apart, "due", day, { time: "09:00" })).toEqual({ dueDate: `${day}T09:00` });
  expect(movedTo(apart, "plan", day)).toEqual({ plannedDate: day });
  expect(movedTo(apart, "plan", day, { toDue: true })).toEqual({ dueDate: due, plannedDate: day });
  expect(movedTo(undated, "none", day, { toDue: true })).toEqual({ dueDate: day });

  expect(withoutDate(together, "due")).toEqual({ dueDate: null, plannedDate: null });
  expect(withoutDate(apart, "due")).toEqual({ dueDate: null });
  expect(withoutDate(together, "plan")).toEqual({ plannedDate: null });
});
