import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Task } from "../domain/types.ts";
import type { TaskInput } from "../store/contract.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { repeatTask } from "./repeats.ts";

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
  expect(await finished({ repeat: "day" })).toMatchObject({ plannedDate: "2026-03-06", dueDate: null });
  expect(await finished({ status: "canceled" })).toBeNull();
  expect(await store.listTasks()).toHaveLength(7);
});

test("a task that can't come back yet keeps its rule", async () => {
  const { id } = await store.createTask({ title: "Water the plants", repeat: "week", status: "done" });
  vi.spyOn(store, "createTask").mockRejectedValueOnce(new Error("The disk is full."));
  await expect(repeatTask(id)).rejects.toThrow("The disk is full.");
  expect(await repeatTask(id)).toMatchObject({ repeat: "week", plannedDate: "2026-03-12" });
});
