import { expect, test } from "vitest";
import { toDateTimeStr } from "../domain/dates.ts";
import { subtasksOf, taskOf } from "../domain/records.testing.ts";
import {
  cleanLabels,
  eventEnd,
  findSubtasks,
  readDate,
  resolveColour,
  resolveIcon,
  shiftDate,
} from "./readers.ts";

/** A Thursday. */
const NOW = new Date("2026-03-05T14:00:00");

const told = (read: () => unknown) => {
  try {
    return read();
  } catch (refusal) {
    return `✗ ${(refusal as Error).message}`;
  }
};

test("dates are read as figures and as words", () => {
  const cases: [string, string][] = [
    ["2024-02-29", "2024-02-29"],
    [" 2026-05-04 9:05 ", "2026-05-04T09:05"],
    ["2026-05-04T09:05:30", "2026-05-04T09:05"],
    ["today", "2026-03-05"],
    ["friday 14:00", "2026-03-06T14:00"],
    ["friday 3:30", "2026-03-06T03:30"],
    ["friday 3:30 pm", "2026-03-06T15:30"],
    ["friday at midnight", "2026-03-07T00:00"],
    ["in 2 weeks", "2026-03-19"],
    ["by last monday", "2026-03-02"],
    ["friday 14:00 EST", toDateTimeStr(new Date("2026-03-06T14:00-05:00"))],
    // As our own answers write it.
    ["2026-05-04 09:05 (Mon)", "2026-05-04T09:05"],
    ["2026-02-29", "✗ 2026-02-29 is not a real date."],
    ["2026-05-04T24:00", "✗ 24:00 is not a real time."],
    ...["soon", "this week", "Freitag 10:00", "first monday of may"].map((text): [string, string] => [
      text,
      `✗ Couldn't read the date "${text}". Use YYYY-MM-DD, YYYY-MM-DDTHH:mm or words like "tomorrow 9:00".`,
    ]),
  ];
  for (const [text, date] of cases) expect([text, told(() => readDate(text, NOW))]).toEqual([text, date]);
  expect(readDate("friday 14:00", NOW, "drop")).toBe("2026-03-06");
  const onSunday = ["9:00", "at 5pm", "noon", "tonight at 7", "this evening at 7", "friday 14:00", "06.03"];
  expect(onSunday.map((text) => told(() => readDate(text, NOW, "optional", "2026-03-08T10:00")))).toEqual([
    "2026-03-08T09:00",
    "2026-03-08T17:00",
    "2026-03-08T12:00",
    "2026-03-05T19:00",
    "2026-03-05T19:00",
    "2026-03-06T14:00",
    expect.stringContaining("✗ Couldn't read"),
  ]);
  expect(told(() => readDate("2026-05-04", NOW, "required"))).toBe(
    '✗ "2026-05-04" needs a time, such as "2026-09-26T14:00" or "friday 14:00".',
  );
  expect(shiftDate("2026-02-27T09:00", 2)).toBe("2026-03-01T09:00");
  expect(told(() => shiftDate("9999-12-31", 1))).toBe("✗ 10000-01-01 is not a real date.");
});

test("an event ends on its day", () => {
  const end = (text?: string, minutes?: number) =>
    told(() => eventEnd("2026-03-06T23:00", text, minutes, NOW));
  expect(end()).toBe("2026-03-06T23:59");
  expect(end(undefined, 61)).toBe("✗ The event would run past midnight. Events stay within one day.");
  expect([end("23:30"), end("11.30 pm")]).toEqual(["2026-03-06T23:30", "2026-03-06T23:30"]);
  expect(end("25:00")).toBe("✗ 25:00 is not a real time.");
  expect(end("9:00")).toBe("✗ The end has to be after the start.");
  expect(end("saturday 9:00")).toBe("✗ An event starts and ends on the same day.");
});

test("colours, icons and labels are taken as people write them", () => {
  expect([" teal ", "#6ab", "68aab9"].map(resolveColour)).toEqual(["#68AAB9", "#66AABB", "#68AAB9"]);
  expect(told(() => resolveColour("#12345"))).toBe(
    '✗ Unknown color "#12345". Use one of Blue, Teal, Green, Olive, Sand, Clay, Rose, Violet, Mauve, Gray, or a hex color like #68AAB9.',
  );
  expect(resolveIcon(" Plane ")).toBe("plane");
  expect(told(() => resolveIcon("air-plane"))).toMatch(
    /^✗ Unknown icon "air-plane"\. Matching icons: .*plane/,
  );
  expect(told(() => resolveIcon("xyz"))).toBe(
    '✗ Unknown icon "xyz". Use a Lucide icon name from the area menu, such as briefcase, house, graduation-cap, code, heart-pulse, plane, wallet or music.',
  );
  expect(String(told(() => resolveIcon("many words ".repeat(100_000)))).length).toBeLessThan(300);
  expect(cleanLabels(["#Home", " home ", "", "#"])).toEqual(["home"]);
});

test("a sub-task is found by its number, its title or a part of it", () => {
  const titles = ["Buy 2 tickets", "Pack", "Pack the car"];
  const subtasks = subtasksOf(1, 0, 3).map((subtask, index) => ({ ...subtask, title: titles[index]! }));
  const task = taskOf(1, { subtasks });
  expect(findSubtasks(task, ["2", "pack", "CAR", "tickets"]).map(({ title }) => title)).toEqual([
    "Pack",
    "Pack",
    "Pack the car",
    "Buy 2 tickets",
  ]);
  for (const missing of [" ", "7", "car keys"]) {
    expect(told(() => findSubtasks(task, [missing]))).toBe(
      `✗ WRK-1 has no sub-task "${missing}". Its sub-tasks: 1. Buy 2 tickets; 2. Pack; 3. Pack the car.`,
    );
  }
});
