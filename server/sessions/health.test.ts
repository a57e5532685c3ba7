import { utimesSync } from "node:fs";
import { beforeEach, expect, test, vi } from "vitest";
import { agentFiles } from "../agents/agent-files.testing.ts";
import type { Session } from "../domain/types.ts";
import type { SessionInput } from "../store/contract.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { openAsk } from "./asks.ts";
import { checkSessions } from "./health.ts";

const START = Date.parse("2026-03-05T10:00:00Z");
const CONVERSATION = "0f0e0d0c-0b0a-4908-8706-050403020100";
let files: ReturnType<typeof agentFiles>;

beforeEach(() => {
  files = agentFiles();
  freshStart({ folder: files.folder });
  vi.useFakeTimers({ toFake: ["Date"], now: START });
  return () => vi.useRealTimers();
});

const after = (seconds: number) => vi.setSystemTime(START + seconds * 1000);
const isoAfter = (seconds: number) => new Date(START + seconds * 1000).toISOString();

async function newSession(input: Omit<SessionInput, "taskId">) {
  const { id: taskId, key } = await store.createTask({ title: "Task" });
  const { id } = await store.createSession({ taskId, ...input });
  return { id, opening: `Task title: Task. Tavrenly task ${key}, session ${id}. Call start_task` };
}

/** The kinds of events that a check at that time adds. */
async function found(id: string, seconds: number): Promise<string[]> {
  after(seconds);
  const before = (await store.sessionEvents(id)).length;
  await checkSessions();
  return (await store.sessionEvents(id)).slice(before).map(({ kind }) => kind);
}

/** Writes a transcript of Codex: its start, the first message and how its turns went. */
function transcript(
  conversation: string,
  message: string,
  turns: [at: number, payload: object][],
  start = { source: "vscode", originator: "codex-tui" },
) {
  const lines = [
    [0, "session_meta", { id: conversation, ...start }],
    [1, "response_item", { type: "message", role: "user", content: [{ type: "input_text", text: message }] }],
    ...turns.map(([at, payload]) => [at, "event_msg", payload] as const),
  ] as const;
  const text = lines.map(([at, type, payload]) => JSON.stringify({ timestamp: isoAfter(at), type, payload }));
  const file = `codex/sessions/2026/03/05/rollout-2026-03-05T10-00-00-${conversation}.jsonl`;
  const changed = new Date(START + 1000);
  utimesSync(files.write(file, `${text.join("\n")}\n{"cut`), changed, changed);
}

test("an agent that doesn't check in is told of once after each start", async () => {
  const { id } = await newSession({ agent: "claude" });
  expect([await found(id, 89), await found(id, 90), await found(id, 300)]).toEqual([[], ["setup"], []]);
  await store.addSessionEvent(id, "resumed", "Reopened in a new terminal");
  after(350);
  await store.addSessionEvent(id, "working");
  expect([await found(id, 439), await found(id, 440)]).toEqual([[], ["setup"]]);
  await store.addSessionEvent(id, "picked_up");
  expect(await found(id, 900)).toEqual([]);
});

test("the first message of an app is asked for once, and sessions elsewhere are left alone", async () => {
  const inApp = await newSession({ agent: "codex", surface: "desktop" });
  const inCloud = await newSession({ agent: "codex", surface: "cloud" });
  expect([await found(inApp.id, 10), await found(inApp.id, 500), await found(inCloud.id, 900)]).toEqual([
    ["send_prompt"],
    [],
    [],
  ]);
});

test("how Codex's turns went is taken from its transcript, which its first message leads to", async () => {
  const { id, opening } = await newSession({ agent: "codex" });
  const overloaded = { codex_error_info: "server_overloaded", message: "Later" };
  const turns: [at: number, payload: object][] = [];
  const goesOn = async (at: number, payload: object) => {
    turns.push([at, payload]);
    transcript(CONVERSATION, opening, turns);
    return found(id, at + 5);
  };
  expect(await goesOn(10, { type: "task_started", thread_id: CONVERSATION })).toEqual([]);
  expect((await store.getSession(id))?.cliSessionId).toBe(CONVERSATION);
  expect(await found(id, 95)).toEqual([]);
  await store.addSessionEvent(id, "picked_up");
  expect(await goesOn(100, { type: "task_complete", error: null })).toEqual(["waiting"]);
  expect(await goesOn(110, { type: "turn_aborted" })).toEqual([]);
  expect(await goesOn(120, { type: "task_started" })).toEqual(["working"]);
  expect(await goesOn(130, { type: "task_complete", thread_id: "another", error: "no" })).toEqual([]);
  expect(await goesOn(140, { type: "task_complete", error: overloaded })).toEqual(["capacity"]);
  expect(await found(id, 150)).toEqual([]);

  // Its hook told of the stop before the transcript was read.
  await store.addSessionEvent(id, "working");
  after(163);
  await store.addSessionEvent(id, "waiting");
  expect(await goesOn(160, { type: "task_complete", error: "broken" })).toEqual(["error"]);
  after(173);
  await store.addSessionEvent(id, "progress");
  expect(await goesOn(170, { type: "task_complete", error: overloaded })).toEqual([]);

  // What a turn asks at once still waits, and a turn that fails at once has failed.
  after(200);
  await store.addSessionEvent(id, "permission");
  expect(await goesOn(200.4, { type: "task_started" })).toEqual([]);
  after(211);
  await store.addSessionEvent(id, "working");
  expect(await goesOn(210.6, { type: "task_complete", error: overloaded })).toEqual(["capacity"]);
});

test("what no hook tells of an agent's terminal is read from the agent's own files", async () => {
  const claude = await newSession({ agent: "claude", cliSessionId: CONVERSATION });
  const codex = await newSession({ agent: "codex" });
  await store.addSessionEvent(claude.id, "picked_up");
  const asks = async (seconds: number, text: string) => {
    after(seconds);
    return (await openAsk({ id: claude.id } as Session, "permission", text, "Bash", 600_000))!.id;
  };
  const entries: string[] = [];
  const goesOn = (seconds: number, type: string, entry: object) => {
    entries.push(JSON.stringify({ type, timestamp: isoAfter(seconds), ...entry }));
    files.write(`claude/projects/p/${CONVERSATION}.jsonl`, entries.join("\n"));
    return found(claude.id, seconds + 5);
  };
  const said = (text: string) => ({ message: { content: [{ type: "text", text }] } });

  const allowed = await asks(10, "Bash: npm test");
  expect(await goesOn(10, "assistant", { message: { stop_reason: "tool_use" } })).toEqual([]);
  const started = { name: "Bash", input: { command: "npm test" } };
  expect(await goesOn(20, "call-started", started)).toEqual(["working"]);
  expect(await store.getAsk(allowed)).toMatchObject({ status: "withdrawn" });
  // One that was asked later is still open.
  const refused = await asks(30, "Bash: rm -r old");
  expect(await found(claude.id, 35)).toEqual([]);
  expect(await goesOn(40, "user", said("[Request interrupted by user for tool use]"))).toEqual(["waiting"]);
  expect(await store.getAsk(refused)).toMatchObject({ status: "withdrawn" });
  after(50);
  await store.addSessionEvent(claude.id, "working");
  expect(await found(claude.id, 55)).toEqual([]);
  // Agents in its background have it go on by itself.
  const end = { subtype: "turn_duration" };
  expect(await goesOn(56, "system", { ...end, pendingBackgroundAgentCount: 1 })).toEqual([]);
  expect(await goesOn(62, "system", end)).toEqual(["waiting"]);

  after(70);
  await store.addSessionEvent(codex.id, "permission");
  transcript(CONVERSATION, codex.opening, [[80, { type: "turn_aborted" }]]);
  expect([await found(codex.id, 85), await found(codex.id, 95)]).toEqual([["waiting"], []]);
  // It stopped while its question was open, which was answered before anybody looked.
  after(100);
  await store.addSessionEvent(codex.id, "question");
  transcript(CONVERSATION, codex.opening, [[110, { type: "turn_aborted" }]]);
  after(112);
  await store.addSessionEvent(codex.id, "answered");
  expect([await found(codex.id, 115), await found(codex.id, 125)]).toEqual([["waiting"], []]);
});

test("a transcript that may be another session's says nothing", async () => {
  const other = CONVERSATION.replace("0f", "1f");
  const stopped: [number, object][] = [[10, { type: "task_complete" }]];
  const twice = await newSession({ agent: "codex" });
  transcript(CONVERSATION, twice.opening, stopped, { source: "cli", originator: "codex_cli_rs" });
  transcript(other, twice.opening, stopped);
  expect(await found(twice.id, 20)).toEqual([]);
  transcript(other, twice.opening, stopped, { source: "vscode", originator: "codex_vscode" });
  expect(await found(twice.id, 20)).toEqual(["waiting"]);

  after(60);
  const later = await newSession({ agent: "codex" });
  transcript(other, later.opening, [[70, { type: "task_complete" }]]);
  expect(await found(later.id, 80)).toEqual([]);
});

test("permissions that an earlier server held are left to the terminal, and questions stay", async () => {
  const { id: sessionId } = await newSession({ agent: "claude" });
  const ask = (kind: "permission" | "question") =>
    store.createAsk({ sessionId, kind, text: "Which?", expiresAt: isoAfter(600) });
  const asks = [await ask("permission"), await ask("question")];
  vi.setSystemTime(performance.timeOrigin + 1000);
  asks.push(await ask("permission"));
  await checkSessions();
  const found = await Promise.all(asks.map(({ id }) => store.getAsk(id)));
  expect(found.map((one) => one?.status)).toEqual(["withdrawn", "pending", "pending"]);
});

test("an answer that came from elsewhere between two calls of the agent ends the question", async () => {
  const { id } = await newSession({ agent: "claude", status: "running" });
  await store.addSessionEvent(id, "picked_up");
  const ask = () => openAsk({ id } as Session, "question", "Blue?", null, 60_000);
  await store.answerAsk((await ask())!.id, "Yes");
  expect([await found(id, 10), await found(id, 20)]).toEqual([["answered"], []]);
  await ask();
  expect(await found(id, 30)).toEqual([]);
});
