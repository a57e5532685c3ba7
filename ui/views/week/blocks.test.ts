import { expect, test } from "vitest";
import type { SessionRun } from "../../../server/app/data/week.ts";
import { hhmm, minutesOf } from "../../../server/domain/dates.ts";
import type { TimeBlock } from "../../../server/domain/planner.ts";
import { createTranslator } from "../../../server/domain/translate.ts";
import type { EventOccurrence, Task } from "../../../server/domain/types.ts";
import { allDayTasks, blocksOf, duesOf, labelOf, sideBySide, type WeekContent } from "./blocks.ts";

const t = createTranslator("en");
const day = "2026-03-04";

const task = (id: number, given: Partial<Task> = {}) =>
  ({
    id,
    key: `WRK-${id}`,
    title: "Task",
    status: "todo",
    areaId: null,
    projectId: null,
    dueDate: null,
    plannedDate: null,
    plannedTime: null,
    estimateMin: 60,
    agent: null,
    ...given,
  }) as Task;

const block = (taskId: number, start: string, end: string, kind: TimeBlock["kind"] = "task") =>
  ({ taskId, key: `WRK-${taskId}`, title: "Task", areaId: null, kind, start, end }) as TimeBlock;

const content = (given: Partial<WeekContent>): WeekContent => ({
  events: [],
  planned: [],
  tasks: [],
  runs: [],
  places: { areas: [], projects: [] },
  now: `${day}T14:30`,
  ...given,
});

const drawn = (given: Partial<WeekContent>, on = day) =>
  blocksOf(on, content(given), t).map(
    ({ kind, key, title, start, end }) => `${kind} ${key ?? title} ${hhmm(start)}-${hhmm(end)}`,
  );

test.each([
  ["short blocks keep their column as long as they are high", "09:00-09:15 09:20-10:00", "0/2 1/2"],
  ["the longer of two that start together is left", "09:00-09:30 09:00-10:00", "0/2 1/2", "10:00 09:30"],
  ["a free column is used again", "09:00-12:00 09:00-10:00 10:00-11:00", "0/2 1/2 1/2"],
  ["who meets nobody has the whole width", "09:00-10:00 10:00-11:00 10:30-11:00", "0/1 0/2 1/2"],
])("%s", (_, given, columns, ends?: string) => {
  const blocks = given.split(" ").map((times) => {
    const [start, end] = times.split("-").map(minutesOf);
    return { start: start!, end: end! };
  });
  const placed = sideBySide(blocks);
  expect(placed.map((one) => `${one.column}/${one.columns}`).join(" ")).toBe(columns);
  if (ends) expect(placed.map(({ end }) => hhmm(end)).join(" ")).toBe(ends);
});

test("a task put somewhere by hand has left the planner's block", () => {
  const planned = [1, 2, 3, 4].map((id) => block(id, `${day}T09:00`, `${day}T10:00`));
  const tasks = [
    task(1, { plannedDate: day, plannedTime: "23:30" }),
    task(2, { plannedDate: "2026-03-05" }),
    task(3, { plannedDate: day }),
    task(4, { plannedDate: "2026-03-02" }),
    task(5, { plannedDate: day, plannedTime: "08:00", status: "canceled" }),
  ];
  expect(drawn({ planned, tasks })).toEqual([
    "auto WRK-3 09:00-10:00",
    "auto WRK-4 09:00-10:00",
    "pinned WRK-1 23:30-24:00",
  ]);
  expect(drawn({ planned: [block(1, `${day}T09:00`, `${day}T09:45`, "check")], tasks })).toContain(
    "check Check WRK-1 09:00-09:45",
  );
});

test("what runs over midnight stands on each day it touches, a live session until now", () => {
  const run = (id: string, start: string, end: string | null) =>
    ({ id, taskId: 1, key: id, title: "Task", agent: "claude", start, end }) as SessionRun;
  const runs = [
    run("night", "2026-03-03T22:00:00", "2026-03-05T01:30:00"),
    run("live", `${day}T14:00:00`, null),
  ];
  const events = [{ title: "Party", start: `${day}T20:00`, end: "2026-03-05T02:00" } as EventOccurrence];
  expect(drawn({ runs, events }, "2026-03-03")).toEqual(["session night 22:00-24:00"]);
  expect(drawn({ runs, events })).toEqual([
    "fixed Party 20:00-24:00",
    "session night 00:00-24:00",
    "session live 14:00-14:30",
  ]);
  expect(drawn({ runs, events }, "2026-03-05")).toEqual(["session night 00:00-01:30"]);
  const live = blocksOf(day, content({ runs }), t).find(({ running }) => running)!;
  expect(labelOf(live, t)).toBe("Claude Code: live Task, 14:00–now, running");
});

test("a day's task stands above the hours unless the planner's shown block holds it", () => {
  const tasks = [
    task(1, { plannedDate: day }),
    task(2, { plannedDate: day, status: "done" }),
    task(3, { plannedDate: day, plannedTime: "10:00" }),
  ];
  const planned = [block(1, `${day}T09:00`, `${day}T10:00`)];
  const above = (shown: TimeBlock[]) =>
    allDayTasks(day, tasks, blocksOf(day, content({ planned: shown, tasks }), t)).map(({ id }) => id);
  expect(above(planned)).toEqual([2]);
  expect(above([])).toEqual([1, 2]);
});

test("a day's deadlines are late once one is missed, and a single one shows its time", () => {
  const soon = task(1, { dueDate: `${day}T17:00` });
  const missed = task(2, { dueDate: `${day}T14:00` });
  const now = `${day}T14:30`;
  expect(duesOf(day, [soon, task(3, { dueDate: day, status: "done" })], now)).toEqual({
    tasks: [soon],
    late: false,
    time: "17:00",
  });
  expect(duesOf(day, [soon, missed], now)).toMatchObject({ late: true, time: null });
});
