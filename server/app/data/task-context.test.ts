import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { agentFiles, slashed } from "../../agents/agent-files.testing.ts";
import { updateDevice } from "../../device/config.ts";
import { issueSessionToken } from "../../device/tokens.ts";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import { taskContext, taskWork } from "./task-context.ts";

test("rows get sessions that matter now, and an open task all that agents did on it", async () => {
  freshStart();
  const [one, two] = [await store.createTask({ title: "One" }), await store.createTask({ title: "Two" })];
  const session = (taskId: number, startedAt: string) =>
    store.createSession({ taskId, agent: "claude", startedAt });
  const older = await session(one.id, "2026-03-04T09:00:00");
  const newer = await session(one.id, "2026-03-05T09:00:00");
  const over = await session(two.id, "2026-03-05T10:00:00");
  await store.updateSession(over.id, { status: "closed" });
  const tokens = { input: 1, cacheRead: 2, cacheWrite: 3, output: 4 };
  const usage = {
    conversations: { first: tokens },
    activeSeconds: 5,
    costUsd: 0,
    models: [],
    at: "2026-03-04T10:00:00Z",
  };
  await store.updateSession(older.id, { usage });
  for (const [kind, text] of [
    ["progress", "Halfway"],
    ["permission", "Run the tests"],
    ["connected", "Connected"],
  ] as const) {
    await store.addSessionEvent(newer.id, kind, text);
  }
  for (let n = 1; n <= 6; n++) {
    await store.createReport({ taskId: one.id, sessionId: older.id, summary: `Report ${n}` });
  }

  const context = await taskContext([one, two]);
  expect(Object.values(context.sessions).map(({ id }) => id)).toEqual([newer.id]);
  expect(context.sessionEvents).toMatchObject({ [newer.id]: [{ text: "Run the tests" }] });

  const work = await taskWork(one.id);
  expect(work).toMatchObject({ session: { id: newer.id }, agentUse: { sessions: 2, tokens: 10, ms: 5000 } });
  expect(work.events.map(({ text }) => text)).toEqual(["Halfway", "Run the tests", "Connected"]);
  expect(work.reports.map(({ summary }) => summary)).toEqual([6, 5, 4, 3, 2].map((n) => `Report ${n}`));

  await store.updateSession(newer.id, { status: "finished" });
  expect((await taskContext([one])).sessionEvents).toEqual({});
  issueSessionToken(newer.id, one.id);
  await store.addSessionEvent(newer.id, "resumed", "Reopened");
  await store.addSessionEvent(newer.id, "permission", "Publish it");
  expect((await taskContext([one])).sessionEvents).toMatchObject({ [newer.id]: [{ text: "Publish it" }] });
});

test("an open task says whether its session takes changes and whether its agent will ask about the folder", async () => {
  const files = agentFiles();
  try {
    freshStart({ folder: files.folder });
    const trusted = join(files.folder, "trusted");
    files.write("claude/.claude.json", {
      projects: { [slashed(trusted)]: { hasTrustDialogAccepted: true } },
    });
    const { id: taskId } = await store.createTask({ title: "One" });
    expect(await taskWork(taskId)).toMatchObject({ asksTrust: false, changesOk: false });
    updateDevice({ trustFolders: false });
    expect(await taskWork(taskId)).toMatchObject({ asksTrust: true });

    const { id } = await store.createSession({ taskId, agent: "claude", folder: trusted });
    expect(await taskWork(taskId)).toMatchObject({ asksTrust: false, changesOk: false, elsewhere: false });
    await store.updateSession(id, { status: "finished" });
    expect(await taskWork(taskId)).toMatchObject({ asksTrust: true, changesOk: true, changesVia: null });
  } finally {
    vi.unstubAllEnvs();
  }
});
