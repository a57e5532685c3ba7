/*
 * Checks the task counts of projects and the list of target dates built on them. Health is tried
 * on one project that runs from 1 to 31 March, with only today, the task counts or a single date
 * changed.
 */
import { expect, test } from "vitest";
import { projectStats, projectTargets } from "./project-targets.ts";
import { projectOf, taskOf } from "./records.testing.ts";
import type { Project, TaskStatus } from "./types.ts";

test("a project has started with its first task in progress, and canceled tasks don't count", () => {
  // Task 4 names a project that isn't in the list and is passed over.
  const tasks = [
    taskOf(1, { projectId: "a", status: "canceled" }),
    taskOf(2, { projectId: "b", status: "review" }),
    taskOf(3, { projectId: "b", status: "done" }),
    taskOf(4, { projectId: "gone" }),
  ];
  expect(projectStats([projectOf("a"), projectOf("b")], tasks)).toEqual({
    a: { done: 0, total: 0, started: false },
    b: { done: 1, total: 2, started: true },
  });
});

const site = (change: Partial<Project>) =>
  projectOf("site", { startDate: "2026-03-01", targetDate: "2026-03-31", ...change });

test("a project's health is how far its finished tasks lag behind its days", () => {
  // Makes one canceled task more than `total`, so the counts compared below would be off by one if
  // it were included.
  const tasks = (done: number, total: number) =>
    Array.from({ length: total + 1 }, (_, id) => {
      const status: TaskStatus = id === total ? "canceled" : id < done ? "done" : "todo";
      return taskOf(id, { projectId: "site", status });
    });
  // The project spans 30 days. On 16 March 15 have passed: 1 of 10 done lags by 0.5 - 0.1 = 0.4,
  // behind; 2 of 10 by exactly 0.3, still a risk; 5 of 10 by nothing. On 13 March 0.4 - 0.1 is 0.3
  // too, though subtracting those fractions in floating point gives slightly more. Null stands for
  // a project that isn't listed.
  const cases: [
    today: string,
    done: number,
    total: number,
    health: string | null,
    change?: Partial<Project>,
  ][] = [
    ["2026-03-16", 1, 10, "behind"],
    ["2026-03-16", 2, 10, "risk"],
    ["2026-03-13", 1, 10, "risk"],
    ["2026-03-16", 3, 10, "risk"],
    ["2026-03-16", 5, 10, "ok"],
    ["2026-03-31", 9, 10, "ok"],
    ["2026-04-01", 9, 10, "behind"],
    ["2026-04-01", 10, 10, null],
    ["2026-02-20", 0, 0, "ok"],
    ["2026-03-16", 0, 0, "behind"],
    ["2026-04-01", 0, 0, "behind"],
    ["2026-03-31", 0, 10, "ok", { startDate: null }],
    ["2026-03-31", 0, 10, null, { targetDate: null }],
  ];
  for (const [today, done, total, health, change = {}] of cases) {
    const [target] = projectTargets([site(change)], tasks(done, total), today);
    expect(target?.health ?? null, `${today}, ${done} of ${total}`).toBe(health);
    if (target) expect(target).toMatchObject({ done, total });
  }

  // "b" and "a" have the same target date and keep the order they were given in.
  const near = [site({ id: "b" }), site({ id: "a" }), site({ id: "c", targetDate: "2026-03-20" })];
  const listed = projectTargets(near, [], "2026-04-01").map(({ id, daysLeft }) => [id, daysLeft]);
  expect(listed).toEqual([
    ["c", -12],
    ["b", -1],
    ["a", -1],
  ]);
});
