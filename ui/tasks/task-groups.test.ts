import { expect, test } from "vitest";
import type { Task } from "../../server/domain/types.ts";
import { DEFAULT_DISPLAY, displayOf, shownGroups, type TaskDisplay, type TaskGroup } from "./task-groups.ts";

const task = (title: string, fields: Partial<Task> = {}) =>
  ({ id: title.length, title, labels: [], dueDate: null, createdAt: "", ...fields }) as unknown as Task;

const shown = (groups: TaskGroup[], display: Partial<TaskDisplay>) =>
  shownGroups(groups, { ...DEFAULT_DISPLAY, ...display }).map(
    ({ name, tasks }) => `${name}: ${tasks.map(({ title }) => title).join(", ")}`,
  );

test("a stored display that isn't known reads as the default, part by part", () => {
  const cases: [stored: string | null, display: TaskDisplay][] = [
    ['{"group":"label","order":"due"}', { group: "label", order: "due" }],
    ['{"group":"label","order":"toString"}', { group: "label", order: "default" }],
    ['{"group":"status","order":"title"}', { group: "default", order: "title" }],
    ["null", DEFAULT_DISPLAY],
    ["{", DEFAULT_DISPLAY],
    [null, DEFAULT_DISPLAY],
  ];
  for (const [stored, display] of cases) expect(displayOf(stored), `${stored}`).toEqual(display);
});

test("by label, a task stands in the group of each of its labels, once", () => {
  const both = task("Both", { labels: ["Errand", "bills"] });
  const bare = task("Without");
  const groups = [
    { id: "due", name: "Due", tasks: [both, bare] },
    { id: "planned", name: "Planned", tasks: [both, task("Pay", { labels: ["bills"] })] },
  ];
  expect(shown(groups, { group: "label" })).toEqual([
    "bills: Both, Pay",
    "Errand: Both",
    "No label: Without",
  ]);
  expect(shown(groups, {})).toEqual(["Due: Both, Without", "Planned: Both, Pay"]);
});

test("each order sorts as people read, and leaves ties as they were", () => {
  const cases: [order: TaskDisplay["order"], tasks: Task[], sorted: string][] = [
    [
      "title",
      [task("Step 10"), task("step 2"), task("Step 2"), task("Éclair")],
      "Éclair, step 2, Step 2, Step 10",
    ],
    [
      "due",
      [
        task("none"),
        task("timed", { dueDate: "2025-03-14T09:00" }),
        task("day", { dueDate: "2025-03-14" }),
        task("before", { dueDate: "2025-03-13T23:00" }),
      ],
      "before, day, timed, none",
    ],
    [
      "label",
      [
        task("none"),
        task("w2", { labels: ["w2"] }),
        task("w10", { labels: ["w10"] }),
        task("a", { labels: ["x", "A"] }),
      ],
      "a, w2, w10, none",
    ],
    [
      "created",
      [task("old", { createdAt: "2025-01-01T08:00:00" }), task("new", { createdAt: "2025-01-02T08:00:00" })],
      "new, old",
    ],
  ];
  for (const [order, tasks, sorted] of cases) {
    expect(shown([{ id: "todo", name: "Todo", tasks }], { order })).toEqual([`Todo: ${sorted}`]);
  }
});
