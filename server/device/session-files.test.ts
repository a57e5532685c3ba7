import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { forgetSessionFiles, sessionFolder } from "./session-files.ts";

test("what agents were started with goes with their task, and nothing else does", async () => {
  const data = freshStart();
  const { id: taskId } = await store.createTask({ title: "Task" });
  const ids = [taskId, taskId].map(async () => (await store.createSession({ taskId, agent: "claude" })).id);
  const [one, other] = (await Promise.all(ids)).map(sessionFolder);
  forgetSessionFiles(["", "..", "../sessions", "0123456789ABCDEF"]);
  expect([existsSync(one!), existsSync(other!)]).toEqual([true, true]);
  await store.deleteTask(taskId);
  expect([existsSync(one!), existsSync(other!), existsSync(join(data, "sessions"))]).toEqual([
    false,
    false,
    true,
  ]);
  expect(() => sessionFolder("../diffs")).toThrow("Invalid session id");
});
