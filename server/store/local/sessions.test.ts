import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { freshStart } from "../fresh-start.testing.ts";
import { resetLocal } from "./copies.ts";
import {
  addSessionEvent,
  answerAsk,
  createAsk,
  createSession,
  doneTimes,
  getAsk,
  getSession,
  latestSession,
  listAsks,
  listSessions,
  sessionEvents,
  sessionEventsFor,
  settleAsk,
  updateSession,
} from "./sessions.ts";
import { createTask } from "./tasks.ts";

let taskId: number;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date("2026-03-06T10:00:00"), toFake: ["Date"] });
  freshStart();
  taskId = createTask({ title: "Task" }).id;
});

afterEach(() => {
  vi.useRealTimers();
});

describe("sessions", () => {
  test("are listed newest first, those of one moment by their id", () => {
    const start = (startedAt: string) => createSession({ taskId, agent: "claude", startedAt }).id;
    const old = start("2026-03-01T09:00:00");
    const recent = [start("2026-03-05T09:00:00"), start("2026-03-05T09:00:00")].sort();
    expect(listSessions().map((session) => session.id)).toEqual([...recent, old]);
    expect(latestSession(taskId)?.id).toBe(recent[0]);

    updateSession(old, { status: "finished" });
    expect(listSessions({ taskId, status: ["finished", "done"] }).map((session) => session.id)).toEqual([
      old,
    ]);
    for (const filter of [
      { taskId: 0 },
      { status: [] },
      { agent: "codex" as const },
      { deviceId: "other" },
    ]) {
      expect(listSessions(filter)).toEqual([]);
    }
  });

  test("start with what is known and keep what a change doesn't name", () => {
    const session = createSession({ taskId, agent: "codex", folder: "/code", cliSessionId: "cli" });
    expect(session).toMatchObject({
      id: expect.stringMatching(/^[0-9a-f]{16}$/),
      surface: "terminal",
      status: "starting",
      startedAt: "2026-03-06T10:00:00",
      usage: null,
    });
    const usage = {
      conversations: {},
      costUsd: 1.5,
      activeSeconds: 60,
      models: ["m"],
      at: "2026-03-06T09:00:00Z",
    };
    updateSession(session.id, { url: "https://example.com/s", usage });
    updateSession(session.id, { url: "http://example.com/s", cliSessionId: null, status: "running" });
    expect(getSession(session.id)).toEqual({
      ...session,
      url: "https://example.com/s",
      usage,
      cliSessionId: null,
      status: "running",
    });
    updateSession(session.id, { url: null, usage: null });
    expect(getSession(session.id)).toMatchObject({ url: null, usage: null });
  });

  test("have their events in order", () => {
    const [one, two] = [1, 2].map(() => createSession({ taskId, agent: "claude" }).id) as [string, string];
    addSessionEvent(one, "started");
    addSessionEvent(one, "done", "Marked done");
    vi.setSystemTime(new Date("2026-03-06T11:00:00"));
    addSessionEvent(one, "done");
    expect(sessionEvents(one).map(({ at, kind, text }) => [at, kind, text])).toEqual([
      ["2026-03-06T10:00:00", "started", ""],
      ["2026-03-06T10:00:00", "done", "Marked done"],
      ["2026-03-06T11:00:00", "done", ""],
    ]);
    expect(sessionEventsFor([one, two])).toEqual({ [one]: sessionEvents(one), [two]: [] });
    expect(doneTimes()).toEqual(new Map([[one, "2026-03-06T11:00:00"]]));
    expect(() => addSessionEvent("0000000000000000", "started")).toThrow("FOREIGN KEY");

    // Events count from 1 again in a new plan.
    resetLocal("empty");
    const later = createSession({ taskId: createTask({ title: "Task" }).id, agent: "claude" }).id;
    addSessionEvent(later, "started");
    expect(sessionEvents(later)).toMatchObject([{ id: 1, kind: "started" }]);
  });
});

describe("an ask", () => {
  const refusal = "This was answered already, or the agent stopped waiting for it.";
  const ask = () => {
    const sessionId = createSession({ taskId, agent: "claude" }).id;
    const expiresAt = new Date(Date.now() + 1000).toISOString();
    return createAsk({
      sessionId,
      kind: "permission",
      tool: "Bash",
      text: "Run it?",
      expiresAt,
      remoteOk: true,
    });
  };

  test("keeps its first answer", () => {
    const { id, ...asked } = ask();
    expect(asked).toMatchObject({ status: "pending", remoteOk: false, askedAt: new Date().toISOString() });
    const answered = answerAsk(id, "yes");
    expect(answered).toMatchObject({ status: "answered", answer: "yes", answeredVia: "computer" });
    expect(() => answerAsk(id, "no")).toThrow(refusal);
    settleAsk(id, "withdrawn");
    expect(getAsk(id)).toEqual(answered);
  });

  test("takes no answer once the agent has stopped waiting", () => {
    const { id, sessionId } = ask();
    vi.setSystemTime(Date.now() + 1000);
    expect(() => answerAsk(id, "late")).toThrow(refusal);
    expect(listAsks({ sessionIds: [sessionId], status: ["pending"] })).toHaveLength(1);
    settleAsk(id, "expired");
    expect(getAsk(id)).toMatchObject({ status: "expired", answer: null, answeredVia: null });
    expect(listAsks({ status: ["pending"] })).toEqual([]);
    expect(listAsks({ sessionIds: [] })).toEqual([]);
  });
});
