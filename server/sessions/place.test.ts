import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { addDaysStr, todayStr } from "../domain/dates.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { resolveFolder } from "./place.ts";

test("a task whose key was used before begins in an empty workspace, and the old files stay", () => {
  const data = freshStart();
  const day = (offset: number) => `${addDaysStr(todayStr(), offset)}T00:00:00`;
  const task = { key: "INB-1", folder: null, projectId: null, areaId: null };
  const workspace = join(data, "workspaces/inb-1");
  const begin = (createdAt: string, isFirst = true) => {
    expect(resolveFolder({ ...task, createdAt }, isFirst)).toEqual({ folder: workspace });
    expect(existsSync(workspace)).toBe(true);
  };
  for (const text of ["first", "second"]) {
    begin(day(-1));
    writeFileSync(join(workspace, "notes"), text);
    begin(day(-1));
    // Its stamp may be ahead of its own files: somebody flew west since.
    begin(day(1), false);
    expect(existsSync(join(workspace, "notes"))).toBe(true);
    begin(day(1));
    expect(existsSync(join(workspace, "notes"))).toBe(false);
  }
  const left = [1, 2].map((number) => readFileSync(join(`${workspace}-old-${number}`, "notes"), "utf8"));
  expect(left).toEqual(["first", "second"]);
});
