import { expect, test } from "vitest";
import { hhmm, minutesOf } from "../../../server/domain/dates.ts";
import { createTranslator } from "../../../server/domain/translate.ts";
import type { Task } from "../../../server/domain/types.ts";
import { type Drop, dropEdge, dropOnDay, type Grip, outcomeOf } from "./placing.ts";

const day = "2026-03-04";
const t = createTranslator("en");

const grip = (mode: Grip["mode"], length: number, grab = 0): Grip => ({
  task: { key: "WRK-1" } as Task,
  mode,
  length,
  grab,
  origin: { day, minute: minutesOf("10:00") },
});

const spanOf = (drop: Drop) => drop.on === "grid" && `${hhmm(drop.start)} ${drop.length}`;

test.each([
  ["onto the nearest quarter", 60, 0, "14:08", "14:15 60"],
  ["held by its middle", 60, 30, "14:00", "13:30 60"],
  ["not past midnight", 90, 0, "23:50", "22:30 90"],
  ["a day that is too short for it from its start on", 1500, 0, "08:00", "00:00 1500"],
])("a task is moved %s", (_, length, grab, pointer, landed) => {
  expect(spanOf(dropOnDay(grip("move", length, grab), day, minutesOf(pointer)))).toBe(landed);
});

test.each([
  ["top", "09:10", "09:15 105"],
  ["top", "12:00", "10:45 15"],
  ["bottom", "12:05", "10:00 120"],
  ["bottom", "08:00", "10:00 15"],
  ["bottom", "25:00", "10:00 840"],
] as const)("the %s edge of 10:00 to 11:00 pulled to %s", (mode, pointer, landed) => {
  expect(spanOf(dropEdge(grip(mode, 60), minutesOf(pointer)))).toBe(landed);
});

test.each([
  [
    "move",
    { on: "grid", day, start: 840, length: 300 },
    { plannedDate: day, plannedTime: "14:00" },
    "WRK-1 is planned for Wed, 4 Mar at 14:00",
  ],
  [
    "top",
    { on: "grid", day, start: 540, length: 120 },
    { plannedTime: "09:00", estimateMin: 120 },
    "WRK-1 starts at 09:00 now",
  ],
  [
    "bottom",
    { on: "grid", day, start: 540, length: 120 },
    { estimateMin: 120 },
    "WRK-1 finishes at 11:00 now",
  ],
  ["move", { on: "allday", day }, { plannedDate: day, plannedTime: null }, "WRK-1 is planned for Wed, 4 Mar"],
  ["move", { on: "list" }, { plannedDate: null, plannedTime: null }, "WRK-1 isn't planned for a day now"],
] as const)("%s saves only what it changed: %o", (mode, drop, edit, message) => {
  expect(outcomeOf(grip(mode, 300), drop, t)).toEqual({ edit, message });
});
