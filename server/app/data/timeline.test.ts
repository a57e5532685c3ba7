import { expect, test } from "vitest";
import { taskOf } from "../../domain/records.testing.ts";
import { timelineTasks, zoomOf } from "./timeline.ts";

test.each([
  ["week", null, "week"],
  ["year", null, "month"],
  ["toString", "", "month"],
  ["day", "12.5", 12.5],
  [null, "12345", "month"],
  [null, "0", "month"],
])("zoom=%s and dw=%s give %s", (zoom, dayWidth, expected) => {
  expect(zoomOf(zoom, dayWidth)).toBe(expected);
});

test("long done tasks come as their project's sums and as the ends that others wait for", () => {
  const done = { status: "done", plannedDate: "2026-01-05", estimateMin: 60 } as const;
  const tasks = [
    taskOf(1, { ...done, projectId: "site" }),
    taskOf(2, { ...done, projectId: "site" }),
    taskOf(3, { projectId: "site", plannedDate: "2026-03-04" }),
  ];
  const edges = [{ id: 1, fromTaskId: 1, toTaskId: 3 }];
  const sent = timelineTasks(tasks, [], edges, "2026-03-02", "2026-03-04T10:00:00");
  expect(sent.tasks).toEqual([tasks[2]]);
  expect(sent.others).toEqual({
    sums: [["site", { s: -56, e: -55, done: 2, total: 2, started: true, dated: true }]],
    ends: { 1: -55 },
  });
});
