import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Task } from "../domain/types.ts";
import type { TaskInput, TaskPatch } from "../store/contract.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { db } from "../store/local/db.ts";
import { repeatTask, saveTasks } from "./repeats.ts";

beforeEach(() => {
  // A Thursday.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-03-05T10:00:00") });
  freshStart();
});
afterEach(() => {
  vi.useRealTimers();
});

test("a repeating task comes back once, with its details and its dates moved alike", async () => {
  const finished = async (input: Partial<TaskInput>): Promise<Task | null> => {
    const task = await store.createTask({
      title: "Water the plants",
      repeat: "week",
      status: "done",
      ...input,
    });
    await store.addSubtask(task.id, "Kitchen");
    await store.setSubtaskDone((await store.getTask(task.id))!.subtasks[0]!.id, true);
    // Two windows may mark it as done at the same moment.
    const [next, another] = await Promise.all([repeatTask(task.id), repeatTask(task.id)]);
    expect(another).toBeNull();
    return next;
  };
  const dates = { plannedDate: "2026-03-03", plannedTime: "09:00", dueDate: "2026-03-04T17:00" };
  expect(await finished({ ...dates, labels: ["home"], agent: "human", needs: ["Gmail"] })).toMatchObject({
    title: "Water the plants",
    status: "todo",
    repeat: "week",
    plannedDate: "2026-03-10",
    plannedTime: "09:00",
    dueDate: "2026-03-11T17:00",
    labels: ["home"],
    agent: "human",
    needs: ["Gmail"],
    subtasks: [{ title: "Kitchen", done: false }],
  });
  expect(await finished({ dueDate: "2026-03-04" })).toMatchObject({
    plannedDate: null,
    dueDate: "2026-03-11",
  });
  expect(
    await finished({ repeat: "month", plannedDate: "2026-02-28", dueDate: "2026-03-03T12:00" }),
  ).toMatchObject({ plannedDate: "2026-03-28", dueDate: "2026-04-03T12:00" });
  expect(await finished({ repeat: "day" })).toMatchObject({ plannedDate: "2026-03-06", dueDate: null });
  expect(await finished({ status: "canceled" })).toBeNull();
  expect(await store.listTasks()).toHaveLength(9);
});

test("a task is done together with its next occurrence, or not at all", async () => {
  const { id } = await store.createTask({ title: "Water the plants", repeat: "week", subtasks: ["Kitchen"] });
  const [kitchen] = (await store.getTask(id))!.subtasks;
  const finish = () =>
    saveTasks(new Map([[id, { status: "done", title: "Water them", plannedDate: "2026-03-05" }]]), [
      ["deleteSubtask", kitchen!.id],
      ["addSubtask", id, "Garden"],
    ]);
  db().exec("CREATE TRIGGER f BEFORE INSERT ON tasks BEGIN SELECT RAISE(ABORT, 'The disk is full.'); END");
  await expect(finish()).rejects.toThrow("The disk is full.");
  expect(await store.getTask(id)).toMatchObject({ status: "todo", repeat: "week", subtasks: [kitchen] });
  db().exec("DROP TRIGGER f");
  expect(await finish()).toMatchObject({
    done: [id],
    next: [
      { title: "Water them", repeat: "week", plannedDate: "2026-03-12", subtasks: [{ title: "Garden" }] },
    ],
  });
  expect(await store.getTask(id)).toMatchObject({ status: "done", repeat: null });
});

test("a task that is done comes back once it is set to repeat", async () => {
  const { id } = await store.createTask({ title: "Water the plants", status: "done" });
  const change = (patch: TaskPatch) => saveTasks(new Map([[id, patch]]));
  expect(await change({ repeat: "day" })).toMatchObject({
    done: [],
    next: [{ status: "todo", repeat: "day", plannedDate: "2026-03-06" }],
  });
  expect(await change({ title: "Water them" })).toMatchObject({ next: [] });
  expect(await change({ status: "todo", repeat: "day" })).toMatchObject({ next: [] });
});

test("a task was done on the day when it was first set to done, or made so", async () => {
  const { id, completedAt } = await store.createTask({ title: "Call", status: "done" });
  expect(completedAt).toBe("2026-03-05T10:00:00");
  vi.setSystemTime(new Date("2026-03-09T12:00:00"));
  expect(await saveTasks(new Map([[id, { status: "done", title: "Call Ann" }]]))).toMatchObject({ done: [] });
  expect(await store.getTask(id)).toMatchObject({ title: "Call Ann", status: "done", completedAt });
});
