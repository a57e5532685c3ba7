import { expect, test } from "vitest";
import type { ProjectTarget } from "./project-targets.ts";
import type { EventOccurrence, Task } from "./types.ts";
import { dayGroups, type Filter } from "./upcoming.ts";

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
