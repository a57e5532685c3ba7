import { existsSync } from "node:fs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { cutOffAgents } from "../account/cut-off.ts";
import { deviceConfig, deviceFor, updateDevice } from "../device/config.ts";
import { sessionFolder } from "../device/session-files.ts";
import { issueSessionToken, principalFor } from "../device/tokens.ts";
import { attentionOf } from "../domain/attention.ts";
import { sessionOf, taskOf } from "../domain/records.testing.ts";
import type {
  EventKind,
  LaunchRequest,
  LaunchStatus,
  SessionReport,
  SessionStatus,
} from "../domain/types.ts";
import { usageOf } from "../domain/usage.ts";
import { processWide } from "../process/process-wide.ts";
import type { SessionInput } from "../store/contract.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { db } from "../store/local/db.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import { checkSessions } from "./health.ts";
import {
  activeSession,
  changesProblemIn,
  changesViaIn,
  changeTasks,
  closeCutOff,
  closeSession,
  endLeftOver,
  finishTask,
  requestChanges,
  untakenIn,
} from "./lifecycle.ts";

beforeEach(() => {
  // A Thursday.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-03-05T10:00:00") });
  freshStart();
});
afterEach(() => {
  vi.useRealTimers();
});

test("the sessions of a task end with it, but for agents in terminals that the planner opened", async () => {
  const outside = "started: Started outside Tavrenly";
  const inApp = "resumed: Opened in the Claude app";
  const cases: [
    session: Partial<SessionInput>,
    events: string,
    done: SessionStatus,
    canceled: SessionStatus,
  ][] = [
    [{ status: "finished" }, "started, finished: You marked it finished", "done", "done"],
    [{ status: "closed" }, "started, ended", "closed", "closed"],
    [{ surface: "cloud" }, "started", "done", "closed"],
    [{ surface: "desktop" }, "opened", "done", "closed"],
    [{}, outside, "done", "closed"],
    [{}, `started, ended, ${inApp}, picked_up`, "done", "closed"],
    [{}, "", "running", "running"],
    [{}, "started, question: Red?", "running", "running"],
    [{}, "started, question: Told in a report", "running", "running"],
    [{}, `started, ${inApp}`, "running", "running"],
    [{}, "started, finished: You marked it finished, picked_up", "running", "running"],
    [{}, "started, finished: Another agent was quicker, picked_up", "running", "running"],
    [{}, `${outside}, ended, resumed: Reopened in a terminal`, "running", "running"],
    [{ surface: "desktop" }, "opened, resumed: Reopened in a new terminal", "running", "running"],
  ];
  const expiresAt = new Date(Date.now() + 60_000).toISOString();
  for (const status of ["done", "canceled"] as const) {
    const { id: taskId } = await store.createTask({ title: "Task", status: "progress" });
    const sessions = [];
    for (const [input, told, done, canceled] of cases) {
      const { id } = await store.createSession({ taskId, agent: "claude", status: "running", ...input });
      for (const event of told.split(", ").filter(Boolean)) {
        const [kind, text] = event.split(": ");
        await store.addSessionEvent(id, kind as EventKind, text);
      }
      const question = { kind: "question", text: "Red?", expiresAt } as const;
      const ask = input.status !== "closed" && (await store.createAsk({ ...question, sessionId: id }));
      const end = status === "done" ? done : canceled;
      sessions.push({ id, token: issueSessionToken(id, taskId), ask, told, end });
    }
    await changeTasks(new Map([[taskId, { status }]]));
    for (const { id, token, ask, told, end } of sessions) {
      const session = await store.getSession(id);
      const goesOn = end === "running";
      expect([told, session?.status, principalFor(token) !== null]).toEqual([told, end, goesOn]);
      if (!ask) continue;
      expect((await store.getAsk(ask.id))?.status).toBe("withdrawn");
      const why = status === "done" ? "You marked it done" : "The task was canceled";
      const events = await store.sessionEvents(id);
      expect(events.some(({ text }) => text === why)).toBe(!goesOn || told.includes("question"));
      expect(attentionOf(events)).toBeNull();
    }
    expect(await store.getTask(taskId)).toMatchObject({ status });
  }
});

test("nothing stays of an agent that another one forestalled, once its access has run out", async () => {
  const { id: taskId } = await store.createTask({ title: "Task", status: "progress" });
  const { id } = await store.createSession({ taskId, agent: "claude", status: "running" });
  issueSessionToken(id, taskId);
  const files = sessionFolder(id);
  await finishTask(taskId, { by: "agent", summary: "All of it" });
  await changeTasks(new Map([[taskId, { status: "done" }]]));
  expect(existsSync(files)).toBe(true);
  vi.setSystemTime(new Date("2026-03-06T11:00:00"));
  await checkSessions();
  expect(existsSync(files)).toBe(false);
});

test("a session that outlived its task ends once the planner has started again", async () => {
  const left = [
    ["done", "running", "done"],
    ["canceled", "running", "closed"],
    ["canceled", "finished", "done"],
    ["progress", "running", "running"],
    ["review", "finished", "finished"],
  ] as const;
  const ids: string[] = [];
  for (const [status, before] of left) {
    const { id: taskId } = await store.createTask({ title: "Task", status });
    const session = await store.createSession({ taskId, agent: "codex", surface: "desktop", status: before });
    await store.addSessionEvent(session.id, "progress", "Half of it");
    // It goes on for an hour, in which it only uses tokens.
    const at = new Date("2026-03-05T11:00:00").toISOString();
    await store.updateSession(session.id, { usage: usageOf({ at }) });
    ids.push(session.id);
  }
  vi.setSystemTime(new Date("2026-03-26T10:00:00"));
  updateDevice({ withoutAccount: true });
  await checkSessions();
  const now = await Promise.all(ids.map((id) => store.getSession(id)));
  expect(now.map((session) => session?.status)).toEqual(left.map(([, , after]) => after));
  // Its three weeks of silence don't count as work.
  expect([now[0]?.finishedAt, now[1]?.endedAt]).toEqual(["2026-03-05T11:00:00", "2026-03-05T11:00:00"]);
});

test("a hand-back is stored whole, or not at all", async () => {
  const { id: taskId } = await store.createTask({ title: "Task", status: "progress" });
  const { id } = await store.createSession({ taskId, agent: "claude", status: "running" });
  const img = { id: "0123456789abcdef", file: "0123456789abcdef.png", mime: "image/png", bytes: 1 } as const;
  const handBack = {
    outcome: "blocked",
    images: [{ img: { ...img, width: 1, height: 1 }, caption: "Before" }],
  } as const;
  expect(await activeSession(taskId, "of another task")).toMatchObject({ id });
  const finish = () =>
    finishTask(taskId, {
      summary: "No key",
      by: "agent",
      handBack: { ...handBack, images: [...handBack.images] },
    });
  db().exec("CREATE TRIGGER f BEFORE UPDATE ON tasks BEGIN SELECT RAISE(ABORT, 'The disk is full.'); END");
  await expect(finish()).rejects.toThrow("The disk is full.");
  expect(await store.getSession(id)).toMatchObject({ status: "running" });
  expect(await store.latestSessionReport(id)).toBeNull();
  db().exec("DROP TRIGGER f");

  expect((await finish()).session?.id).toBe(id);
  expect(await store.latestSessionReport(id)).toMatchObject({
    outcome: "blocked",
    summary: "No key",
    images: [{ caption: "Before" }],
  });
  expect(await store.sessionEvents(id)).toMatchObject([{ kind: "finished", text: "No key" }]);
  expect(await store.getSession(id)).toMatchObject({ status: "finished", note: "No key" });
  expect(await store.getTask(taskId)).toMatchObject({ status: "review" });
  expect(await activeSession(taskId)).toBeNull();
});

test("a session whose agent lost its access while another plan was in use is closed there, unless it goes on", async () => {
  const { id: taskId } = await store.createTask({ title: "Task", status: "progress" });
  const sessions = [1, 2].map(() => store.createSession({ taskId, agent: "claude", status: "running" }));
  const [left, resumed] = (await Promise.all(sessions)).map(({ id }) => id);
  for (const id of [left, resumed]) issueSessionToken(id!, taskId);
  // Somebody signs in, and out again.
  deviceFor("ada");
  expect(deviceConfig().cutOff).toEqual({ local: [left, resumed] });
  cutOffAgents();
  deviceFor("bob");
  vi.setSystemTime(new Date("2026-03-26T10:00:00"));
  issueSessionToken(resumed!, taskId);
  await closeCutOff();
  expect(await store.getSession(left!)).toMatchObject({ status: "running" });
  updateDevice({ withoutAccount: true });
  await closeCutOff();
  expect(await store.getSession(left!)).toMatchObject({ status: "closed", endedAt: "2026-03-05T10:00:00" });
  expect(await store.getSession(resumed!)).toMatchObject({ status: "running" });
  expect(await store.getTask(taskId)).toMatchObject({ status: "todo" });
  expect((await store.sessionEvents(left!)).map(({ text }) => text)).toEqual([
    "Closed when this computer signed in or out",
  ]);
  expect(deviceConfig().cutOff?.local).toBeUndefined();
});

test("closing a session cuts its agent off and gives its task back", async () => {
  const { id: taskId } = await store.createTask({ title: "Task", status: "progress" });
  const { id } = await store.createSession({ taskId, agent: "claude", status: "running" });
  const token = issueSessionToken(id, taskId);
  expect([await closeSession(id), await closeSession("gone")]).toEqual([true, false]);
  expect(principalFor(token)).toBeNull();
  expect(await store.getSession(id)).toMatchObject({ status: "closed", endedAt: "2026-03-05T10:00:00" });
  expect(await store.getTask(taskId)).toMatchObject({ status: "todo" });
});

test("changes go to the agent that handed the task back last, from the computer that it worked on", () => {
  const session = sessionOf(1, { deviceId: "laptop" });
  const context = { task: taskOf(1), live: false, newest: null };
  const newest = { sessionId: "other" } as SessionReport;
  const elsewhere = "This session ran on another computer. Ask for the changes in Tavrenly there.";
  const cases: [Parameters<typeof changesProblemIn>, string | null][] = [
    [[{ ...session, status: "running" }, context], "The agent hasn't handed this task back yet"],
    [[session, { ...context, task: null }], "The task is gone"],
    [
      [session, { ...context, task: taskOf(1, { agent: "human" }) }],
      "WRK-1 is marked as yours. Hand it to Claude Code or Codex first.",
    ],
    [[session, { ...context, live: true }], "This task already has a running session"],
    [[session, context], elsewhere],
    [[session, context, "remote"], null],
    [
      [{ ...session, deviceId: null }, context, "remote"],
      "This session didn't run on a computer of your account, so there's nowhere to send the changes.",
    ],
    [
      [{ ...session, surface: "desktop" }, context, "remote"],
      "This session runs in the Claude app. Open it there and write your changes to the agent.",
    ],
    [
      [session, { ...context, newest }, "remote"],
      "WRK-1 has a newer report. Ask for the changes on that one.",
    ],
    [[{ ...session, deviceId: null }, context], null],
  ];
  for (const [given, problem] of cases) expect(changesProblemIn(...given)).toBe(problem);
  expect(changesViaIn(session, context)).toBe("laptop");
  expect(changesViaIn(session, { ...context, live: true })).toBeNull();
});

test("words that no other computer took begin the next reply, until the agent has handed its work back again", () => {
  const session = sessionOf(1, { finishedAt: "2026-03-05T09:00:00" });
  const request = (changes: string, status: LaunchStatus, targetFinishedAt = session.finishedAt) =>
    ({ kind: "changes", changes, status, targetFinishedAt }) as LaunchRequest;
  const resume = { ...request("", "launched"), kind: "resume" } as const;
  const cases: [LaunchRequest[], string | null][] = [
    [[], null],
    [[resume, request("Blue", "expired"), request("Red", "launched")], "Blue"],
    [[request("Blue", "pending")], "Blue"],
    [[request("Blue", "launched"), request("Red", "denied")], null],
    [[request("Blue", "failed", "2026-03-05T08:59:59")], null],
  ];
  for (const [requests, words] of cases) expect(untakenIn(session, requests)).toBe(words);
  expect(untakenIn({ ...session, status: "running" }, [request("Blue", "expired")])).toBeNull();
});

test("what the user writes back reaches the agent in a new terminal, or nothing changes", async () => {
  vi.useRealTimers();
  const computer = agentsComputer();
  // Which are looked up before the agent gets its access.
  const modelSettings = { agent: "codex", model: "gpt-small", effort: null, speed: null } as const;
  const { id: taskId, key } = await store.createTask({ title: "Task", status: "done", modelSettings });
  const { id } = await store.createSession({
    taskId,
    agent: "codex",
    status: "finished",
    cliSessionId: "old",
  });
  await store.addSessionEvent(id, "finished", "It's there");
  // The agent handed its work back without waiting for the answer.
  const expiresAt = new Date(Date.now() + 60_000).toISOString();
  const question = { kind: "question", text: "Red?", expiresAt, remoteOk: false } as const;
  const ask = await store.createAsk({ ...question, sessionId: id });
  const before = await store.getSession(id);
  const path = process.env.PATH;
  vi.stubEnv("PATH", computer.folder);
  expect(await requestChanges(id, " More ")).toMatchObject({ ok: false });
  expect(await store.getSession(id)).toEqual(before);
  expect(await store.latestSessionReport(id)).toBeNull();

  vi.stubEnv("PATH", path);
  expect(await requestChanges(id, " \n")).toEqual({ ok: false, error: "Write what should change" });
  const answers = `My answers to your questions:\n${"Yes, ".repeat(40)}`;
  const sent = Promise.all([requestChanges(id, answers), requestChanges(id, "Again")]);
  await vi.waitFor(async () => expect(await store.getSession(id)).toMatchObject({ status: "running" }));
  // As a planner that has just started does.
  updateDevice({ cutOff: { local: [id] } });
  processWide("plans-looked-through", () => new Set()).clear();
  await Promise.all([closeCutOff(), endLeftOver()]);
  expect(await sent).toMatchObject([
    {
      ok: true,
      message: "Sent to Codex in a new terminal",
      session: { status: "running", cliSessionId: null },
    },
    { ok: false, error: "The agent hasn't handed this task back yet" },
  ]);
  expect(await store.getAsk(ask.id)).toMatchObject({ status: "withdrawn" });
  expect((await store.latestSessionReport(id))?.changes).toBe(answers.trim());
  expect(await store.getTask(taskId)).toMatchObject({ status: "progress" });
  const [, event] = await computer.events(id);
  expect(event).toBe(`changes_requested: You answered its questions: ${"Yes, ".repeat(28).trim()}…`);
  const prompt = `Tavrenly task ${key}, session ${id}: the user reviewed your work and wrote back.`;
  const startedWith = () => computer.started("codex").map(({ args }) => args.at(-1));
  await vi.waitFor(() => expect(startedWith()).toContainEqual(expect.stringContaining(prompt)), 30_000);
});
