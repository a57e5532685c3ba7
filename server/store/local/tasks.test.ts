import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import type { TaskInput } from "../contract.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { db, tx } from "./db.ts";
import { Connection } from "./sqlite.ts";
import { createTask, deleteTask, getTask, listTasks, updateTask } from "./tasks.ts";

let folder: string;
beforeEach(() => {
  folder = freshStart();
});

const created = (input: Partial<TaskInput> = {}) => createTask({ title: "Task", ...input });

test("the plan kept in memory follows every change", () => {
  const task = created();
  const titles = () => listTasks().map((each) => each.title);
  expect(titles()).toEqual(["Task"]);

  updateTask(task.id, { folder });
  expect(listTasks()[0]!.folder).toBe(folder);

  expect(() =>
    tx(() => {
      updateTask(task.id, { title: "Undone" });
      expect(titles()).toEqual(["Undone"]);
      throw new Error("no");
    }),
  ).toThrow("no");
  expect(titles()).toEqual(["Task"]);

  const otherProcess = new Connection(join(folder, "ombrisk.db"));
  otherProcess.run("UPDATE tasks SET title = 'From outside'");
  otherProcess.close();
  expect(titles()).toEqual(["From outside"]);

  listTasks().pop();
  expect(() => listTasks()[0]!.subtasks.pop()).toThrow(TypeError);
  expect(titles()).toEqual(["From outside"]);
});

test("a damaged row is shown with what can be read", () => {
  const { id } = created({ labels: ["a"], needs: ["github"] });
  db().run(
    `UPDATE tasks SET labels = '["a', done_when = '{"a": 1}', needs = '["ok", 5]', model_settings = 'x', repeat = 'never',
      run_in = 'moon', planned_time = '09:00'`,
  );
  expect(getTask(id)).toMatchObject({
    labels: [],
    doneWhen: [],
    needs: ["ok"],
    modelSettings: null,
    repeat: null,
    runIn: null,
    plannedTime: null,
  });
});

test("a new task gets the number after the largest that is there", () => {
  const add = () => created({ areaId: "work" }).key;
  expect([add(), add(), add()]).toEqual(["WRK-1", "WRK-2", "WRK-3"]);
  deleteTask(getTask("WRK-1")!.id);
  expect(add()).toBe("WRK-4");
  deleteTask(getTask("WRK-4")!.id);
  expect(add()).toBe("WRK-4");
});
