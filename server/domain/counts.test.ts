/*
 * Checks the totals for areas and projects from one mixed list of tasks, including one whose area
 * differs from its project's.
 */
import { expect, test } from "vitest";
import { taskCounts } from "./counts.ts";
import { projectOf, taskOf } from "./records.testing.ts";
import type { Area, TaskStatus } from "./types.ts";

test("tasks count for their project and its area, canceled ones never as work left or done", () => {
  const area = (id: string) => ({ id }) as Area;
  const statuses: TaskStatus[] = ["done", "done", "canceled", "todo"];
  const tasks = [
    ...statuses.map((status, id) => taskOf(id, { projectId: "site", status })),
    taskOf(5, { status: "review" }),
    taskOf(7, { areaId: null }),
    taskOf(8, { areaId: "home", projectId: "site", status: "canceled" }),
  ];
  // The canceled task names "home", but its project lies in "work", so it raises the total of
  // both.
  const { areas, projects } = taskCounts([area("work"), area("home")], [projectOf("site")], tasks);
  expect(Object.fromEntries(areas)).toEqual({
    work: { projects: 1, tasks: 6, open: 2, done: 2, loose: 1 },
    home: { projects: 0, tasks: 1, open: 0, done: 0, loose: 0 },
  });
  // Two done out of three not canceled is 66.7 percent, rounded to 67.
  expect(projects.get("site")).toEqual({ tasks: 5, open: 1, done: 2, pct: 67 });
  // Without tasks the share is 0, not a division by zero.
  expect(taskCounts([], [projectOf("new")], []).projects.get("new")?.pct).toBe(0);
});
