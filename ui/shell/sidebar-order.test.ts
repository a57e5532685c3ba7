import { expect, test } from "vitest";
import type { Project } from "../../server/domain/types.ts";
import { dropProjects, reorderIds, type Selection, selectionAfter } from "./sidebar-order.ts";

test("moving rows keep their order beside the target", () => {
  const ids = ["a", "b", "c", "d"];
  expect(reorderIds(ids, ["d", "a"], { id: "c", after: false })).toEqual(["b", "d", "a", "c"]);
  expect(reorderIds(ids, ["a"], { id: "c", after: true })).toEqual(["b", "c", "a", "d"]);
  expect(reorderIds(ids, ["b"])).toEqual(["a", "c", "d", "b"]);
});

test("dropped projects land beside their target, else last in the area", () => {
  const projects = ["a 1", "b 2", "c 1", "d 3"].map((row) => {
    const [id, areaId] = row.split(" ");
    return { id, areaId } as Project;
  });
  const cases: [dragged: string[], area: string, target: string | null, order: string | null][] = [
    [["a"], "2", null, "bacd"],
    [["d"], "1", "a", "dabc"],
    [["d"], "1", "b", "abcd"],
    [["b"], "4", null, "acdb"],
    [["c"], "1", null, null],
    [["d"], "3", null, null],
    [["a"], "1", null, "bcad"],
  ];
  for (const [dragged, area, id, order] of cases) {
    const dropped = dropProjects(projects, dragged, area, id ? { id, after: false } : null);
    expect(dropped?.join("") ?? null, `${dragged} on ${area}`).toBe(order);
  }
});

test("Ctrl adds and removes, Shift takes the rows from the last click to this one", () => {
  const visible = ["a", "b", "c", "d"];
  let selection: Selection | null = null;
  const click = (id: string, range = false, current?: string) => {
    selection = selectionAfter(selection, { kind: "area", id }, range, visible, current);
    return selection?.ids ?? null;
  };
  expect(click("c", false, "a")).toEqual(["a", "c"]);
  expect(click("a", false, "a")).toEqual(["c"]);
  expect(click("d", true)).toEqual(["a", "b", "c", "d"]);
  expect(click("b", true)).toEqual(["a", "b"]);
  selection = { kind: "project", ids: ["p"], from: "p" };
  expect(click("b", true, "gone")).toEqual(["b"]);
  expect(click("b")).toBeNull();
});
