import { expect, test } from "vitest";
import { freshStart } from "../fresh-start.testing.ts";
import { createArea } from "./areas.ts";

test("an area's id is made of its name", () => {
  freshStart();
  const made = ["Work", "Łąka", "!!!", "!!!"].map((name) => createArea({ name, color: "#6A8DC3" }));
  expect(made.map((area) => area.id)).toEqual(["work-2", "ka", "area", "area-2"]);
  expect(made.map((area) => area.sort)).toEqual([5, 6, 7, 8]);
});
