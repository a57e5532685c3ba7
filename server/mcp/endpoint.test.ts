import { beforeEach, describe, expect, test, vi } from "vitest";
import { authState } from "../account/connection.ts";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { issueSessionToken, principalFor } from "../device/tokens.ts";
import { SESSION_TOOLS } from "../domain/session-tools.ts";
import { authorizeUsage } from "../sessions/authorize.ts";
import { inAccount } from "../store/both-stores.testing.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { localCopies, resetLocal, restoreLocal } from "../store/local/copies.ts";
import { connectAgent } from "./agent.testing.ts";
import { answerAgent } from "./endpoint.ts";

beforeEach(() => {
  freshStart();
});

async function newSession(title = "Task") {
  const task = await store.createTask({ title });
  const session = await store.createSession({ taskId: task.id, agent: "claude", status: "running" });
  return { task, session, token: issueSessionToken(session.id, task.id) };
}

test("nothing is answered without a current token", async () => {
  for (const authorization of ["", "Bearer tn_wrong", "Bearer tns_wrong", "Basic dGVzdA=="]) {
    const refused = await answerAgent(
      new Request("http://127.0.0.1/api/mcp", { headers: { authorization } }),
    );
    expect([refused.status, refused.headers.get("www-authenticate")]).toEqual([401, "Bearer"]);
  }
});

test("a session's token counts as long as the plan has the session", async () => {
  const { session, task, token } = await newSession();
  const { call } = await connectAgent({ token });
  const hand = () => call("get_task", { task: task.key });
  resetLocal("empty");
  await expect(hand()).rejects.toThrow("takes no more calls from this session");
  // After signing in another plan may have a session and a task of these numbers, but not together.
  await store.createTask({ title: "Other" });
  await expect(hand()).rejects.toThrow("takes no more calls from this session");
  restoreLocal(localCopies()[0]!.id);
  expect(await hand()).toContain(session.id);
  await store.deleteTask(task.id);
  await expect(hand()).rejects.toThrow("takes no more calls from this session");
});

test.each([true, false])(
  "a session's agent sees only its own tools, beside the user's agent (modern: %s)",
  async (modern) => {
    const { session, token } = await newSession();
    const [own, sessions] = await Promise.all([connectAgent({ modern }), connectAgent({ modern, token })]);
    expect(own.client.getServerCapabilities()).toEqual({ tools: { listChanged: false } });
    const [all, few] = await Promise.all([own.client.listTools(), sessions.client.listTools()]);
    const names = all.tools.map(({ name }) => name);
    expect(few.tools.map(({ name }) => name)).toEqual(
      names.filter((name) => (SESSION_TOOLS as readonly string[]).includes(name)),
    );
    await expect(sessions.call("delete_task", { task: "INB-1" })).rejects.toThrow("delete_task not found");
    expect(await own.call("delete_area", { area: "Dev" })).toBe(
      "Deleted area Dev. 0 tasks moved to the Inbox.",
    );
    expect((await store.sessionEvents(session.id)).map(({ text }) => text)).toEqual([
      "Connected from test 1.0.0",
    ]);
  },
);

test("an agent that takes a task up without a word of itself is the one whose program calls", async () => {
  for (const [program, planned, agent] of [
    ["codex-mcp-client/0.177.3", null, "codex"],
    ["claude-code/2.1.358 (cli)", "codex", "claude"],
    ["another/1.0", "codex", "codex"],
  ] as const) {
    const { call } = await connectAgent({ program });
    const { id, key } = await store.createTask({ title: "Task", agent: planned });
    await call("start_task", { task: key });
    expect((await store.latestSession(id))?.agent, program).toBe(agent);
  }
});

test("a failure and a wrong input are answered, each in words for the agent", async () => {
  const { call } = await connectAgent();
  expect(await call("create_task", { title: "Call", deadline: "friday" })).toContain(
    'Unrecognized key: "deadline"',
  );
  expect(await call("create_task", { title: "Call", estimate_minutes: 4 })).toContain(
    "estimate_minutes: Too small",
  );
  vi.spyOn(console, "error").mockReturnValueOnce();
  vi.spyOn(store, "listAreas").mockRejectedValueOnce(new Error("The disk is full."));
  expect(await call("list_areas", { from: "a client that always sends a field" })).toBe(
    "✗ Something went wrong: The disk is full.",
  );
});

test("hostile input is answered and changes nothing", async () => {
  const { call } = await connectAgent();
  await store.createTask({ title: "Task" });
  const before = await store.stateVersion();
  const texts = [
    "",
    "\0",
    "\ud83d",
    "a".repeat(1_000_000),
    "[".repeat(50_000),
    "1".repeat(5_000),
    "__proto__",
    "%s {0}",
  ];
  for (const text of texts) {
    const calls = {
      get_task: { task: text },
      update_task: { task: text },
      delete_project: { project: text },
      delete_area: { area: text },
      create_event: { title: "Call", start: text },
    };
    for (const [tool, given] of Object.entries(calls)) {
      expect((await call(tool, given)).slice(0, 2), `${tool} ${text.slice(0, 20)}`).toBe("✗ ");
    }
  }
  for (const value of [null, 5, [], {}, true]) expect(await call("get_task", { task: value })).toMatch(/^✗ /);
  expect(await store.stateVersion()).toBe(before);
});

test("where nobody is signed in an agent learns how its user gets it a plan", async () => {
  const { client, call } = await connectAgent();
  updateDevice({ withoutAccount: false });
  expect((await client.listTools()).tools.length).toBeGreaterThan(40);
  expect(await call("create_task", { title: "Sail" })).toMatch(/^✗ Nobody is signed in to Tavrenly/);
  expect(await store.listTasks()).toEqual([]);
});

test("a session that was closed from another computer has no access any more", async () => {
  const { session, token } = await newSession();
  const { call } = await connectAgent({ token });
  await store.updateSession(session.id, { status: "done" });
  expect(await call("get_overview")).not.toMatch(/^✗/);
  await store.updateSession(session.id, { status: "closed" });
  await expect(call("start_task")).rejects.toThrow("takes no more calls from this session");
  expect([await store.getSession(session.id), principalFor(token)]).toMatchObject([
    { status: "closed" },
    null,
  ]);
  const told = new Request("http://127.0.0.1", { headers: { authorization: `Bearer ${token}` } });
  expect(await authorizeUsage(told), "its last usage").toMatchObject({ sessionId: session.id });
});

describe("with an account", () => {
  const account = inAccount();

  test("the agents of the one before are strangers, and one that gives no answer is called so", async () => {
    await account.begin({});
    await authState();
    const { ownerToken } = deviceConfig();
    const headers = { authorization: `Bearer ${ownerToken}` };
    const ask = async () => {
      const answer = await answerAgent(new Request("http://127.0.0.1/api/mcp", { headers }));
      return [answer.status, await answer.text()];
    };
    await account.cloud.whileStopped(async () => {
      expect(await ask()).toEqual([503, expect.stringMatching(/^Couldn't verify your Tavrenly sign-in/)]);
    });
    await account.signIn({ email: "next@example.com" });
    expect((await ask())[0]).toBe(401);
  });
});
