import { expect, test } from "vitest";
import { cleanDoneWhen, taskHref } from "./tasks.ts";

test("a task opens in its project, else in its area, else in the inbox", () => {
  const task = { key: "HOM-1", areaId: "home", projectId: "flat" };
  expect(taskHref(task)).toBe("/project/flat?task=HOM-1");
  expect(taskHref({ ...task, projectId: null })).toBe("/area/home?task=HOM-1");
  expect(taskHref({ ...task, projectId: null, areaId: null })).toBe("/inbox?task=HOM-1");
});

test("what makes a task done is folded, cut and listed once", () => {
  expect(cleanDoneWhen(["Tests pass", "  Tests \t pass ", ""])).toEqual(["Tests pass"]);
  expect(cleanDoneWhen(Array.from({ length: 60 }, (_, i) => `item ${i}`))).toHaveLength(50);
  expect(cleanDoneWhen([`${"a".repeat(400)}b`, `${"a".repeat(400)}c`])).toEqual(["a".repeat(400)]);
});
