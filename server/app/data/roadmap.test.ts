import { expect, test } from "vitest";
import { projectOf, taskOf } from "../../domain/records.testing.ts";
import { roadmapItems, selectedProject } from "./roadmap.ts";

test("the roadmap opens with the project asked for, else the first that has work left", () => {
  const projects = ["empty", "done", "busy"].map((id) => projectOf(id));
  const tasks = [
    taskOf(1, { projectId: "busy" }),
    taskOf(2, { projectId: "done", status: "done" }),
    taskOf(3, { projectId: "done", status: "canceled" }),
  ];
  const selected = (asked: string | null, of = tasks) => selectedProject(projects, of, asked)?.id;
  expect([selected("done"), selected("gone"), selected(null), selected(null, [])]).toEqual([
    "done",
    "busy",
    "busy",
    "empty",
  ]);
  expect(selectedProject([], tasks, "done")).toBeNull();
});

test("a project's tasks come in their order, each with those that it waits for", () => {
  const own = (id: number, sortOrder: number, status?: "canceled") =>
    taskOf(id, { projectId: "own", sortOrder, ...(status && { status }) });
  const tasks = [own(1, 2), own(2, 1), own(3, 2), own(4, 3, "canceled"), taskOf(5, { sortOrder: 0 })];
  const edges = [4, 1, 5, 99].map((fromTaskId, id) => ({ id, fromTaskId, toTaskId: 3 }));
  const items = roadmapItems("own", tasks, edges, {}, new Map());
  expect(items.map(({ task, after }) => [task.id, ...after])).toEqual([
    [2],
    [1],
    [3, "WRK-5", "WRK-1", "WRK-4"],
  ]);
});
