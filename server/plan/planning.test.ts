import { expect, test } from "vitest";
import { latestSessions } from "../domain/task-states.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { dayLoads, nextReadyTask, planWeek, taskStates } from "./planning.ts";

const friday = new Date("2026-03-06T16:00");

test("plans leave room for the activities and keep to the work hours", async () => {
  freshStart();
  await store.setSettings({ workStart: "10:00" });
  await store.createEvent({ title: "Talk", start: "2026-03-09T10:00", end: "2026-03-09T11:00" });
  const task = await store.createTask({ title: "Task", plannedDate: "2026-03-09", estimateMin: 30 });
  const settings = await store.getSettings();

  const week = { start: "2026-03-09", end: "2026-03-15", now: friday, tasks: [task], sessions: [], settings };
  const plan = await planWeek(week);
  expect(plan?.blocks.map((block) => block.start)).toEqual(["2026-03-09T11:10"]);
  expect(await planWeek({ ...week, start: "2026-02-23", end: "2026-03-01" })).toBeNull();

  const loads = { "2026-03-09": { planned: 30, done: 0 } };
  expect(await dayLoads([task], [], "2026-03-02", 14, friday)).toEqual(loads);
  expect(await dayLoads([task], [], "2026-02-02", 14, friday)).toEqual({});

  await store.updateTask(task.id, { estimateMin: 60 });
  expect(await dayLoads(await store.listTasks(), [], "2026-03-02", 14, friday)).toEqual({
    "2026-03-09": { planned: 60, done: 0 },
  });
  await store.setSettings({ workDays: [2] });
  expect(await dayLoads(await store.listTasks(), [], "2026-03-02", 14, friday)).toEqual({
    "2026-03-10": { planned: 60, done: 0 },
  });
});

test("a task waits for one in review only while its agent says that it isn't done", async () => {
  freshStart();
  const { id: projectId } = await store.createProject({ name: "Site", areaId: "work" });
  const first = await store.createTask({ title: "First", projectId, status: "review" });
  const second = await store.createTask({ title: "Second", projectId });
  await store.createEdge(first.id, second.id);
  const session = await store.createSession({ taskId: first.id, agent: "claude", status: "finished" });
  const report = (outcome: "blocked" | "done") =>
    store.createReport({ taskId: first.id, sessionId: session.id, outcome, summary: "Report" });
  const stateOfSecond = async () => {
    const [tasks, sessions, edges] = [store.listTasks(), store.listSessions(), store.listEdges()];
    return (await taskStates(await tasks, await tasks, latestSessions(await sessions), await edges))[
      second.id
    ]?.text;
  };

  await report("blocked");
  expect([await nextReadyTask(projectId), await stateOfSecond()]).toEqual([
    null,
    `When you mark ${first.key} done`,
  ]);
  await report("done");
  expect([await nextReadyTask(projectId), await stateOfSecond()]).toEqual([second, "Ready to start"]);
});
