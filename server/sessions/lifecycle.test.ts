import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { issueSessionToken, principalFor } from "../device/tokens.ts";
import type { Task } from "../domain/types.ts";
import type { SessionInput, TaskInput } from "../store/contract.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.ts";
import { afterTaskDone, edgeWouldLoop, repeatTask, startsAfterWouldLoop } from "./lifecycle.ts";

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
    const next = await repeatTask(task.id);
    await afterTaskDone(task.id);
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

test("the sessions of a task end with it, those still at work on this computer go on", async () => {
  const { id: taskId } = await store.createTask({ title: "Task", status: "done" });
  const sessions: Omit<SessionInput, "taskId">[] = [
    { agent: "claude", status: "finished" },
    { agent: "codex", status: "running", surface: "cloud" },
    { agent: "claude", status: "running" },
  ];
  const ids: string[] = [];
  for (const session of sessions) ids.push((await store.createSession({ ...session, taskId })).id);
  const tokens = ids.map((id) => issueSessionToken(id, taskId));
  await afterTaskDone(taskId);
  const ended = await Promise.all(ids.map((id) => store.getSession(id)));
  expect(ended.map((session) => session?.status)).toEqual(["done", "done", "running"]);
  expect(ended[1]?.finishedAt).toBe("2026-03-05T10:00:00");
  expect(tokens.map((token) => principalFor(token) !== null)).toEqual([false, true, true]);
});

test("neither tasks nor projects wait for each other in a circle", async () => {
  const tasks: number[] = [];
  for (const title of ["one", "two", "three"]) tasks.push((await store.createTask({ title })).id);
  const [one, two, three] = tasks as [number, number, number];
  await store.createEdge(one, two);
  await store.createEdge(two, three);
  expect([await edgeWouldLoop(three, one), await edgeWouldLoop(one, one)]).toEqual([true, true]);
  expect(await edgeWouldLoop(one, three)).toBe(false);
  // A circle from elsewhere doesn't keep the search going.
  await store.createEdge(three, two);
  expect(await edgeWouldLoop(one, two)).toBe(false);

  const projects: string[] = [];
  for (const name of ["a", "b", "c"]) projects.push((await store.createProject({ name, areaId: "work" })).id);
  const [a, b, c] = projects as [string, string, string];
  await store.updateProject(b, { afterProjectId: a });
  await store.updateProject(c, { afterProjectId: b });
  expect([await startsAfterWouldLoop(a, c), await startsAfterWouldLoop(a, a)]).toEqual([true, true]);
  expect(await startsAfterWouldLoop(c, a)).toBe(false);
});
