import { beforeEach, expect, test } from "vitest";
import { freshStart } from "../fresh-start.testing.ts";
import {
  createEvent,
  deleteEvent,
  getEvent,
  listEvents,
  occurrences,
  setEventDone,
  updateEvent,
} from "./events.ts";

beforeEach(() => {
  freshStart();
});

const monday = { title: " Standup ", start: "2026-03-09T09:00", end: "2026-03-09T09:15" };

test("activities are listed by their start, and weekly ones fall on each of their days", () => {
  const weekly = createEvent({ ...monday, areaId: "work", recurrence: "weekly" });
  const once = createEvent({ title: "Dentist", start: "2026-03-16T09:00", end: "2026-03-16T10:00" });
  const later = createEvent({ ...monday, title: "Other" });
  expect(listEvents().map((event) => event.id)).toEqual([weekly, later, once]);
  expect(getEvent(weekly)).toEqual({
    ...monday,
    id: weekly,
    title: "Standup",
    areaId: "work",
    recurrence: "weekly",
    doneOn: [],
  });
  expect(occurrences("2026-03-16", "2026-03-22").map((event) => [event.title, event.start])).toEqual([
    ["Standup", "2026-03-16T09:00"],
    ["Dentist", "2026-03-16T09:00"],
  ]);
  expect(() => createEvent({ ...monday, areaId: "nowhere" })).toThrow("FOREIGN KEY");
  deleteEvent(weekly);
  expect(getEvent(weekly)).toBeNull();
  expect(occurrences("2026-03-16", "2026-03-22").map((event) => event.title)).toEqual(["Dentist"]);
});

test("the activities of many years don't stay in memory", () => {
  createEvent({ ...monday, recurrence: "weekly" });
  const first = (lastDay: string) => occurrences("2026-03-09", lastDay)[0];
  expect(first("2026-03-15")).toBe(first("2026-03-15"));
  expect(first("2099-03-15")).not.toBe(first("2099-03-15"));
});

test("a change leaves the done days and all fields that it doesn't name", () => {
  const id = createEvent({ ...monday, areaId: "work", recurrence: "weekly" });
  setEventDone(id, "2026-03-16", true);
  setEventDone(id, "2026-03-09", true);
  setEventDone(id, "2026-03-16", true);
  updateEvent(id, { title: " Daily ", areaId: null });
  const changed = { title: "Daily", areaId: null, recurrence: "weekly", start: monday.start };
  expect(getEvent(id)).toMatchObject({ ...changed, doneOn: ["2026-03-09", "2026-03-16"] });
  setEventDone(id, "2026-03-09", false);
  expect(getEvent(id)?.doneOn).toEqual(["2026-03-16"]);
});
