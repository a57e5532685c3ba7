import { join } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { Surface } from "../domain/types.ts";
import type { SessionInput } from "../store/contract.ts";
import { store } from "../store/facade.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import { resumeSession } from "./resume.ts";

const CONVERSATION = "01234567-89ab-4cde-8f01-23456789abcd";

let computer: ReturnType<typeof agentsComputer>;
beforeEach(() => {
  computer = agentsComputer();
});

async function newSession(input: Partial<SessionInput> = {}) {
  const task = await store.createTask({ title: "Task" });
  return store.createSession({ taskId: task.id, agent: "codex", status: "closed", ...input });
}

test("a session goes on in the folder of its conversation, without that in its task's", async () => {
  const folder = join(computer.write("code/README.md", ""), "..");
  const start = { type: "session_meta", payload: { id: CONVERSATION, cwd: folder } };
  const rollout = computer.write(`codex/sessions/2026/03/05/rollout-1-${CONVERSATION}.jsonl`, start);
  const { id, taskId } = await newSession({ cliSessionId: CONVERSATION });
  expect(await resumeSession(id)).toMatchObject({
    ok: true,
    message: "Reopened in a terminal. If its earlier terminal is still open, go on there, or close it first.",
    session: { status: "running", endedAt: null, cliSessionId: CONVERSATION, folder },
  });
  const resumed = await computer.start("codex");
  expect([resumed.folder, ...resumed.args.slice(-2)]).toEqual([folder, "resume", CONVERSATION]);
  expect(await computer.events(id)).toEqual(["resumed: Reopened in a terminal"]);

  computer.write(rollout.slice(computer.folder.length), { ...start, payload: { id: "other", cwd: folder } });
  await store.addSessionEvent(id, "ended", "Codex ended its session");
  expect(await resumeSession(id, null, true)).toMatchObject({ message: "Reopened in a new terminal" });
  const { key, status } = (await store.getTask(taskId))!;
  expect(status).toBe("progress");
  expect((await computer.start("codex", 2)).folder).toBe(
    join(computer.folder, "workspaces", key.toLowerCase()),
  );
});

test("an agent whose terminal never let it begin starts on the task anew", async () => {
  const { id } = await newSession({ agent: "claude", status: "failed", cliSessionId: CONVERSATION });
  const resumed = await resumeSession(id);
  if (!resumed.ok) throw new Error(resumed.error);
  const { cliSessionId } = resumed.session;
  expect(cliSessionId).not.toBe(CONVERSATION);
  const { args } = await computer.start("claude");
  expect(args.slice(args.indexOf("--session-id"))).toEqual([
    "--session-id",
    cliSessionId,
    "-n",
    expect.stringContaining("Task"),
    expect.stringContaining(`session ${id}. Call the tavrenly MCP tool start_task`),
  ]);

  await store.addSessionEvent(id, "picked_up", "Claude Code read the task over MCP");
  await resumeSession(id, null, true);
  expect((await computer.start("claude", 2)).args.slice(-2)).toEqual(["--resume", cliSessionId]);
});

test("a conversation that Codex still has open is opened in no second terminal", async () => {
  const file = computer.write(`codex/thread-writer-locks/${CONVERSATION}.lock`, "");
  const { id } = await newSession({ status: "running", cliSessionId: CONVERSATION });
  const lock = new Database(file);
  lock.exec("BEGIN EXCLUSIVE");
  expect(await resumeSession(id, null, true)).toEqual({
    ok: false,
    error: "Codex still has this conversation open. Go on in its terminal, or close that first.",
  });
  lock.close();
  expect(await resumeSession(id, null, true)).toMatchObject({ message: "Reopened in a new terminal" });
});

test("a conversation of Claude Code isn't taken from its background, but opens beside another terminal", async () => {
  const given = { pid: process.pid, startedAt: 1, sessionId: CONVERSATION, kind: "background" };
  computer.write("claude/sessions/1.json", given);
  const { id } = await newSession({ agent: "claude", status: "running", cliSessionId: CONVERSATION });
  expect(await resumeSession(id, null, true)).toEqual({
    ok: false,
    error:
      "Claude Code has this conversation in the background. Open it there with the command claude agents.",
  });
  // In a terminal it can be closed.
  computer.write("claude/sessions/1.json", { ...given, kind: "interactive" });
  expect(await resumeSession(id, null, true)).toMatchObject({
    ok: true,
    message:
      "Reopened in a new terminal. If its earlier terminal is still open, go on there, or close it first.",
  });
});

test("work goes on in a new conversation when Claude Code has deleted the old one, unless it was handed back", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-03-05T10:00:00") });
  onTestFinished(() => void vi.useRealTimers());
  const given = { agent: "claude", cliSessionId: CONVERSATION } as const;
  const [open, back] = [await newSession(given), await newSession({ ...given, status: "finished" })];
  for (const { id } of [open, back]) await store.addSessionEvent(id, "picked_up", "Read");
  vi.setSystemTime(new Date("2026-04-03T10:00:00"));
  expect(await resumeSession(open.id)).toMatchObject({ session: { cliSessionId: CONVERSATION } });
  vi.setSystemTime(new Date("2026-04-04T12:00:00"));
  expect(await resumeSession(open.id, null, true)).toMatchObject({
    session: { cliSessionId: expect.not.stringMatching(CONVERSATION) },
  });
  expect(await resumeSession(back.id)).toEqual({
    ok: false,
    error: "Claude Code has deleted this conversation.",
  });
});

test("a session that can't go on there stays as it was", async () => {
  const cases: [Partial<SessionInput>, target: Surface | null, reopen: boolean, error: string][] = [
    [{}, "cloud", false, "A session can't move into the cloud. Start a new one there instead."],
    [{ status: "running" }, null, false, "That session is still running in its terminal."],
    [{}, "desktop", true, "Only a session in a terminal reopens in a new one."],
    [{ surface: "desktop" }, null, true, "Only a session in a terminal reopens in a new one."],
  ];
  for (const [input, target, reopen, error] of cases) {
    const { id } = await newSession(input);
    expect(await resumeSession(id, target, reopen)).toEqual({
      ok: false,
      error: expect.stringContaining(error),
    });
  }
  expect(await resumeSession("../../secret")).toEqual({ ok: false, error: "Session not found" });

  const session = await newSession({ agent: "claude", cliSessionId: CONVERSATION });
  await store.updateSession(session.id, { endedAt: "2026-03-05T10:00:00" });
  const before = await store.getSession(session.id);
  vi.stubEnv("PATH", join(computer.program("bin/claude", "exit"), ".."));
  expect(await resumeSession(session.id)).toEqual({
    ok: false,
    error: "cmd.exe wasn't found on this computer.",
  });
  expect([await store.getSession(session.id), await computer.events(session.id)]).toEqual([before, []]);
});
