import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, test } from "vitest";
import { taskFolder } from "../../device/config.ts";
import type { TaskInput } from "../contract.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { createArea, updateArea } from "./areas.ts";
import { db, tx } from "./db.ts";
import { createProject, updateProject } from "./projects.ts";
import { Connection } from "./sqlite.ts";
import {
  addSubtask,
  createEdge,
  createTask,
  deleteEdge,
  deleteSubtask,
  deleteTask,
  getTask,
  listEdges,
  listTasks,
  setSubtaskDone,
  updateTask,
} from "./tasks.ts";

let folder: string;
beforeEach(() => {
  folder = freshStart();
});

const created = (input: Partial<TaskInput> = {}) => createTask({ title: "Task", ...input });

describe("a new task", () => {
  test("gets the number after the largest of its area's key", () => {
    const keys = [1, 2, 3].map(() => created({ areaId: "work" }).key);
    expect(keys).toEqual(["WRK-1", "WRK-2", "WRK-3"]);
    deleteTask(getTask("WRK-1")!.id);
    expect(created({ areaId: "work" }).key).toBe("WRK-4");
    deleteTask(getTask("WRK-4")!.id);
    expect(created({ areaId: "work" }).key).toBe("WRK-4");
    expect([created().key, created().key]).toEqual(["INB-1", "INB-2"]);
    updateArea("work", { name: "Studio" });
    expect(created({ areaId: "work" }).key).toBe("STD-1");
    expect(getTask("wrk-2")?.key).toBe("WRK-2");
  });

  test("takes its area and agent from its project, and leaves out what can't hold", () => {
    const projectId = createProject({ name: "Site", areaId: "dev", agent: "codex" }).id;
    expect(created({ projectId })).toMatchObject({
      key: "DEV-1",
      areaId: "dev",
      agent: "codex",
      sortOrder: 1,
    });
    expect(created({ projectId, areaId: "work", agent: "human", runIn: "cloud" })).toMatchObject({
      key: "WRK-1",
      agent: "human",
      runIn: null,
      sortOrder: 2,
    });
    expect(created({ title: " Trimmed ", plannedTime: "09:00" })).toMatchObject({
      title: "Trimmed",
      plannedTime: null,
      estimateMin: 60,
      status: "todo",
    });
    const broken = { agent: "claude", model: "no such / model!", effort: null, speed: null } as const;
    expect(() => created({ modelSettings: broken })).toThrow("Invalid model settings");
    expect(listTasks()).toHaveLength(3);
    expect(listTasks({ projectId }).map((task) => task.sortOrder)).toEqual([1, 2]);
    expect(listTasks({ projectId: null, areaId: null })).toHaveLength(1);

    updateProject(projectId, { agent: "human" });
    expect(created({ projectId, runIn: "terminal" })).toMatchObject({ agent: "human", runIn: null });
  });
});

describe("a change", () => {
  test("writes what it names, clears what it sets to null and leaves the rest", () => {
    const { id } = created({
      plannedDate: "2026-03-05",
      plannedTime: "09:00",
      labels: ["a"],
      dueDate: "2026-03-06",
    });
    updateTask(id, {
      plannedDate: null,
      plannedTime: "10:00",
      labels: [],
      status: "done",
      doneWhen: [" It  works "],
    });
    expect(getTask(id)).toMatchObject({
      plannedDate: null,
      plannedTime: null,
      labels: [],
      dueDate: "2026-03-06",
      doneWhen: ["It works"],
      completedAt: expect.stringMatching(/^\d{4}-\d\d-\d\dT/),
    });
    updateTask(id, { status: "todo", key: "HACK-1", id: 99 } as object);
    expect(getTask(id)).toMatchObject({ completedAt: null, key: "INB-1" });
  });

  test("is refused whole when its folder can't be used", () => {
    const { id } = created();
    expect(() => updateTask(id, { folder: join(folder, "none"), title: "New" })).toThrow(
      `Can't use the folder ${join(folder, "none")}: That folder doesn't exist.`,
    );
    expect(getTask(id)).toMatchObject({ title: "Task", folder: null });
  });
});

test("the plan kept in memory follows every change", () => {
  const task = created();
  const titles = () => listTasks().map((each) => each.title);
  expect(titles()).toEqual(["Task"]);

  addSubtask(task.id, "Step");
  addSubtask(task.id, "Next step");
  const [step, next] = getTask(task.id)!.subtasks;
  setSubtaskDone(next!.id, true);
  deleteSubtask(step!.id);
  expect(getTask(task.id)!.subtasks).toMatchObject([{ title: "Next step", done: true, sort: 2 }]);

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

test("a dependency is kept once and never on itself", () => {
  const [a, b] = [created().id, created().id];
  expect(createEdge(a, a)).toBeNull();
  const edge = createEdge(a, b);
  expect(createEdge(a, b)).toEqual(edge);
  expect(listEdges()).toEqual([{ id: 1, fromTaskId: a, toTaskId: b }]);
  expect(() => createEdge(a, 99)).toThrow("FOREIGN KEY");
  deleteEdge(edge!.id);
  expect(listEdges()).toEqual([]);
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

test("deleting a task leaves nothing of it", () => {
  const { id } = created();
  const other = created().id;
  const [session, patch, image] = ["0123456789abcdef", "1123456789abcdef", "2123456789abcdef"];
  const files = [`attachments/${image}.png`, `diffs/${session}.base.json`, `diffs/${patch}.patch`].map(
    (name) => join(folder, name),
  );
  mkdirSync(join(folder, "attachments"));
  mkdirSync(join(folder, "diffs"));
  for (const file of files) writeFileSync(file, "x");
  updateTask(id, { folder });
  addSubtask(id, "Step");
  createEdge(id, other);
  createEdge(other, id);
  const diff = { base: "a".repeat(40), patchId: patch };
  const connection = db();
  connection.insert("sessions", {
    id: session,
    task_id: id,
    agent: "claude",
    status: "done",
    started_at: "then",
  });
  connection.insert("session_events", { session_id: session, at: "then", kind: "started" });
  connection.insert("session_asks", {
    id: "ask",
    session_id: session,
    kind: "question",
    text: "?",
    asked_at: "then",
    expires_at: "then",
  });
  const report = connection.insert("reports", {
    session_id: session,
    task_id: id,
    summary: "Done",
    created_at: "then",
    diff: JSON.stringify(diff),
  });
  connection.insert("attachments", {
    id: image,
    task_id: id,
    session_id: session,
    report_id: report,
    file: `${image}.png`,
    mime: "image/png",
    bytes: 1,
    created_at: "then",
  });
  connection.insert("task_note_requests", {
    id: "note",
    task_id: id,
    task_created_at: "then",
    display_id: "1",
    requested_at: "then",
    expires_at: "then",
  });

  deleteTask(id);
  const tables = [
    "subtasks",
    "edges",
    "sessions",
    "session_events",
    "session_asks",
    "reports",
    "attachments",
    "task_note_requests",
  ];
  for (const table of tables) expect(db().all(`SELECT * FROM ${table}`), table).toEqual([]);
  expect(files.filter(existsSync)).toEqual([]);
  expect(taskFolder("local", id)).toBeNull();
  expect(listTasks().map((task) => task.id)).toEqual([other]);
});

test("a task's project can be moved to another area, with its tasks", () => {
  const { id: areaId } = createArea({ name: "Home", color: "#6A8DC3" });
  const { id: projectId } = createProject({ name: "Site", areaId: "dev" });
  const task = created({ projectId });
  updateProject(projectId, { areaId });
  expect(getTask(task.id)).toMatchObject({ areaId, key: "DEV-1" });
});
