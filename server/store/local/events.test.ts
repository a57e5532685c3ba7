import { expect, test } from "vitest";
import { freshStart } from "../fresh-start.testing.ts";
import { createEvent, occurrences } from "./events.ts";

test("the activities of many years don't stay in memory", () => {
  freshStart();
  const monday = { title: "Standup", start: "2026-03-09T09:00", end: "2026-03-09T09:15" };
  createEvent({ ...monday, recurrence: "weekly" });
  const first = (lastDay: string) => occurrences("2026-03-09", lastDay)[0];
  expect(first("2026-03-15")).toBe(first("2026-03-15"));
  expect(first("2099-03-15")).not.toBe(first("2099-03-15"));
});
