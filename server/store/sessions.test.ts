import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { onBothStores } from "./both-stores.testing.ts";
import { store } from "./facade.ts";

afterEach(() => {
  vi.useRealTimers();
});

onBothStores((_plan, inAccount) => {
  let taskId: number;
  beforeEach(async () => {
    taskId = (await store.createTask({ title: "Task" })).id;
  });

  describe("sessions", () => {
    test("are listed newest first, those of one moment by their id", async () => {
      const start = async (startedAt: string) =>
        (await store.createSession({ taskId, agent: "claude", startedAt })).id;
      const old = await start("2026-03-01T09:00:00");
      const recent = [await start("2026-03-05T09:00:00"), await start("2026-03-05T09:00:00")].sort();
      const ids = async (filter?: Parameters<typeof store.listSessions>[0]) =>
        (await store.listSessions(filter)).map((session) => session.id);
      expect(await ids()).toEqual([...recent, old]);
      expect((await store.latestSession(taskId))?.id).toBe(recent[0]);

      await store.updateSession(old, { status: "finished" });
      expect(await ids({ taskId, status: ["finished", "done"] })).toEqual([old]);
      expect(await ids({ taskIds: [0, taskId] })).toEqual([...recent, old]);
      for (const filter of [
        { taskId: 0 },
        { taskIds: [0] },
        { taskIds: [] },
        { status: [] },
        { agent: "codex" as const },
        { surface: "cloud" as const },
        { deviceId: "other" },
      ]) {
        expect(await ids(filter)).toEqual([]);
      }
    });

    test("start with what is known and keep what a change doesn't name", async () => {
      const input = { taskId, agent: "codex", folder: "/code", cliSessionId: "cli" } as const;
      const session = await store.createSession(input);
      expect(session).toMatchObject({
        ...input,
        id: expect.stringMatching(/^[0-9a-f]{16}$/),
        surface: "terminal",
        status: "starting",
        startedAt: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d$/),
        usage: null,
      });
      const usage = {
        conversations: {},
        costUsd: 1.5,
        activeSeconds: 60,
        models: ["m"],
        at: "2026-03-06T09:00:00Z",
      };
      const { id } = session;
      await store.updateSession(id, { url: "https://example.com/s", usage });
      await store.updateSession(id, { url: "http://example.com/s", cliSessionId: null, status: "running" });
      const changed = { url: "https://example.com/s", usage, cliSessionId: null, status: "running" };
      expect(await store.getSession(id)).toEqual({ ...session, ...changed });
      await store.updateSession(id, { url: null, usage: null });
      expect(await store.getSession(id)).toMatchObject({ url: null, usage: null });
    });

    test("have their events in order, whatever the clock says", async () => {
      vi.useFakeTimers({ now: new Date("2026-03-06T10:00:00"), toFake: ["Date"] });
      const one = (await store.createSession({ taskId, agent: "claude" })).id;
      const two = (await store.createSession({ taskId, agent: "claude" })).id;
      await store.addSessionEvent(one, "started");
      await store.addSessionEvent(one, "done", "Marked done");
      vi.setSystemTime(new Date("2026-03-06T09:30:00"));
      await store.addSessionEvent(one, "done");
      const events = await store.sessionEvents(one);
      expect(events.map(({ at, kind, text }) => [at, kind, text])).toEqual([
        ["2026-03-06T10:00:00", "started", ""],
        ["2026-03-06T10:00:00", "done", "Marked done"],
        ["2026-03-06T09:30:00", "done", ""],
      ]);
      expect(await store.sessionEventsFor([one, two])).toEqual({ [one]: events, [two]: [] });
      expect(await store.doneTimes()).toEqual(new Map([[one, "2026-03-06T09:30:00"]]));
      await store.addSessionEvent(two, "attached");
      expect(await store.attachedSessions()).toEqual([two]);
      await expect(store.addSessionEvent("0000000000000000", "started")).rejects.toThrow(/foreign key/i);
    });
  });

  describe("an ask", () => {
    const refusal = "This was answered already, or the agent stopped waiting for it.";
    const ask = async (expires = 60_000) => {
      const { id: sessionId } = await store.createSession({ taskId, agent: "claude" });
      const expiresAt = new Date(Date.now() + expires).toISOString();
      const asked = { kind: "permission", tool: "Bash", text: "Run it?", expiresAt, remoteOk: true } as const;
      return store.createAsk({ sessionId, ...asked });
    };

    test("keeps its first answer", async () => {
      const { id, ...asked } = await ask();
      expect(asked).toMatchObject({
        kind: "permission",
        status: "pending",
        remoteOk: inAccount,
        answer: null,
      });
      const answered = await store.answerAsk(id, "yes");
      expect(answered).toMatchObject({ status: "answered", answer: "yes", answeredVia: "computer" });
      await expect(store.answerAsk(id, "no")).rejects.toThrow(refusal);
      expect(await store.getAsk(id)).toEqual(answered);
    });

    test("takes no answer once the agent has stopped waiting", async () => {
      const { id, sessionId } = await ask(-1);
      await expect(store.answerAsk(id, "late")).rejects.toThrow(refusal);
      expect(await store.listAsks({ sessionIds: [sessionId], status: ["pending"] })).toHaveLength(1);
      expect(await store.listAsks({ sessionIds: [sessionId], kind: "question" })).toEqual([]);
      await store.settleAsk(id, "expired");
      expect(await store.getAsk(id)).toMatchObject({ status: "expired", answer: null, answeredVia: null });
      expect(await store.listAsks({ status: ["pending"] })).toEqual([]);
      expect(await store.listAsks({ sessionIds: [] })).toEqual([]);
    });
  });
});
