import { expect, test } from "vitest";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.ts";
import { taskContext } from "./task-context.ts";

test("tasks come with their newest session and what agents used in all of them", async () => {
  freshStart();
  const [one, two] = [await store.createTask({ title: "One" }), await store.createTask({ title: "Two" })];
  const session = (taskId: number, startedAt: string) =>
    store.createSession({ taskId, agent: "claude", startedAt });
  const older = await session(one.id, "2026-03-04T09:00:00");
  const newer = await session(one.id, "2026-03-05T09:00:00");
  await session(two.id, "2026-03-05T10:00:00");
  const tokens = { input: 1, cacheRead: 2, cacheWrite: 3, output: 4 };
  const usage = {
    conversations: { first: tokens },
    activeSeconds: 5,
    costUsd: 0,
    models: [],
    at: "2026-03-04T10:00:00Z",
  };
  await store.updateSession(older.id, { usage });
  await store.addSessionEvent(newer.id, "progress", "Halfway");
  for (let n = 1; n <= 6; n++) {
    await store.createReport({ taskId: one.id, sessionId: older.id, summary: `Report ${n}` });
  }

  const context = await taskContext([one]);
  expect(context.sessions).toMatchObject({ [one.id]: { id: newer.id } });
  expect(context.agentUse).toEqual({ [one.id]: { sessions: 2, tokens: 10, ms: 5000 } });
  expect(context.sessionEvents).toMatchObject({ [newer.id]: [{ text: "Halfway" }] });
  expect(context.reports[one.id]?.map(({ summary }) => summary)).toEqual(
    [6, 5, 4, 3, 2].map((n) => `Report ${n}`),
  );
  expect(Object.keys({ ...context.sessions, ...context.reports })).toEqual([String(one.id)]);
});
