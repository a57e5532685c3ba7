import { expect, test } from "vitest";
import { pack, unpack } from "./packed.ts";

test("long lists of like records travel as tables and arrive as they were", () => {
  const labels: string[] = [];
  const tasks = Array.from({ length: 40 }, (_, id) => ({ id, status: "todo", labels, steps: [{ id }] }));
  const odd = tasks.map((task) => (task.id === 30 ? { ...task, extra: null } : task));
  const missing = tasks.map((task) => ({ ...task, note: task.id ? "yes" : undefined }));
  const long = tasks.map(({ id }) => ({ id, title: `${id}`.padEnd(2000), note: `${id}`.padStart(2000) }));
  const data = {
    groups: [{ id: "todo", tasks }],
    odd,
    missing,
    long,
    ids: tasks.map(({ id }) => id),
    ctx: { at: null },
  };
  const packed = pack(data);
  expect(unpack(packed)).toEqual(JSON.parse(JSON.stringify(data)));
  expect(Math.max(...packed.map((text) => text.length))).toBeLessThan(128 * 1024);
  expect(pack(tasks).join("").length).toBeLessThan(JSON.stringify(tasks).length / 3);
});
