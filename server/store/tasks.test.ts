import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { taskFolder } from "../device/bindings.ts";
import { onBothStores } from "./both-stores.testing.ts";
import type { TaskInput } from "./contract.ts";
import { store, together } from "./facade.ts";

onBothStores((plan, inAccount) => {
  const created = (input: Partial<TaskInput> = {}) => store.createTask({ title: "Task", ...input });

  test("new tasks are numbered by their area's key", async () => {
    const keys: string[] = [];
    const add = async (areaId: string | null) => keys.push((await created({ areaId })).key);
    for (const area of ["WRK", "WRK"]) await add(plan.area(area));
    await add(null);
    await store.updateArea(plan.area("WRK"), { name: "Studio" });
    await add(plan.area("WRK"));
    expect(keys).toEqual(["WRK-1", "WRK-2", "INB-1", "STD-1"]);
    expect((await store.getTask("wrk-2"))?.key).toBe("WRK-2");
    const { id } = (await store.getTask("INB-1"))!;
    expect(await store.getTask(String(id))).toMatchObject({ key: "INB-1" });
    expect([await store.getTask("WRK-3"), await store.getTask("9".repeat(30))]).toEqual([null, null]);
    const twins = await Promise.all([created(), created()]);
    expect(new Set(twins.map(({ key }) => key)).size).toBe(2);
  });

  test("a new task takes its area and agent from its project, and leaves out what can't hold", async () => {
    const areaId = plan.area("DEV");
    const { id: projectId } = await store.createProject({ name: "Site", areaId, agent: "codex" });
    expect(await created({ projectId })).toMatchObject({
      key: "DEV-1",
      areaId,
      agent: "codex",
      sortOrder: 1,
    });
    const own = { projectId, areaId: plan.area("WRK"), agent: "human", runIn: "cloud" } as const;
    expect(await created(own)).toMatchObject({ key: "WRK-1", agent: "human", runIn: null, sortOrder: 2 });
    const subtasks = [" First ", " ", "Second"];
    expect(await created({ title: " Trimmed ", plannedTime: "09:00", subtasks })).toMatchObject({
      title: "Trimmed",
      description: "",
      plannedTime: null,
      estimateMin: 60,
      status: "todo",
      labels: [],
      modelSettings: null,
      subtasks: [
        { title: "First", done: false, sort: 1 },
        { title: "Second", done: false, sort: 2 },
      ],
    });
    const broken = { agent: "claude", model: "no such / model!", effort: null, speed: null } as const;
    await expect(created({ modelSettings: broken })).rejects.toThrow("Invalid model settings");

    const tasks = await store.listTasks();
    expect(tasks).toHaveLength(3);
    expect((await store.listTasks({ projectId })).map((task) => task.sortOrder)).toEqual([1, 2]);
    expect(await store.listTasks({ projectId: null, areaId: null })).toHaveLength(1);
    const ids = tasks.slice(1).map(({ id }) => id);
    expect((await store.listTasks({ ids })).map(({ id }) => id).sort()).toEqual(ids.sort());
    expect(await store.listTasks({ areaId: "no such area" })).toEqual([]);
  });

  test("tasks made together follow each other, each with its own sub-tasks", async () => {
    const { id: projectId } = await store.createProject({ name: "Site", areaId: plan.area("DEV") });
    const made = await together(
      ["createTask", { title: "First", projectId, subtasks: ["a", "b"] }],
      ["createTask", { title: "Apart", dueDate: "2026-03-05" }],
      ["createTask", { title: "Second", projectId, subtasks: ["c"] }],
    );
    const known = made.map(({ key, sortOrder, subtasks }) => [key, sortOrder, subtasks.map((s) => s.title)]);
    expect(known).toEqual([
      ["DEV-1", 1, ["a", "b"]],
      ["INB-1", 1, []],
      ["DEV-2", 2, ["c"]],
    ]);
    expect(await store.getTask("DEV-2")).toEqual(made[2]);
  });

  test("a change writes what it names, clears what it sets to null and leaves the rest", async () => {
    const details = { labels: ["a"], dueDate: "2026-03-05T17:00", needs: ["GitHub"] };
    const modelSettings = { agent: "claude", model: "opus", effort: "high", speed: null } as const;
    const day = { plannedDate: "2026-03-05", plannedTime: "09:00" };
    const { id } = await created({ ...details, ...day, modelSettings });
    expect(await store.getTask(id)).toMatchObject({ ...details, ...day, modelSettings });
    await store.updateTask(id, {
      plannedDate: null,
      plannedTime: "10:00",
      labels: [],
      status: "done",
      doneWhen: [" It  works "],
      modelSettings: null,
    });
    expect(await store.getTask(id)).toMatchObject({
      ...details,
      plannedDate: null,
      plannedTime: null,
      labels: [],
      doneWhen: ["It works"],
      modelSettings: null,
      completedAt: expect.stringMatching(/^\d{4}-\d\d-\d\dT/),
    });
    await store.updateTask(id, { status: "todo", key: "OTHER-1", id: 99 } as object);
    expect(await store.getTask(id)).toMatchObject({ completedAt: null, key: "INB-1" });

    const none = join(plan.folder, "none");
    await expect(store.updateTask(id, { folder: none, title: "New" })).rejects.toThrow(
      `Can't use the folder ${none}: That folder doesn't exist.`,
    );
    await store.updateTask(id, { folder: plan.folder });
    await expect(store.updateTask(id, { folder: null, areaId: "gone", title: "New" })).rejects.toThrow();
    expect(await store.getTask(id)).toMatchObject({ title: "Task", folder: plan.folder });
  });

  test("sub-tasks keep their order", async () => {
    const { id } = await created();
    await store.addSubtask(id, " Step ");
    await store.addSubtask(id, "Next step");
    const [step, next] = (await store.getTask(id))!.subtasks;
    expect(step).toMatchObject({ title: "Step", taskId: id });
    await store.setSubtaskDone(next!.id, true);
    await store.deleteSubtask(step!.id);
    expect((await store.getTask(id))!.subtasks).toEqual([{ ...next, done: true }]);
  });

  test("a dependency is kept once and never on itself", async () => {
    const [a, b] = [(await created()).id, (await created()).id];
    expect(await store.createEdge(a, a)).toBeNull();
    const edge = await store.createEdge(a, b);
    expect(edge).toMatchObject({ fromTaskId: a, toTaskId: b });
    expect(await store.createEdge(a, b)).toEqual(edge);
    expect(await store.listEdges()).toEqual([edge]);
    await expect(store.createEdge(a, b + 99)).rejects.toThrow(/foreign key|just been deleted/i);
    await store.deleteEdge(edge!.id);
    expect(await store.listEdges()).toEqual([]);
  });

  test("deleting a task leaves nothing of it", async () => {
    const { id: taskId } = await created({ subtasks: ["Step"] });
    const { id: other } = await created();
    await store.updateTask(taskId, { folder: plan.folder });
    await store.createEdge(taskId, other);
    await store.createEdge(other, taskId);
    const { id: sessionId } = await store.createSession({ taskId, agent: "claude" });
    await store.addSessionEvent(sessionId, "started");
    await store.createAsk({ sessionId, kind: "question", text: "?", expiresAt: new Date().toISOString() });
    const diff = { base: "a".repeat(40), patchId: "1123456789abcdef" } as never;
    await store.createReport({ sessionId, taskId, summary: "Done", diff });
    const files = [`diffs/${sessionId}.base.json`, "diffs/1123456789abcdef.patch"];
    if (!inAccount) {
      const image = {
        id: "2123456789abcdef",
        file: "2123456789abcdef.png",
        mime: "image/png",
        bytes: 1,
      } as const;
      await store.addAttachment({ ...image, width: 1, height: 1 }, { taskId, sessionId });
      files.push(`attachments/${image.file}`);
    }
    for (const folder of ["attachments", "diffs"]) mkdirSync(join(plan.folder, folder), { recursive: true });
    for (const file of files) writeFileSync(join(plan.folder, file), "x");

    await store.deleteTask(taskId);
    expect((await store.listTasks()).map(({ id }) => id)).toEqual([other]);
    expect([
      await store.listEdges(),
      await store.listSessions(),
      await store.sessionEvents(sessionId),
    ]).toEqual([[], [], []]);
    expect([await store.latestReport(taskId), taskFolder(inAccount ? "cloud" : "local", taskId)]).toEqual([
      null,
      null,
    ]);
    expect(files.filter((file) => existsSync(join(plan.folder, file)))).toEqual([]);
  });
});
