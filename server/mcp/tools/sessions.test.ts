import { expect, test, vi } from "vitest";
import { deviceOf, sessionOf } from "../../domain/records.testing.ts";
import { store } from "../../store/facade.ts";
import { startDay } from "../agent.testing.ts";

test("sessions are listed with what they handed back", async () => {
  const { call } = await startDay();
  await call("create_project", { name: "Shop", area: "dev" });
  await call("create_tasks", { project: "shop", tasks: [{ title: "Till" }, { title: "Stock" }] });
  const [till, stock] = await store.listTasks();
  const usage = {
    conversations: { one: { input: 1500, cacheRead: 0, cacheWrite: 0, output: 0 } },
    costUsd: 0,
    activeSeconds: 0,
    models: [],
    at: "2026-03-05T09:00:00Z",
  };
  const finished = await store.createSession({
    taskId: till!.id,
    agent: "claude",
    status: "finished",
    finishedAt: "2026-03-05T09:00:00",
  });
  await store.updateSession(finished.id, { note: "Half of it", usage });
  const criteria = [{ text: "It counts", verdict: "met" as const, note: "" }];
  const report = { sessionId: finished.id, taskId: till!.id, summary: "Half of it", criteria };
  await store.createReport({ ...report, outcome: "partial", questions: ["Which currency?"] });
  const running = await store.createSession({
    taskId: stock!.id,
    agent: "codex",
    surface: "desktop",
    status: "running",
    startedAt: "2026-03-05T08:00:00",
  });

  const done = `Session ${finished.id} · DEV-1 Till · Claude Code in a terminal · finished, waiting for the user's review · 2026-03-05 09:00:00 · handed back partial · Half of it (1 of 1 Done when item met · 1 question) · used 1.5k tokens`;
  const live = `Session ${running.id} · DEV-2 Stock · Codex in the Codex app · running · 2026-03-05 08:00:00`;
  expect(await call("list_sessions", { project: "shop" })).toBe(`${done}\n${live}`);
  expect(await call("list_sessions", { status: "running" })).toBe(live);
  expect(await call("list_sessions", { status: "waiting", task: "DEV-2" })).toBe("No sessions match.");
  expect(await call("get_task", { task: "DEV-1" })).toContain(
    "\nAgents used: 1.5k tokens · 1 session\n\nDescription: none\n\nLatest report · ",
  );

  await store.updateSession(finished.id, { status: "running", finishedAt: null });
  const { id } = (await store.latestReport(till!.id))!;
  await store.setReportChanges(id, "Use euros", "2026-03-05T09:30:00");
  expect(await call("list_sessions", { task: "DEV-1" })).toContain("· running · 2026-03-05 09:30:00 ·");
});

test("an agent whose computer is off isn't said to run", async () => {
  const { call } = await startDay();
  await call("create_task", { title: "Stock" });
  const [task] = await store.listTasks();
  const lastSeenAt = new Date(Date.now() - 90 * 60_000).toISOString();
  const session = sessionOf(task!.id, { status: "running", deviceId: "l-1" });
  vi.spyOn(store, "listDevices").mockResolvedValue([deviceOf("l-1", { name: "Laptop", lastSeenAt })]);
  vi.spyOn(store, "listSessions").mockResolvedValue([session]);
  const told = await Promise.all([
    call("list_sessions", { status: "running" }),
    call("get_overview"),
    call("get_task", { task: task!.key }),
  ]);
  for (const text of told) expect(text).toContain("its computer isn't online (last seen 90 min ago)");
});

test("preferences are saved in the user's words, and an edit says what it did", async () => {
  const { call, expectRefusals } = await startDay();
  expect(await call("get_preferences")).toMatch(/^No preferences saved yet\./);
  const add = [{ topic: "dates and deadlines", text: "Nothing is due on Mondays" }];
  expect(await call("update_preferences", { add })).toBe(
    "Added [1] under Dates and deadlines: Nothing is due on Mondays",
  );
  expect(await call("update_preferences", { add, change: [{ id: 1, topic: "Week" }] })).toBe(
    "Changed [1] under Week: Nothing is due on Mondays\nSaved already: Nothing is due on Mondays",
  );
  expect(await call("update_preferences", { change: [{ id: 1 }] })).toBe(
    "Nothing changed: the preferences say that already.",
  );
  expect(await call("get_preferences", { topic: "week" })).toBe(
    "1 preference under week, with their ids:\n\nWeek:\n- [1] Nothing is due on Mondays",
  );
  await expectRefusals([
    ["update_preferences", { add: [] }, "Nothing to change: pass add, change or remove."],
    ["update_preferences", { remove: [7] }, "No preference #7. get_preferences lists them with their ids."],
  ]);
});
