import { expect, test } from "vitest";
import { projectOf, taskOf } from "../../../server/domain/records.testing.ts";
import { projectSums, taskSpans } from "../../../server/domain/spans.ts";
import { createTranslator } from "../../../server/domain/translate.ts";
import type { Area, Task } from "../../../server/domain/types.ts";
import { type Folding, timelineRows } from "./rows.ts";

const from = "2026-03-02";
const areas = ["work", "home"].map((id) => ({ id, name: id, color: "#6A8DC3" }) as Area);
const projects = [
  projectOf("site", { areaId: "work" }),
  projectOf("old", { areaId: "work", startDate: "2026-03-09", targetDate: "2026-03-09" }),
  projectOf("stray", { areaId: "gone" }),
];
const planned = (id: number, plannedDate: string, task: Partial<Task> = {}) =>
  taskOf(id, { areaId: "work", plannedDate, ...task });

const tasks = [
  planned(1, "2026-03-05", { projectId: "site", sortOrder: 2 }),
  planned(2, "2026-03-06", { projectId: "site", sortOrder: 1 }),
  planned(3, "2026-03-05"),
  planned(4, "2026-03-03", { projectId: "gone" }),
  planned(5, "2026-03-03", { areaId: "gone" }),
];
const hidden = { s: -20, e: -10, done: 3, total: 3, started: true, dated: true };

function rowsOf(shown: Task[], folding: Folding = new Map()) {
  const spans = taskSpans(shown, [], [], from);
  const sums = projectSums(shown, [], spans, [["site", hidden]]);
  return timelineRows(
    { areas, projects, from, tasks: shown, sessions: [], spans, sums },
    folding,
    createTranslator("en"),
  );
}

test("areas hold their projects and then their other tasks, and the inbox holds what is left", () => {
  const { rows, height } = rowsOf(tasks);
  expect(rows.map(({ id }) => id).join(" ")).toBe("cap a-work p-site t2 t1 p-old t4 t3 a-home a- p-stray t5");
  expect(rows.at(-1)!.y + rows.at(-1)!.h).toBe(height);
  expect(rows.find(({ id }) => id === "p-site")).toMatchObject({
    done: 3,
    total: 5,
    started: true,
    span: { s: -20, e: 5 },
  });
  expect(rows.find(({ id }) => id === "p-old")).toMatchObject({
    total: 0,
    open: false,
    span: { s: 7, e: 8 },
  });
});

test("what the user folds away has no rows", () => {
  const ids = (...folding: [string, boolean][]) =>
    rowsOf(tasks, new Map(folding))
      .rows.map(({ id }) => id)
      .join(" ");
  expect(ids(["p-site", false], ["a-", false])).toBe("cap a-work p-site p-old t4 t3 a-home a-");
  expect(ids(["a-work", false], ["a-", true])).toBe("cap a-work a-home a- p-stray t5");
});
