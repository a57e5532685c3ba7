import { expect, test } from "vitest";
import type { Project, Task } from "../../server/domain/types.ts";
import {
  doneBy,
  finishChoices,
  finishOf,
  followItems,
  inArea,
  inProject,
  isLong,
  withItem,
  withLabel,
  withStart,
} from "./task-fields.ts";

const planned = (plannedTime: string | null, estimateMin: number) =>
  ({ plannedDate: "2026-03-05", plannedTime, estimateMin }) as Task;

test("a block of work ends by midnight", () => {
  const labels = (task: Task) => finishChoices(task).map(({ label }) => label);
  expect(finishOf(planned("23:00", 60))).toEqual({ time: "24:00", length: "1 h" });
  expect(finishOf(planned("23:30", 60))?.time).toBe("24:00");
  expect(finishOf(planned("09:00", 0))).toEqual({ time: "09:15", length: "15 min" });
  expect(finishOf(planned(null, 60))).toBe(null);
  expect(labels(planned("23:00", 60))).toEqual([
    "23:15  ·  15 min",
    "23:30  ·  30 min",
    "23:45  ·  45 min",
    "24:00  ·  1 h",
  ]);
  expect(labels(planned("09:00", 75)).slice(3, 6)).toEqual([
    "10:00  ·  1 h",
    "10:15  ·  1 h 15 min",
    "10:30  ·  1 h 30 min",
  ]);
});

test("a choice takes back what no longer goes with it", () => {
  const project = { id: "garden", areaId: "home", agent: "claude" } as Project;
  expect(inArea("work", project)).toEqual({ areaId: "work", projectId: null });
  expect(inArea("home", project)).toEqual({ areaId: "home" });
  expect(inProject(project)).toEqual({ projectId: "garden", areaId: "home" });
  expect(inProject(undefined)).toEqual({ projectId: null });
  expect(doneBy("human", { agent: "claude" } as Task, project)).toEqual({
    agent: "human",
    modelSettings: null,
  });
  expect(doneBy("claude", { agent: null } as Task, project)).toEqual({ agent: "claude" });
  expect(withStart("2026-03-05T14:30")).toEqual({ plannedDate: "2026-03-05", plannedTime: "14:30" });
  expect(withStart(null)).toEqual({ plannedDate: null, plannedTime: null });
});

test("lists change by what was typed", () => {
  expect(withLabel(["home"], " Urgent ")).toEqual(["home", "urgent"]);
  expect(withLabel(["urgent"], "URGENT")).toEqual(["urgent"]);
  expect(withItem(["a", "b", "c"], "b", " B ")).toEqual(["a", "B", "c"]);
  expect(withItem(["a", "b", "c"], "b", "  ")).toEqual(["a", "c"]);
  expect(withItem(["a", "c"], "b", "B")).toEqual(["a", "c", "B"]);
  expect(withItem(["a", "c"], "b", "")).toEqual(["a", "c"]);
});

test("an item keeps its name while others come and go, and while its own text changes", () => {
  const names = (items: string[]) => followItems(known, items).map(({ id }) => id);
  const known = followItems([], ["a", "b", "c"]);
  expect(known.map(({ id }) => id)).toEqual([1, 2, 3]);
  expect(names(["new", "a", "b", "c"])).toEqual([4, 1, 2, 3]);
  expect(names(["a", "changed", "c"])).toEqual([1, 2, 3]);
  expect(names(["c", "a"])).toEqual([3, 1]);
  expect(followItems(known, ["a", "b", "c"])).toBe(known);
});

test("a description is long from its 701st character or 15th line on", () => {
  expect([isLong("x".repeat(700)), isLong("x".repeat(701))]).toEqual([false, true]);
  expect([isLong("\n".repeat(13)), isLong("\n".repeat(14))]).toEqual([false, true]);
});
