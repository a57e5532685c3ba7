import { utimesSync } from "node:fs";
import Database from "better-sqlite3";
import { beforeEach, expect, test, vi } from "vitest";
import { STARTED_OUTSIDE } from "../domain/attention.ts";
import { momentOf } from "../domain/dates.ts";
import type { Agent, EventKind } from "../domain/types.ts";
import { store } from "../store/facade.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import { checkSessions } from "./health.ts";
import { goesOnWithout } from "./living.ts";
import { attachedConversations } from "./outside.ts";
import { awaitConnection } from "./signals.ts";
import { keepConversation } from "./telemetry.ts";

const START = Date.parse("2026-03-05T10:00:00Z");
const later = (seconds: number) => vi.setSystemTime(START + seconds * 1000);
const conversation = (number: number) => `0f0e0d0c-0b0a-4908-8706-0000000000${number}`;

let computer: ReturnType<typeof agentsComputer>;
beforeEach(() => {
  computer = agentsComputer();
  vi.useFakeTimers({ toFake: ["Date"], now: START });
  return () => vi.useRealTimers();
});

/** A session whose agent was heard and has the conversation of that number. */
async function newSession(agent: Agent, number: number, kinds: EventKind[] = ["picked_up"]) {
  const cliSessionId = conversation(number);
  const { id: taskId, key } = await store.createTask({ title: "Task" });
  const { id } = await store.createSession({ taskId, agent, cliSessionId, status: "running" });
  for (const kind of ["started", ...kinds] as const) await store.addSessionEvent(id, kind, "Text");
  begins(agent, number);
  return { id, key, number };
}

/** A session that the user's own agent began after long work on something else, in such a program. */
async function newOutside(agent: Agent, number: number, program: string) {
  const { id: taskId } = await store.createTask({ title: "Task" });
  const { id } = await store.createSession({ taskId, agent, status: "running" });
  await store.addSessionEvent(id, "started", STARTED_OUTSIDE);
  await store.addSessionEvent(id, "picked_up");
  takesUp(id, agent, number, program);
  return { id };
}

function takesUp(id: string, agent: Agent, number: number, program: string, since = -60): void {
  const text = `The task.\n\nTavrenly session: ${id}\nWork on this task here.`;
  const told =
    agent === "claude"
      ? { type: "user", message: { content: [{ type: "tool_result", content: text }] }, entrypoint: program }
      : { type: "response_item", payload: { type: "custom_tool_call_output", output: text } };
  const [before, after] = [since, 50].map((seconds) => ({ timestamp: new Date(START + seconds * 1000) }));
  begins(agent, number, program, [
    before!,
    { type: "attachment", text: "x".repeat(300_000) },
    told,
    { ...after, type: "event_msg", payload: { type: "task_complete" } },
  ]);
}

function begins(agent: Agent, number: number, originator = "", later: object[] = []): void {
  const id = conversation(number);
  const [file, first] =
    agent === "claude"
      ? [`claude/projects/-shop/${id}.jsonl`, { cwd: "/shop" }]
      : [
          `codex/sessions/2026/03/05/rollout-1-${id}.jsonl`,
          { type: "session_meta", payload: { id, cwd: "/shop", originator } },
        ];
  computer.write(file, [first, ...later].map((line) => `${JSON.stringify(line)}\n`).join(""));
}

/**
 * Has Claude Code list a program as open that was started so many seconds after the start, until it is given the number
 * of one that never ran.
 */
const opens = (number: number, name: string, status = "idle", program = number, pid = process.pid) =>
  computer.write(`claude/sessions/${program}.json`, {
    ...{ pid, startedAt: START + program * 1000, name, status, sessionId: conversation(number) },
  });

const stateOf = async ({ id }: { id: string }) => {
  const session = (await store.getSession(id))!;
  const last = (await store.sessionEvents(id)).at(-1)!;
  return [session.status, Number(session.cliSessionId?.slice(-2) ?? 0), last.kind];
};

/** In seconds after the start. */
const endOf = async ({ id }: { id: string }) =>
  (momentOf((await store.getSession(id))!.endedAt!) - START) / 1000;

test("Claude Code that ended without a word is told of, and followed where it goes on", async () => {
  const [killed, open, cleared, silent, elsewhere] = [
    await newSession("claude", 11),
    await newSession("claude", 12),
    await newSession("claude", 13),
    await newSession("claude", 14, ["setup"]),
    await newSession("claude", 15),
  ];
  const inApp = await newSession("claude", 16);
  await store.addSessionEvent(inApp.id, "resumed", "Opened in the Claude app");
  await store.addSessionEvent(inApp.id, "waiting");
  await store.updateSession(elsewhere.id, { cliSessionId: conversation(99) });
  opens(11, "", "busy", 11, 2 ** 30);
  opens(12, "A name of the user's");
  opens(23, `${cleared.key} Task`);

  later(80);
  await checkSessions();
  expect(await stateOf(killed)).toEqual(["running", 11, "picked_up"]);
  later(91);
  await checkSessions();
  expect(await Promise.all([killed, open, cleared, silent, elsewhere, inApp].map(stateOf))).toEqual([
    ["closed", 11, "ended"],
    ["running", 12, "waiting"],
    ["running", 23, "waiting"],
    ["running", 14, "setup"],
    ["running", 99, "picked_up"],
    ["running", 16, "waiting"],
  ]);
  // No look before had seen it.
  expect(await endOf(killed)).toBe(0);

  // The same program goes on with a conversation that has another name.
  opens(33, "Another name", "idle", 23);
  opens(12, "", "idle", 12, 2 ** 30);
  later(120);
  await checkSessions();
  expect(await stateOf(open)).toEqual(["running", 12, "waiting"]);
  later(152);
  await checkSessions();
  expect([await stateOf(open), await stateOf(cleared)]).toEqual([
    ["closed", 12, "ended"],
    ["running", 33, "waiting"],
  ]);
});

test("Claude Code isn't taken to have ended while its program may go on under another name", async () => {
  const session = await newSession("claude", 11);
  opens(21, "Another name", "idle", 2);
  later(400);
  await checkSessions();
  expect(await stateOf(session)).toEqual(["running", 11, "picked_up"]);
  // What it used names its conversation first.
  await keepConversation(session.id, conversation(21));
  later(500);
  await checkSessions();
  expect(await stateOf(session)).toEqual(["running", 11, "picked_up"]);
  opens(21, "Another name", "idle", 2, 2 ** 30);
  later(600);
  await checkSessions();
  expect(await stateOf(session)).toEqual(["closed", 11, "ended"]);
  // What it used was the last that was heard.
  expect(await endOf(session)).toBe(400);
});

test("the user's own Claude Code is followed where it is found, and has ended once none is open that it may be", async () => {
  const own = await newOutside("claude", 11, "cli");
  const others = [await newOutside("claude", 12, "cli"), await newOutside("claude", 13, "claude-desktop")];
  const delegated = await newOutside("claude", 14, "none");
  computer.write(`claude/projects/-shop/${conversation(14)}/subagents/agent-a660818dd0871c169.jsonl`, {
    content: `Tavrenly session: ${delegated.id}`,
    entrypoint: "cli",
  });
  // Its user has begun another conversation there.
  opens(21, "", "idle", 0);
  // This one was resumed.
  opens(12, "", "idle", 50);
  const launched = await newSession("claude", 15);
  opens(launched.number, "", "idle", -1);
  // Other terminals hold older and newer work.
  begins("claude", 22, "cli", [{ timestamp: new Date(START - 60_000) }]);
  opens(22, "", "idle", -60);
  opens(23, "", "idle", 30);
  later(10);
  await checkSessions();
  // From then on it isn't listed as a conversation without a task.
  expect(await attachedConversations()).toContain(conversation(12));
  later(60);
  await store.addSessionEvent(own.id, "progress", "Half of it");
  later(100);
  await checkSessions();
  expect((await stateOf(own))[0]).toBe("running");
  opens(21, "", "idle", 0, 2 ** 30);
  later(200);
  await checkSessions();
  expect(await Promise.all([own, delegated, ...others].map(stateOf))).toEqual([
    ["closed", 0, "ended"],
    ["closed", 0, "ended"],
    ["running", 0, "waiting"],
    ["running", 0, "picked_up"],
  ]);
  // The look before had seen one that it might be.
  expect(await endOf(own)).toBe(100);

  opens(12, "", "busy", 50);
  later(300);
  await checkSessions();
  expect(await stateOf(others[0]!)).toEqual(["running", 0, "working"]);
  // The same program goes on with another conversation.
  opens(32, "", "idle", 50);
  later(400);
  await checkSessions();
  expect(await stateOf(others[0]!)).toEqual(["running", 0, "waiting"]);
});

test("Claude Code that was sent to the background goes on when its terminal is closed", async () => {
  const { id, key } = await newSession("claude", 11);
  opens(11, `${key} Task`);
  opens(21, `${key} Task`, "busy");
  const goesOn = async (left: string) => goesOnWithout((await store.getSession(id))!, left);
  expect(await goesOn(conversation(11))).toBe(true);
  expect(await stateOf({ id })).toEqual(["running", 21, "picked_up"]);
  expect(await goesOn(conversation(21))).toBe(false);

  // Under a name that the user gave it since.
  opens(21, "Mine", "idle");
  later(1000);
  await checkSessions();
  opens(21, "Mine", "idle", 21, 2 ** 30);
  opens(31, "Mine", "idle");
  later(1100);
  await checkSessions();
  expect(await stateOf({ id })).toEqual(["running", 31, "waiting"]);

  // Under one that it chose itself.
  opens(31, "Mine", "idle", 31, 2 ** 30);
  const startedAt = START + 1_110_000;
  const copy = { startedAt, pid: process.pid, sessionId: conversation(41), name: "Its", kind: "background" };
  computer.write("claude/sessions/41.json", copy);
  later(1200);
  await checkSessions();
  expect(await stateOf({ id })).toEqual(["running", 31, "waiting"]);
  computer.write("claude/sessions/41.json", { ...copy, pid: 2 ** 30 });
  later(1300);
  await checkSessions();
  expect(await stateOf({ id })).toEqual(["closed", 31, "ended"]);
});

test("an agent that is opened again isn't taken for the one that ended before", async () => {
  const session = await newSession("claude", 11);
  // In the terminal before, its user has begun another conversation.
  opens(12, `${session.key} Task`);
  later(700);
  await awaitConnection(session.id, async () => {
    await checkSessions();
    await store.addSessionEvent(session.id, "resumed", "Reopened in a new terminal");
  });
  expect(await stateOf(session)).toEqual(["running", 11, "resumed"]);
  later(800);
  await store.addSessionEvent(session.id, "working");
  await checkSessions();
  expect(await stateOf(session)).toEqual(["closed", 11, "ended"]);
});

test("what Claude Code waits for is learnt from its list where no hook tells", async () => {
  const cases = [
    [["permission"], "busy", "working"],
    [["permission"], "waiting", "permission"],
    [["permission"], "idle", "waiting"],
    [["working"], "shell", "waiting"],
    [["question"], "idle", "question"],
  ] as const;
  const sessions = [];
  for (const [at, [kinds, status]] of cases.entries()) {
    sessions.push(await newSession("claude", 10 + at, [...kinds]));
    opens(10 + at, "", status);
  }
  // The terminal from which the second was resumed is still open.
  opens(11, "", "idle", 1);
  later(91);
  await checkSessions();
  const kinds = (await Promise.all(sessions.map(stateOf))).map(([, , kind]) => kind);
  expect(kinds).toEqual(cases.map(([, , kind]) => kind));
});

/** Codex has the conversation open since so many seconds after the start. */
function lock(number: number, after = 0) {
  const path = computer.write(`codex/thread-writer-locks/${conversation(number)}.lock`, "");
  const file = new Database(path);
  file.exec("BEGIN EXCLUSIVE");
  const since = START / 1000 + after;
  utimesSync(path, since, since);
  return file;
}

test("the user's own Codex is followed to the conversation in which it takes its task up again", async () => {
  const own = await newOutside("codex", 11, "codex-tui");
  const first = lock(11);
  later(200);
  await checkSessions();
  expect(await attachedConversations()).toContain(conversation(11));
  first.close();
  lock(12, 210);
  takesUp(own.id, "codex", 12, "codex-tui", 210);
  later(220);
  await store.addSessionEvent(own.id, "picked_up");
  later(300);
  await checkSessions();
  expect(await attachedConversations()).toContain(conversation(12));
});

test("Codex has ended once nothing locks its conversation", async () => {
  const [open, killed, left, old] = [
    await newSession("codex", 11),
    await newSession("codex", 12),
    await newSession("codex", 13),
    await newSession("codex", 14),
  ];
  const own = await newOutside("codex", 16, "codex-tui");
  const asking = await newOutside("codex", 18, "codex-tui");
  await store.updateSession(old.id, { status: "closed" });
  const states = async (seconds: number) => {
    later(seconds);
    await checkSessions();
    return (await Promise.all([open, killed, left, own].map(stateOf))).map(([status]) => status);
  };
  // Earlier versions lock nothing.
  expect(await states(100)).toEqual(["running", "running", "running", "running"]);
  begins("codex", 17, "codex-tui", [{ timestamp: new Date(START - 60_000) }]);
  const locks = [lock(11), lock(12), lock(24, 150), lock(14, 150), lock(17, -60), lock(18, -60)];
  locks[1]!.close();
  expect(await states(200)).toEqual(["running", "closed", "running", "running"]);
  expect(await stateOf(asking)).toEqual(["running", 0, "waiting"]);
  // The look before couldn't see it.
  expect(await endOf(killed)).toBe(0);
  // Its user may have gone on with that one, which has a first message now, until it turns out to be another session's.
  begins("codex", 24);
  expect(await states(300)).toEqual(["running", "closed", "running", "running"]);
  // The user's own one can't be that either.
  await newSession("codex", 24);
  // Nor does an earlier session's conversation tell who has picked it.
  expect(await states(400)).toEqual(["running", "closed", "running", "closed"]);
  locks[3]!.close();
  expect(await states(500)).toEqual(["running", "closed", "closed", "closed"]);

  // One that was just resumed waits silently with its conversation, and nobody else has it.
  const gone = await newSession("codex", 15);
  later(600);
  await store.addSessionEvent(old.id, "resumed", "Reopened in a terminal");
  locks.push(lock(14, 603));
  await states(700);
  expect(await stateOf(gone)).toEqual(["closed", 15, "ended"]);
  locks[0]!.close();
  expect(await states(800)).toEqual(["closed", "closed", "closed", "closed"]);
  expect(await endOf(open)).toBe(700);
});
