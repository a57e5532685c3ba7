import { existsSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { agentFiles } from "../../../agents/agent-files.testing.ts";
import { deviceConfig, updateDevice } from "../../../device/config.ts";
import { sessionFolder } from "../../../device/session-files.ts";
import { issueSessionToken } from "../../../device/tokens.ts";
import { openAsk, waitForAnswer } from "../../../sessions/asks.ts";
import { finishTask } from "../../../sessions/lifecycle.ts";
import { attachedConversations } from "../../../sessions/outside.ts";
import { store } from "../../../store/facade.ts";
import { freshStart } from "../../../store/fresh-start.testing.ts";
import { answerAskAction, withdrawAskAction } from "../../actions/sessions.ts";
import { appState } from "../../data/app-state.ts";
import { POST as ended } from "./[id]/ended/route.ts";
import { POST as permission } from "./[id]/permission/route.ts";
import { POST as signal } from "./[id]/signal/route.ts";

const CONVERSATION = "0f0e0d0c-0b0a-4908-8706-050403020100";

/** A session with an agent whose hooks call. */
async function atWork(agent: "claude" | "codex" = "claude") {
  freshStart();
  const { id: taskId } = await store.createTask({ title: "Task" });
  const { id } = await store.createSession({ taskId, agent, cliSessionId: CONVERSATION });
  await store.addSessionEvent(id, "picked_up", "Read");
  const token = issueSessionToken(id, taskId);
  const call = async (
    route: typeof signal,
    query: string,
    body: object | string = {},
    { given = token, stop }: { given?: string; stop?: AbortSignal } = {},
  ) => {
    const request = new Request(`http://127.0.0.1/x?${query}`, {
      method: "POST",
      headers: { authorization: `Bearer ${given}` },
      body: typeof body === "string" ? body : JSON.stringify(body),
      signal: stop ?? null,
    });
    const response = await route(request, { params: Promise.resolve({ id }) });
    return [response.status, await response.text()] as const;
  };
  const events = async () => (await store.sessionEvents(id)).slice(1).map(({ kind, text }) => [kind, text]);
  const asked = () =>
    vi.waitFor(async () => {
      const [ask] = await store.listAsks({ sessionIds: [id], status: ["pending"] });
      if (!ask) throw new Error("Nothing asked yet");
      return ask;
    });
  return { id, call, events, asked };
}

test("an agent's hooks tell once that it waits, and that it goes on", async () => {
  const { call, events } = await atWork();
  const notice = { notification_type: "permission_prompt" };
  for (const [query, body] of [
    ["kind=prompt", "not even JSON"],
    ["kind=stop", { background_tasks: [{ type: "subagent", status: "running" }] }],
    [`kind=notify&cli=${CONVERSATION}`, notice],
    ["kind=notify", notice],
    ["kind=stop", {}],
    ["kind=tool", {}],
    ["kind=tool", {}],
    ["kind=stop", {}],
    ["kind=prompt", {}],
    ["kind=failure", { error: "rate_limit" }],
    ["kind=failure", { error: "rate_limit" }],
    ["kind=notify", { notification_type: "quota_auto_resume_fired" }],
  ] as const) {
    expect(await call(signal, query, body)).toEqual([204, ""]);
  }
  expect(await events()).toEqual([
    ["permission", "Claude Code asks for your permission in its terminal"],
    ["waiting", "Claude Code is waiting for you in its terminal"],
    ["working", "Claude Code is working again"],
    ["waiting", "Claude Code is waiting for you in its terminal"],
    ["working", "Claude Code is working"],
    ["limit", expect.stringContaining("Claude Code stopped at a usage or billing limit.")],
    ["working", "Claude Code is working again"],
  ]);
  expect(await call(signal, "kind=other")).toEqual([400, ""]);
  expect(await call(signal, "kind=stop", {}, { given: "tn_wrong" })).toEqual([204, ""]);
  expect(await events()).toHaveLength(7);
});

test("a session goes on with the conversation that its user began anew", async () => {
  const [next, last] = [CONVERSATION.replace("0f", "1f"), CONVERSATION.replace("0f", "2f")];
  const { id, call } = await atWork();
  await call(permission, `cli=${CONVERSATION}`, { session_id: next, tool_name: "Bash" });
  await call(signal, `kind=notify&cli=${CONVERSATION}`, { session_id: last });
  expect((await store.getSession(id))?.cliSessionId).toBe(last);
  expect(await attachedConversations()).toEqual(new Set([CONVERSATION, next, last]));
});

test("only the turns of its own conversation tell that Codex waits", async () => {
  const { id, call, events } = await atWork("codex");
  await store.updateSession(id, { cliSessionId: null });
  await call(signal, "kind=turn", { "thread-id": CONVERSATION.replace("0f", "1f") });
  await call(signal, "kind=start", { session_id: CONVERSATION });
  await call(signal, "kind=turn", { "thread-id": CONVERSATION.replace("0f", "1f") });
  expect(await events()).toEqual([]);
  await call(signal, "kind=turn", { "thread-id": CONVERSATION });
  // Of the turn's last tool.
  await call(signal, "kind=tool");
  await call(signal, "kind=stop");
  expect(await events()).toEqual([["waiting", "Codex is waiting for you in its terminal"]]);
});

test("a question that only the agent's terminal can take is shown, not asked here", async () => {
  const questions = [{ question: "Which  green?" }, { question: "How much?" }];
  const shown = [["input", "Claude Code asks in its terminal: Which green? How much?"]];
  // Where no answer is taken here, the agent only says that it asks for something.
  const use = { type: "tool_use", name: "AskUserQuestion", input: { questions } };
  const entry = { type: "assistant", message: { content: [use] } };
  agentFiles().write(
    `claude/projects/work/${CONVERSATION}.jsonl`,
    `${JSON.stringify(entry)}\n{"type":"mode"}\n`,
  );
  const quiet = await atWork();
  await quiet.call(signal, "kind=notify", { notification_type: "permission_prompt" });
  expect(await quiet.events()).toEqual(shown);

  const { call, events } = await atWork();
  updateDevice({ remoteAnswers: true });
  expect(await call(permission, "", { tool_name: "AskUserQuestion", tool_input: { questions } })).toEqual([
    204,
    "",
  ]);
  await call(signal, "kind=notify", { notification_type: "permission_prompt" });
  expect(await store.listAsks()).toEqual([]);
  expect(await events()).toEqual(shown);
});

test("a session ends with its agent's program, once, and not when the conversation is cleared", async () => {
  const { id, call, events } = await atWork();
  await call(ended, "", { reason: "clear" });
  expect((await store.getSession(id))?.status).toBe("starting");
  const expiresAt = new Date(Date.now() + 60_000).toISOString();
  const ask = await store.createAsk({ sessionId: id, kind: "question", text: "Which?", expiresAt });
  const files = sessionFolder(id);
  await Promise.all([call(ended, "", { reason: "prompt_input_exit" }), call(ended, "")]);
  expect([existsSync(files), deviceConfig().sessionTokens]).toEqual([false, {}]);
  expect((await store.getAsk(ask.id))?.status).toBe("withdrawn");
  expect(await store.getSession(id)).toMatchObject({ status: "closed", endedAt: expect.any(String) });
  expect(await events()).toEqual([["ended", "Claude Code ended its session"]]);
});

test("a session that was handed back is heard from its resumption to its end, for its permissions alone", async () => {
  const { id, call, events, asked } = await atWork();
  updateDevice({ remoteAnswers: true });
  await finishTask((await store.getSession(id))!.taskId, { by: "agent" });
  const use = { tool_name: "Bash", tool_input: { command: "ls" } };
  expect(await call(permission, "", use)).toEqual([204, ""]);
  expect(await store.listAsks()).toEqual([]);

  await store.addSessionEvent(id, "resumed", "Reopened in a terminal");
  const before = (await events()).length;
  for (const kind of ["prompt", "stop"]) await call(signal, `kind=${kind}`);
  await call(signal, "kind=notify", { notification_type: "idle_prompt" });
  expect(await events()).toHaveLength(before);
  const allowed = call(permission, "", use);
  const ask = await asked();
  expect(await appState()).toMatchObject({
    waiting: [{ id }],
    attention: [{ id, kind: "permission", text: "Bash: ls" }],
    asks: [{ id: ask.id }],
  });
  expect(await answerAskAction(ask.id, "allow")).toMatchObject({ ok: true });
  expect((await allowed)[1]).toContain('"behavior":"allow"');

  // Refused in its terminal.
  const refused = call(permission, "", use);
  await asked();
  await call(signal, "kind=stop");
  expect(await refused).toEqual([204, ""]);
  expect(await appState()).toMatchObject({ waiting: [{ id }], attention: [], asks: [] });

  const files = sessionFolder(id);
  await call(ended, "");
  expect([existsSync(files), deviceConfig().sessionTokens]).toEqual([false, {}]);
  expect((await store.getSession(id))?.status).toBe("finished");
  expect((await events()).at(-1)?.[0]).toBe("ended");
});

test("a conversation that goes on in a new terminal takes its task up again", async () => {
  const { id, call, events } = await atWork();
  await store.addSessionEvent(id, "resumed", "Reopened in a terminal");
  await call(signal, "kind=prompt");
  await call(signal, "kind=prompt");
  expect((await events()).slice(1)).toEqual([["picked_up", "Claude Code is working"]]);

  // One that starts anew has to read what the user wrote.
  await store.addSessionEvent(id, "changes_requested", "Blue");
  await call(signal, "kind=prompt");
  expect((await events()).at(-1)?.[0]).toBe("working");
});

test("the user allows or refuses here what an agent wants to do, or leaves it to the terminal", async () => {
  const { call, events, asked } = await atWork();
  const use = { tool_name: "Bash", tool_input: { command: "# tidy up\nrm  -r old" } };
  expect(await call(permission, "", use)).toEqual([204, ""]);
  // Nobody needs to allow the planner's own tools.
  const own = await call(permission, "", { tool_name: "mcp__tavrenly__start_task" });
  expect(own[1]).toContain('"behavior":"allow"');
  expect(await events()).toEqual([]);

  updateDevice({ remoteAnswers: true });
  const allowed = call(permission, "", use);
  const ask = await asked();
  expect(ask).toMatchObject({ kind: "permission", tool: "Bash", text: "Bash: # tidy up\nrm  -r old" });
  expect(await answerAskAction(ask.id, "yes")).toMatchObject({ ok: false, error: "Allow it or refuse it." });
  expect(await answerAskAction(ask.id, "allow")).toMatchObject({ ok: true });
  expect(JSON.parse((await allowed)[1])).toEqual({
    hookSpecificOutput: { hookEventName: "PermissionRequest", decision: { behavior: "allow" } },
  });
  expect(await answerAskAction(ask.id, "deny")).toMatchObject({
    error: "The agent isn't waiting for this answer any more.",
  });
  expect((await events()).at(-1)).toEqual(["working", "You allowed Claude Code to go on"]);

  const refused = call(permission, "", use);
  await answerAskAction((await asked()).id, "deny");
  expect((await refused)[1]).toContain('"behavior":"deny"');

  const withdrawn = call(permission, "", use);
  expect(await withdrawAskAction((await asked()).id)).toMatchObject({
    message: "Answer it in the agent's terminal.",
  });
  expect(await withdrawn).toEqual([204, ""]);

  // Answered in the terminal: the tool has run.
  const there = call(permission, "", use);
  await asked();
  await call(signal, "kind=tool", { tool_name: "Bash", tool_input: { command: "ls" } });
  expect((await events()).at(-1)?.[0]).toBe("permission");
  await call(signal, "kind=tool", { ...use, tool_response: "a".repeat(100_000) });
  expect((await events()).at(-1)?.[0]).toBe("working");
  expect(await there).toEqual([204, ""]);

  // Of three, one is answered here and one in the terminal: the last one still shows. Refused in the terminal, that one
  // goes with the turn.
  const ls = { tool_name: "Bash", tool_input: { command: "\u202els" } };
  const server = "db".repeat(50);
  const drop = { tool_name: `mcp__${server}__run`, tool_input: { sql: "DROP", description: "Look" } };
  const waiting = [];
  for (const one of [drop, use, ls]) {
    waiting.push(call(permission, "", one));
    await vi.waitFor(async () =>
      expect(await store.listAsks({ status: ["pending"] })).toHaveLength(waiting.length),
    );
  }
  const asks = await store.listAsks({ status: ["pending"] });
  await answerAskAction(asks.find(({ text }) => text === "Bash:  ls")!.id, "allow");
  await waiting[2];
  expect((await events()).at(-1)).toEqual(["permission", "Bash: # tidy up\nrm  -r old"]);
  for (let times = 0; times < 2; times++) await call(signal, "kind=tool", use);
  expect((await events()).slice(-2)).toEqual([
    ["permission", "Bash: # tidy up\nrm  -r old"],
    ["permission", `run (${server.slice(0, 30)}): sql: DROP\ndescription: Look`],
  ]);
  await call(signal, "kind=stop");
  expect(await waiting[0]).toEqual([204, ""]);
  expect((await events()).at(-1)?.[0]).toBe("waiting");

  // An agent in the background asks while another one is done.
  await call(signal, "kind=stop", { background_tasks: [{ type: "subagent", status: "running" }] });
  const asking = call(permission, "", use);
  const { id: open } = await asked();
  await call(signal, "kind=prompt");
  expect((await events()).at(-1)?.[0]).toBe("permission");
  await answerAskAction(open, "allow");
  expect((await asking)[0]).toBe(200);

  const stop = new AbortController();
  const left = call(permission, "", use, { stop: stop.signal });
  const { id } = await asked();
  stop.abort();
  expect(await left).toEqual([204, ""]);
  expect(await store.getAsk(id)).toMatchObject({ status: "withdrawn" });
});

test("a question with which its agent went on isn't told of again with each permission", async () => {
  const { id, call, events, asked } = await atWork();
  updateDevice({ remoteAnswers: true });
  const question = (await openAsk((await store.getSession(id))!, "question", "Blue?", null, 60_000))!;
  const permit = async (command: string) => {
    const allowed = call(permission, "", { tool_name: "Bash", tool_input: { command } });
    await vi.waitFor(async () => expect((await events()).at(-1)).toEqual(["permission", `Bash: ${command}`]));
    await answerAskAction((await asked()).id, "allow");
    await allowed;
    return (await events()).at(-1);
  };
  for (const command of ["ls", "pwd"]) expect(await permit(command)).toEqual(["working", expect.anything()]);

  const answer = waitForAnswer(question, 60_000);
  expect(await permit("id")).toEqual(["question", "Blue?"]);
  // Codex waits for none of its hooks: the tool that it was allowed may be heard after the question.
  await store.addSessionEvent(id, "permission", "Bash: rm");
  await call(signal, "kind=tool");
  expect((await events()).slice(-2)).toEqual([
    ["working", expect.anything()],
    ["question", "Blue?"],
  ]);
  await answerAskAction(question.id, "Yes");
  expect(await answer).toBe("Yes");
});

test("what Codex asks in its terminal is told of where this computer takes no answers", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { call, events } = await atWork("codex");
  await call(permission, "", { tool_name: "mcp__files__read", tool_input: { path: "/a" } });
  // What the turn began with is heard after what it asks.
  await call(signal, "kind=prompt");
  await call(signal, "kind=tool");
  await Promise.all([call(signal, "kind=stop"), call(signal, "kind=turn", { "thread-id": CONVERSATION })]);
  expect(await events()).toEqual([
    ["permission", "read (files): path: /a"],
    ["working", "Codex is working again"],
    ["waiting", "Codex is waiting for you in its terminal"],
  ]);
});
