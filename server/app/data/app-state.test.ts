import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AuthState } from "../../account/connection.ts";
import { updateDevice } from "../../device/config.ts";
import { askForFolder, refuseFolder } from "../../sessions/folder-requests.ts";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import { GET } from "../api/state/route.ts";
import { appState } from "./app-state.ts";

const signIn = vi.hoisted(() => ({ state: null as AuthState | null }));

vi.mock("../../account/connection.ts", async (original) => ({
  ...(await original<object>()),
  authState: async () => signIn.state,
}));

beforeEach(() => {
  vi.useFakeTimers({ now: new Date("2026-03-06T10:00:00"), toFake: ["Date"] });
  freshStart();
});

afterEach(() => {
  signIn.state = null;
  vi.useRealTimers();
});

test("says which sessions wait for the user, and why", async () => {
  const { id: taskId, key } = await store.createTask({ title: "Task", areaId: "work" });
  const finished = await store.createSession({ taskId, agent: "codex", status: "finished" });
  await store.createReport({
    taskId,
    sessionId: finished.id,
    outcome: "blocked",
    summary: "No",
    questions: ["Why?"],
  });
  const live = await store.createSession({ taskId, agent: "claude" });
  await store.addSessionEvent(live.id, "permission", "May I?");
  await store.addSessionEvent(live.id, "connected");
  const ask = (expires: number) =>
    store.createAsk({
      sessionId: live.id,
      kind: "question",
      text: "Which?",
      expiresAt: new Date(expires).toISOString(),
    });
  await ask(Date.now());
  const open = await ask(Date.now() + 1);

  expect(await appState()).toMatchObject({
    waiting: [{ id: finished.id, key, title: "Task", outcome: "blocked", questions: 1 }],
    attention: [{ id: live.id, key, kind: "permission", text: "May I?", agent: "claude" }],
    asks: [{ id: open.id, sessionId: live.id, expiresAt: Date.now() + 1 }],
    requests: [],
    signedIn: false,
  });
});

test("a look at the plan that fails is no answer to open pages", async () => {
  vi.spyOn(store, "stateVersion").mockRejectedValueOnce(new Error("Too slow"));
  await expect(GET(new Request("http://localhost/api/state"))).rejects.toThrow("Too slow");
});

test("has a new version after each change, and none without one", async () => {
  const { version, floatingScope } = await appState();
  expect(version).toMatch(/^[0-9a-f]{8}-local-\d+-da39a3ee$/);
  expect(floatingScope).toBeNull();
  expect((await appState()).version).toBe(version);
  await store.createTask({ title: "Task" });
  const changed = await appState();
  expect(changed.version).not.toBe(version);

  const { id } = (await askForFolder({ kind: "area", id: "work" }, "/", "agent")) as { id: string };
  const asked = await appState();
  expect(asked.approvals).toMatchObject([{ id, kind: "folder", title: "Work's workspace", folder: "/" }]);
  expect(asked.version).not.toBe(changed.version);
  refuseFolder(id);
  expect((await appState()).version).toBe(changed.version);

  updateDevice({ withoutAccount: true });
  const configured = await appState();
  expect(configured.floatingScope).toBe("local");
  expect(configured.version).not.toBe(changed.version);
});

test("a sign-in that ends while its state is read leaves the person's others what waits for them", async () => {
  const { id: taskId } = await store.createTask({ title: "Task" });
  await store.createSession({ taskId, agent: "codex", status: "finished" });
  signIn.state = { user: { id: "ann" }, sessionId: "ended", aal: "aal1", amr: [] } as unknown as AuthState;
  vi.spyOn(store, "listSessions").mockResolvedValueOnce([]);
  expect((await appState()).waiting).toEqual([]);
  signIn.state = { ...signIn.state, sessionId: "other" };
  expect((await appState()).waiting).toHaveLength(1);
});

test("tells nothing while a sign-in still needs its code", async () => {
  const task = await store.createTask({ title: "Task" });
  await store.createSession({ taskId: task.id, agent: "codex", status: "finished" });
  signIn.state = { user: { id: "ann" }, aal: "aal1", mfaEnabled: true } as AuthState;
  expect(await appState()).toEqual({
    version: expect.stringMatching(/^[0-9a-f]{8}-\/login\/verify$/),
    waiting: [],
    attention: [],
    asks: [],
    approvals: [],
    requests: [],
    codeFreshUntil: null,
    signedIn: false,
    owner: null,
    floatingScope: null,
  });
});
