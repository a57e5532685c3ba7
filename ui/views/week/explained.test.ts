import { expect, test } from "vitest";
import type { TimeBlock } from "../../../server/domain/planner.ts";
import { createTranslator } from "../../../server/domain/translate.ts";
import type { Area, Task } from "../../../server/domain/types.ts";
import type { WeekPlan } from "../../../server/domain/week.ts";
import { areaShares, insightsOf, planSummary, workDaysInWords } from "./explained.ts";

const t = createTranslator("en");
const now = "2026-03-04T09:41";

const block = (taskId: number, start: string, end: string, kind: TimeBlock["kind"] = "task") => {
  const day = start.slice(0, 10);
  return {
    taskId,
    key: `WRK-${taskId}`,
    areaId: taskId > 2 ? "home" : null,
    kind,
    start,
    end: `${day}T${end}`,
  };
};
const blocks = [
  block(1, "2026-03-04T10:00", "10:45", "check"),
  block(2, "2026-03-04T11:00", "13:00"),
  block(2, "2026-03-05T09:00", "10:30"),
  block(3, "2026-03-06T09:00", "10:00"),
] as TimeBlock[];

test("the planner says why it placed what, four things at most", () => {
  const tasks = [
    { id: 2, dueDate: "2026-03-03" },
    { id: 3, dueDate: "2026-03-04T09:00" },
  ] as Task[];
  expect(insightsOf(blocks, tasks, now, t).map(({ text }) => text)).toEqual([
    "WRK-1 finished, so 45 min to check it was added today at 10:00",
    "WRK-2 is overdue, planned today at 11:00",
    "WRK-3 is overdue, planned on Fri at 09:00",
    "Split WRK-2 into 2 blocks",
  ]);
  const checks = [1, 2, 3, 4, 5].map((id) => block(id, "2026-03-05T10:00", "10:45", "check")) as TimeBlock[];
  expect(insightsOf(checks, [], now, t)).toHaveLength(4);
});

test("tasks and blocks are counted each with its own plural", () => {
  const plan = (blocks: TimeBlock[], unplaced: { taskId: number }[] = []) =>
    ({ blocks, unplaced, at: "09:41" }) as WeekPlan;
  expect(planSummary(plan(blocks.slice(0, 1)), t)).toBe("Planned at 09:41 · 1 task in 1 block");
  expect(planSummary(plan(blocks.slice(1, 3)), t)).toBe("Planned at 09:41 · 1 task in 2 blocks");
  expect(planSummary(plan([]), t)).toBe("Planned at 09:41 · nothing to place this week");
  expect(planSummary(plan([], [{ taskId: 1 }]), t)).toBe("Planned at 09:41 · 0 tasks in 0 blocks");
});

test("each area has its share of the planned time, the greatest first", () => {
  const areas = [{ id: "home", name: "Home", color: "#123456" }] as Area[];
  const shares = areaShares(blocks, areas, t).map(({ name, color, minutes }) => [name, color, minutes]);
  expect(shares).toEqual([
    ["No area", "var(--mut2)", 255],
    ["Home", "#123456", 60],
  ]);
});

test.each([
  [[5, 4, 3, 2, 1], "Mon to Fri"],
  [[1, 2], "Mon, Tue"],
  [[1, 3, 5], "Mon, Wed, Fri"],
  [[], "on no days"],
])("work days %o read %s", (days, words) => {
  expect(workDaysInWords(days, t)).toBe(words);
});
