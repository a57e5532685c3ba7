import { expect, test } from "vitest";
import { taskOf } from "../../server/domain/records.testing.ts";
import { type Kept, withKept } from "./kept-rows.ts";

type Ids = Record<string, number[]>;

const groups = (ids: Ids) =>
  Object.entries(ids).map(([id, tasks]) => {
    const rows = tasks.map((id) => taskOf(id));
    return { group: { id, tasks: rows }, rows };
  });

const done: Kept = { id: 2, changes: { status: "done" } };

test.each<[what: string, before: Ids, now: Ids, shown: Ids]>([
  [
    "finished",
    { todo: [1, 2, 3], done: [9] },
    { todo: [1, 3], done: [2, 9] },
    { todo: [1, 2, 3], done: [2, 9] },
  ],
  ["taken up again", { todo: [1], done: [2, 9] }, { todo: [1, 2], done: [9] }, { todo: [1], done: [2, 9] }],
  ["sorted to the end", { due: [1, 2, 3] }, { due: [1, 3, 2] }, { due: [1, 2, 3] }],
  ["the last of its group", { a: [1], b: [2], c: [3] }, { a: [1], c: [3] }, { a: [1], b: [2], c: [3] }],
  [
    "off the page, with the one before it",
    { todo: [4, 1, 2, 3] },
    { todo: [5, 4, 3] },
    { todo: [5, 4, 2, 3] },
  ],
  ["in two groups", { home: [1, 2], shop: [2, 3] }, { home: [1], shop: [3] }, { home: [1, 2], shop: [2, 3] }],
  ["still in its place", { todo: [1, 2, 3] }, { todo: [1, 2, 3] }, { todo: [1, 2, 3] }],
])("a task that is %s keeps its place", (_, before, now, shown) => {
  const rows = withKept(groups(now), groups(before), done);
  expect(Object.fromEntries(rows.map(({ group, rows }) => [group.id, rows.map(({ id }) => id)]))).toEqual(
    shown,
  );
  // Counts tell how it is.
  expect(rows.flatMap(({ group }) => group.tasks)).toHaveLength(Object.values(now).flat().length);
});

test("a task that its page no longer lists shows what the user made of it", () => {
  const [todo] = withKept(groups({ todo: [1] }), groups({ todo: [1, 2] }), done);
  expect(todo!.rows[1]).toMatchObject({ id: 2, status: "done" });
});
