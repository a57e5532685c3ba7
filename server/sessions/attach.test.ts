import { beforeEach, expect, test, vi } from "vitest";
import { agentFiles } from "../agents/agent-files.testing.ts";
import { plannerActions as actions } from "../app/actions/index.ts";
import { sessionsPage } from "../app/data/sessions-page.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { checkSessions } from "./health.ts";
import { attachedConversations } from "./outside.ts";
import { noteEnded } from "./signals.ts";

let files: ReturnType<typeof agentFiles>;
beforeEach(() => {
  files = agentFiles();
  freshStart({ folder: files.folder });
});

function conversation(ref: string) {
  const message = { content: "Fix the shop" };
  files.write(`claude/projects/-shop/${ref}.jsonl`, {
    type: "user",
    cwd: "/shop",
    entrypoint: "cli",
    message,
  });
  return {
    computer: "here",
    harness: "claude-cli",
    ref,
    taskId: null,
    title: "",
    projectId: "gone",
  } as const;
}

test("a session begun outside goes on as one of a task, new or old, once", async () => {
  const going = conversation("going");
  const { sessionId = "", ...answer } = await actions.attachSessionAction(going);
  const session = (await store.getSession(sessionId))!;
  const task = (await store.getTask(session.taskId))!;
  expect(answer).toEqual({ ok: true, message: `Attached to ${task.key}`, refresh: true });
  expect(task).toMatchObject({ title: "Fix the shop", status: "progress", agent: "claude", projectId: null });
  expect(session).toMatchObject({ status: "running", surface: "terminal", folder: "/shop" });
  expect((await store.sessionEvents(sessionId)).map(({ kind }) => kind)).toEqual(["attached"]);
  expect(await attachedConversations()).toEqual(new Set(["going"]));

  const refused = async (given: object) =>
    (await actions.attachSessionAction({ ...conversation("second"), ...given })).error;
  expect(await refused(going)).toBe("That session is attached to a task already");
  expect(await refused({ taskId: task.id })).toBe(`${task.key} already has a running session`);
  expect(await refused({ ref: "other" })).toBe("That session isn't there any more");
  expect(await refused({ computer: "laptop" })).toBe("That session isn't there any more");
  const own = await store.createTask({ title: "Call", agent: "human" });
  expect(await refused({ taskId: own.id })).toContain("is marked as yours");
  expect(await store.listSessions()).toHaveLength(1);
});

test("a conversation is free for another task once the user has closed its session", async () => {
  const going = conversation("going");
  const { sessionId: wrong = "" } = await actions.attachSessionAction(going);
  const list = async () => (await sessionsPage(null)).others.flatMap(({ sessions }) => sessions);
  expect(await list()).toEqual([]);
  await actions.closeSessionAction(wrong);
  expect(await list()).toMatchObject([{ ref: "going" }]);

  const { id: taskId } = await store.createTask({ title: "Shop" });
  const { sessionId: right = "" } = await actions.attachSessionAction({ ...going, taskId });
  expect(await store.getSession(right)).toMatchObject({ taskId, cliSessionId: "going", status: "running" });
  // Resumed, it would take the conversation away.
  expect((await store.getSession(wrong))?.cliSessionId).toBeNull();
  expect(await list()).toEqual([]);
  // Its agent has ended: the conversation stays with its task.
  await noteEnded(right, right);
  expect((await actions.attachSessionAction(going)).error).toBe("That session is attached to a task already");
});

test("an attached session waits when its conversation does, and ends with its task", async () => {
  const going = conversation("going");
  const { sessionId = "" } = await actions.attachSessionAction(going);
  const file = "claude/projects/-shop/going.jsonl";
  const says = (...lines: object[]) =>
    files.write(file, lines.map((line) => `${JSON.stringify(line)}\n`).join(""));
  const asked = { type: "user", cwd: "/shop", entrypoint: "cli", message: { content: "Fix the shop" } };
  const done = {
    type: "assistant",
    message: { stop_reason: "end_turn", content: [{ type: "text", text: "Done" }] },
  };
  const kinds = async () => (await store.sessionEvents(sessionId)).map(({ kind }) => kind);

  await checkSessions();
  expect(await kinds()).toEqual(["attached"]);
  says(asked, done);
  await checkSessions();
  await checkSessions();
  expect(await kinds()).toEqual(["attached", "waiting"]);
  says(asked, done, { ...asked, message: { content: "And the door" } });
  await checkSessions();
  expect(await kinds()).toEqual(["attached", "waiting", "working"]);
  // It asks whether it may use a tool, or its terminal was closed: neither is written down.
  vi.setSystemTime(Date.now() + 130_000);
  await checkSessions();
  expect((await kinds()).slice(3)).toEqual(["waiting"]);

  const { taskId } = (await store.getSession(sessionId))!;
  await actions.updateTaskAction(taskId, { status: "done" });
  expect((await store.getSession(sessionId))?.status).toBe("done");
});
