import { expect, test } from "vitest";
import type { ProjectTarget } from "../../../server/domain/project-targets.ts";
import { createTranslator } from "../../../server/domain/translate.ts";
import type { EventOccurrence, Task } from "../../../server/domain/types.ts";
import { dayGroups, type Filter, monthMarks, placeOnTrack, relativeDay } from "./days.ts";

const today = "2026-12-23";
const task = (title: string, fields: Partial<Task>) =>
  ({ title, priority: 0, dueDate: null, ...fields }) as Task;

test("each day has its deadlines by time, then what is planned, then activities", () => {
  const tasks = [
    task("by the evening", { dueDate: "2026-12-24" }),
    task("urgent by the evening", { dueDate: "2026-12-24", priority: 1 }),
    task("at nine", { dueDate: "2026-12-24T09:00", plannedDate: "2026-12-24" }),
    task("planned", { plannedDate: "2026-12-24" }),
    task("both", { plannedDate: "2026-12-24", dueDate: "2027-01-06", priority: 4 }),
    task("too late", { dueDate: "2027-01-07" }),
  ];
  const events = [{ title: "Gym", start: "2026-12-25T07:00" }] as EventOccurrence[];
  const targets = [{ name: "Move", targetDate: "2026-12-26" }] as ProjectTarget[];
  const shown = (filter: Filter) =>
    dayGroups({ today, tasks, events, targets }, filter).map(({ day, ...group }) => {
      const titles = [
        ...group.targets.map(({ name }) => name),
        ...[...group.tasks, ...group.events].map((one) => one.title),
      ];
      return `${day.slice(5)}: ${titles.join(", ")}`;
    });
  expect(shown("all")).toEqual([
    "12-24: at nine, urgent by the evening, by the evening, both, planned",
    "12-25: Gym",
    "12-26: Move",
    "01-06: both",
  ]);
  expect(shown("due")).toEqual([
    "12-24: at nine, urgent by the evening, by the evening",
    "12-26: Move",
    "01-06: both",
  ]);
});

test("project targets stand along the next ninety days", () => {
  expect([-1, 45, 100].map(placeOnTrack)).toEqual([0, 50, 100]);
  expect(monthMarks(today)).toEqual([
    { day: "2027-01-01", left: 10 },
    { day: "2027-02-01", left: (40 / 90) * 100 },
    { day: "2027-03-01", left: (68 / 90) * 100 },
  ]);
  const t = createTranslator("en");
  expect([-3, -1, 0, 1, 13, 14, 100].map((days) => relativeDay(days, t)).join(" · ")).toBe(
    "3 days ago · yesterday · today · tomorrow · in 13 days · in 2 weeks · in 14 weeks",
  );
});
