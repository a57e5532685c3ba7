import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { taskFolder } from "../device/bindings.ts";
import type { EventKind } from "../domain/types.ts";
import { knownAttention } from "./attention.ts";
import { store, storeOver, together } from "./facade.ts";
import { freshStart } from "./fresh-start.testing.ts";
import { planNumber } from "./local/db.ts";
import { localStore } from "./local/index.ts";
import { Connection } from "./local/sqlite.ts";
import { updateTask } from "./local/tasks.ts";
import { PLAN_REPLACED } from "./outdated.ts";
import { sessionNews } from "./session-news.ts";

test("each call goes to the store that is chosen then, with its answer or its failure", async () => {
  freshStart();
  const other = { ...localStore, listAreas: vi.fn(async () => []), getTask: vi.fn(async () => null) };
  let signedIn = false;
  const chosen = storeOver(async () => (signedIn ? other : localStore));

  expect(await chosen.listAreas()).toHaveLength(5);
  await expect(chosen.registerDevice("Desk", "windows")).rejects.toThrow(
    "Sign in to Tavrenly Cloud to use Tavrenly on more than one computer.",
  );
  signedIn = true;
  expect(await chosen.listAreas()).toEqual([]);
  await chosen.getTask("WRK-1");
  expect(other.getTask).toHaveBeenCalledWith("WRK-1");
});

test("while another program writes to the file, reading goes on and a save waits", async () => {
  const folder = freshStart();
  await store.listTasks();
  const other = new Connection(join(folder, "ombrisk.db"));
  const { id: taskId } = await store.createTask({ title: "Look" });
  const picture = join(folder, "attachments/0123456789abcdef.png");
  mkdirSync(dirname(picture));
  writeFileSync(picture, "");
  const image = { id: "0123456789abcdef", file: basename(picture), mime: "image/png", bytes: 0 } as const;

  other.exec("BEGIN IMMEDIATE");
  const saving = store.createTask({ title: "Call", subtasks: ["Find the number", " "] });
  const attaching = store.addAttachment({ ...image, width: 1, height: 1 }, { taskId });
  expect(await store.listTasks()).toHaveLength(1);
  expect(() => updateTask(taskId, { title: "Look there", folder })).toThrow("locked");
  expect(taskFolder("local", taskId), "not half of a change").toBeNull();
  other.insert("meta", { key: "other", value: "was here" });
  other.exec("COMMIT");
  other.close();
  expect(await saving).toMatchObject({ title: "Call", subtasks: [{ title: "Find the number" }] });
  expect(await attaching).toMatchObject({ taskId });
  expect(existsSync(picture)).toBe(true);
});

test("what waits while another program puts another plan in place changes nothing in that one", async () => {
  const folder = freshStart();
  const { id } = await store.createTask({ title: "Old" });
  const other = new Connection(join(folder, "ombrisk.db"));
  other.exec("BEGIN IMMEDIATE");
  const waiting = Promise.allSettled([store.deleteTask(id), together(["updateTask", id, { sortOrder: 7 }])]);
  expect(await store.listTasks()).toMatchObject([{ title: "Old" }]);
  other.exec(`UPDATE tasks SET title = 'New'; PRAGMA user_version = ${planNumber() + 1}; COMMIT`);
  other.close();
  const reason = new Error(PLAN_REPLACED);
  expect(await waiting).toEqual([1, 2].map(() => ({ status: "rejected", reason })));
  expect(await store.listTasks()).toMatchObject([{ title: "New", sortOrder: 1 }]);
});

test("a session's attention is known from its events since the server started", async () => {
  freshStart();
  const { id: taskId } = await store.createTask({ title: "Task" });
  const { id } = await store.createSession({ taskId, agent: "claude" });
  expect(knownAttention(id)).toBeUndefined();
  const after = async (kind: EventKind) => {
    await store.addSessionEvent(id, kind);
    return knownAttention(id);
  };
  expect(await after("permission")).toBe("permission");
  expect(await after("connected")).toBe("permission");
  const told: string[] = [];
  sessionNews.listen((sessionId, kind, text) => told.push(`${sessionId} ${kind} ${text}`));
  await together(["addSessionEvent", id, "picked_up", "Read it"], ["updateSession", id, { note: "Read" }]);
  expect(knownAttention(id)).toBeNull();
  await expect(store.addSessionEvent("0000000000000000", "waiting")).rejects.toThrow("FOREIGN KEY");
  expect(knownAttention("0000000000000000")).toBeUndefined();
  expect(told).toEqual([`${id} picked_up Read it`]);
});
