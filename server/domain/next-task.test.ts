/*
 * Checks firstReadyTask on small hand-made task lists: which open task of a project comes first,
 * and which states of a preceding task hold its follower back. The tasks come from taskOf, and the
 * held outcomes are passed in as a plain map.
 */
import { expect, test } from "vitest";
import { firstReadyTask } from "./next-task.ts";
import { taskOf } from "./records.testing.ts";
import type { Outcome, Task, TaskStatus } from "./types.ts";

const site = (id: number, change: Partial<Task> = {}) => taskOf(id, { projectId: "site", ...change });

test("the first open task in the project's order is next", () => {
  const tasks = [
    site(1, { status: "progress", sortOrder: 0 }),
    site(2, { sortOrder: 5 }),
    site(3, { status: "backlog", sortOrder: 4 }),
    site(4, { sortOrder: 4 }),
    taskOf(5, { sortOrder: 1 }),
  ];
  // Tasks 3 and 4 share sort order 4, so the stable sort keeps their input order. Task 5 has a
  // lower number but belongs to another project.
  expect(firstReadyTask("site", tasks, [], new Map())?.id).toBe(3);
  expect(firstReadyTask("site", tasks.slice(0, 1), [], new Map())).toBeNull();
});

test("a task waits until the one before it is done or handed back whole", () => {
  const cases: [status: TaskStatus | null, outcome: Outcome | null, ready: boolean][] = [
    ["done", null, true],
    ["review", null, true],
    ["review", "partial", false],
    ["review", "blocked", false],
    ["progress", null, false],
    ["canceled", null, false],
    [null, null, true],
  ];
  for (const [status, outcome, ready] of cases) {
    // A null status leaves task 1 out of the list, so the edge starts at an unknown task and holds
    // nothing up. None of the statuses used is open, so a result can only be task 2.
    const tasks = [site(2), ...(status ? [taskOf(1, { status })] : [])];
    const held = new Map(outcome ? [[1, outcome]] : []);
    const next = firstReadyTask("site", tasks, [{ id: 1, fromTaskId: 1, toTaskId: 2 }], held);
    expect(next !== null, `${status} ${outcome}`).toBe(ready);
  }
});
