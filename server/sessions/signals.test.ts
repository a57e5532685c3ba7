import { expect, test } from "vitest";
import { attentionOf } from "../domain/attention.ts";
import type { EventKind } from "../domain/types.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { awaitConnection, noteAgentActivity, noteClient } from "./signals.ts";

async function newSession() {
  const { id: taskId } = await store.createTask({ title: "Task" });
  return (await store.createSession({ taskId, agent: "codex" })).id;
}

test("the program that an agent runs in is kept once, until it changes", async () => {
  freshStart();
  const id = await newSession();
  await noteClient(id, "claude-code", "2.1.0");
  await noteClient(id, "claude-code", "2.1.0");
  await noteClient(id, { name: "none" }, 5);
  await noteClient(id, " claude-code\n", undefined);
  expect((await store.sessionEvents(id)).map(({ text }) => text)).toEqual([
    "Connected from claude-code 2.1.0",
    "Connected from claude-code",
  ]);
  for (let at = 0; at < 50; at++) await noteClient(id, `client ${at}`, "1");
  expect(await store.sessionEvents(id)).toHaveLength(20);
});

test("an agent that is resumed waits as soon as it connects, if it knows its task", async () => {
  freshStart();
  const id = await newSession();
  const kinds: EventKind[] = [];
  /** It connects before its launch has told what it is for, and uses a tool. */
  const connected = async (kind: EventKind, text: string, then: EventKind[] = []) => {
    let used = Promise.resolve();
    await awaitConnection(id, async () => {
      await noteClient(id, "codex", "1.0");
      if (kind === "changes_requested") used = noteAgentActivity(id);
      await store.addSessionEvent(id, kind, text);
    });
    await used;
    kinds.push(kind, ...then);
    await expect.poll(async () => (await store.sessionEvents(id)).map((event) => event.kind)).toEqual(kinds);
  };
  await connected("started", "Opened", ["connected"]);
  await connected("picked_up", "Read");
  await connected("resumed", "Reopened in a terminal", ["waiting"]);
  await connected("changes_requested", "Blue");
  await expect(awaitConnection(id, () => Promise.reject(new Error("No terminal")))).rejects.toThrow();
  await noteClient(id, "codex", "1.0");
});

test("an agent at work no longer waits for the user, but its question does", async () => {
  freshStart();
  const id = await newSession();
  const after = async (kind: EventKind) => {
    await store.addSessionEvent(id, kind, "Text");
    await Promise.all([noteAgentActivity(id), noteAgentActivity(id)]);
    const events = await store.sessionEvents(id);
    return [events.length, events.at(-1)?.text, attentionOf(events)?.kind];
  };
  expect(await after("picked_up")).toEqual([1, "Text", undefined]);
  expect(await after("waiting")).toEqual([3, "Codex is working again", undefined]);
  expect(await after("question")).toEqual([4, "Text", "question"]);

  const ask = (text: string, life: number) => {
    const expiresAt = new Date(Date.now() + life).toISOString();
    return store.createAsk({ sessionId: id, kind: "question", text, expiresAt });
  };
  await ask("Text", 0);
  expect(await after("question")).toEqual([6, "Codex is working again", undefined]);
  // Its user has been told of that already.
  await ask("Blue?", 60_000);
  expect(await after("permission")).toEqual([8, "Codex is working again", undefined]);
});
