import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { issueSessionToken, principalFor } from "../device/tokens.ts";
import type { SessionInput } from "../store/contract.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { afterTaskDone } from "./lifecycle.ts";

beforeEach(() => {
  // A Thursday.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-03-05T10:00:00") });
  freshStart();
});
afterEach(() => {
  vi.useRealTimers();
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
