import { expect, test } from "vitest";
import type { Project, Task } from "../../domain/types.ts";
import { relatedGroup, todayGroups } from "./task-lists.ts";

const task = (title: string, fields: Partial<Task>) =>
  ({ title, status: "todo", priority: 0, ...fields }) as Task;
const titles = (tasks: Task[]) => tasks.map(({ title }) => title).join(", ");

test("today shows each task once: what is late, what is due, then what was planned", () => {
  const today = "2026-03-05";
  const groups = todayGroups(
    [
      task("late at nine", { dueDate: "2026-03-04T09:00", plannedDate: today }),
      task("late", { dueDate: "2026-03-04" }),
      task("done late", { dueDate: "2026-03-04", status: "done", completedAt: `${today}T08:00:00` }),
      task("done today", { dueDate: today, status: "done", completedAt: `${today}T08:00:00`, priority: 1 }),
      task("done before", { dueDate: today, status: "done", completedAt: "2026-03-04T08:00:00" }),
      task("canceled", { dueDate: today, status: "canceled" }),
      task("due at five", { dueDate: `${today}T17:00`, plannedDate: today }),
      task("due", { dueDate: today }),
      task("due soon", { dueDate: today, priority: 4 }),
      task("planned for later", { plannedDate: "2026-03-06" }),
      task("planned, due Friday", { plannedDate: today, dueDate: "2026-03-06" }),
      task("planned", { plannedDate: today }),
    ],
    today,
  );
  expect(groups.map(({ name, tasks }) => `${name}: ${titles(tasks)}`)).toEqual([
    "Overdue: late, late at nine",
    "Due today: due soon, due, due at five, done today",
    "Planned for today: planned, planned, due Friday",
  ]);
  expect(groups.map(({ add }) => add?.plannedDate)).toEqual([undefined, today, today]);
  expect(todayGroups([], today)).toEqual([]);
});

test("a project's related tasks lie in its area, outside projects", () => {
  const project = { id: "garden", areaId: "home" } as Project;
  const about = { relatedProjectId: "garden", projectId: null };
  const done = task("done", { ...about, status: "done", sortOrder: 1 });
  const group = relatedGroup(
    [
      done,
      task("second", { ...about, sortOrder: 3 }),
      task("first", { ...about, sortOrder: 2 }),
      task("moved in", { ...about, projectId: "shed" }),
      task("canceled", { ...about, status: "canceled" }),
      task("other", {}),
    ],
    project,
  );
  expect([titles(group.tasks), group.folded]).toEqual(["first, second, done", false]);
  expect(relatedGroup([done], project).folded).toBe(true);
});
