import { expect, test } from "vitest";
import { attachChoices } from "./attaching.ts";

test("a session is offered the task of a typed key first, then those of its project, and while it goes on none with another", () => {
  const tasks = [
    { id: 1, key: "WRK-1", title: "Roof", projectId: null, busy: false },
    { id: 2, key: "WRK-2", title: "Rooms", projectId: "house", busy: true },
    { id: 3, key: "DEV-3", title: "Paint", projectId: "house", busy: false },
    { id: 4, key: "WRK-12", title: "Tiles", projectId: "house", busy: false },
  ];
  const ids = (...given: [string, boolean, string | null]) =>
    attachChoices(tasks, ...given).map(({ id }) => id);
  expect(ids("", false, null)).toEqual([1, 2, 3, 4]);
  expect(ids("", false, "house")).toEqual([2, 3, 4, 1]);
  expect(ids("", true, "house")).toEqual([3, 4, 1]);
  expect(ids("roo", false, null)).toEqual([1, 2]);
  expect(ids("dev-3", true, null)).toEqual([3]);
  expect(ids("wrk-1", false, "house")).toEqual([1, 4]);
});
