import { randomUUID } from "node:crypto";
import { beforeEach, expect, test, vi } from "vitest";
import { authState } from "../../../../account/connection.ts";
import { updateDevice } from "../../../../device/config.ts";
import { localNoteDisplays } from "../../../../device/note-displays.ts";
import type { Task } from "../../../../domain/types.ts";
import { asOneRequest } from "../../../../process/request.ts";
import { inAccount } from "../../../../store/both-stores.testing.ts";
import { store } from "../../../../store/facade.ts";
import { freshStart } from "../../../../store/fresh-start.testing.ts";
import { noteSnapshot, versionOf } from "../../../notes/snapshot.ts";
import { GET, POST } from "./route.ts";

const account = inAccount();
const KEY = "0123456789abcdef0123456789abcdef";
const display = { id: "1", label: "Desk", x: 0, y: 0, width: 1920, height: 1040, primary: true };
const displays = {
  displays: [{ ...display, capacity: 24, openCount: 0 }],
  defaultDisplay: null,
  updatedAt: "2026-01-01T00:00:00Z",
};

beforeEach(() => {
  vi.stubEnv("OMBRISK_UI_SECRET", KEY);
  vi.useRealTimers();
  freshStart();
  updateDevice({ withoutAccount: true });
});

const asked = (init: RequestInit = {}, query = "") =>
  new Request(`http://127.0.0.1/api/desktop/task-notes${query}`, {
    ...init,
    headers: { "x-tavrenly-ui": KEY, ...init.headers },
  });

const post = (body: object | string, headers = {}) =>
  POST(asked({ method: "POST", headers, body: typeof body === "string" ? body : JSON.stringify(body) }));

const exchange = async (told: object = {}) =>
  (await post({ scope: "local", displays, results: [], ...told })).json();

const request = ({ id, createdAt }: Task) =>
  store.createTaskNoteRequest({
    deviceId: "",
    taskId: id,
    taskCreatedAt: createdAt,
    displayId: "1",
    remember: false,
  });

const outcomes = async () => (await store.listTaskNoteRequests("")).map(({ status, note }) => [status, note]);

test("only the desktop app's own process gets in, with what it may tell", async () => {
  const page = { origin: "http://127.0.0.1" };
  const cookie = { "x-tavrenly-ui": "", cookie: `tn_ui=${KEY}` };
  const body = { scope: "local", displays, results: [] };
  const statuses = await Promise.all([
    GET(asked({ headers: page })),
    GET(asked({ headers: cookie })),
    post(body, page),
    post(" ".repeat(24_001)),
    post("{"),
    post({ ...body, displays: { ...displays, displays: [] } }),
  ]);
  expect(statuses.map(({ status }) => status)).toEqual([403, 403, 403, 413, 400, 400]);
});

test("the desktop app asks whose notes it shows, and for all open tasks", async () => {
  const task = await store.createTask({ title: "Open" });
  await store.createTask({ title: "Over", status: "canceled" });
  expect(await (await GET(asked({}, "?scope=1"))).json()).toEqual({ scope: "local" });
  const tasks = [{ id: task.id, createdAt: task.createdAt }];
  expect(await (await GET(asked())).json()).toEqual({ scope: "local", tasks });

  updateDevice({ withoutAccount: false });
  expect(await (await GET(asked())).json()).toEqual({ scope: null, tasks: [] });
  expect(await exchange()).toEqual({ scope: null, requests: [], acknowledged: [] });
});

test("an agent's request is handed out once, and its result is kept", async () => {
  const first = await request(await store.createTask({ title: "First" }));
  const second = await request(await store.createTask({ title: "Second" }));
  await request({ ...(await store.createTask({ title: "Replaced" })), createdAt: "2020-01-01T00:00:00" });

  // The store lists requests of one moment in any order.
  const { requests } = await exchange();
  expect(requests.map(({ id }: { id: string }) => id).sort()).toEqual([first.id, second.id].sort());
  expect(requests[0].status).toBe("pending");
  expect((await exchange()).requests).toEqual([]);
  expect(localNoteDisplays("local")).toMatchObject({ displays: displays.displays });

  const unknown = randomUUID();
  const results = [
    { id: first.id, status: "failed", note: "No room" },
    { id: unknown, status: "opened", note: "" },
  ];
  expect(await exchange({ results, receive: false })).toMatchObject({
    requests: [],
    acknowledged: [first.id, unknown],
    versions: [],
  });
  await exchange({ results: [{ ...results[0], status: "opened" }] });

  vi.useFakeTimers({ now: Date.now() + 2 * 60_000, toFake: ["Date"] });
  await exchange();
  expect((await outcomes()).sort()).toEqual([
    ["expired", expect.stringContaining("did not open this note in time")],
    ["failed", "No room"],
    ["failed", "That task was deleted or replaced."],
  ]);
});

test("a note has another version after every change that it shows, the same on its page as here", async () => {
  const area = await store.createArea({ name: "Home", color: "#111111" });
  const project = await store.createProject({ name: "Flat", areaId: area.id });
  const task = await store.createTask({
    title: "Paint",
    projectId: project.id,
    areaId: "work",
    subtasks: ["Buy paint"],
  });
  const note = { id: task.id, createdAt: task.createdAt };
  const gone = { id: task.id + 1, createdAt: task.createdAt };
  const version = async () => {
    const { versions } = await exchange({ notes: [gone, note] });
    expect(versions).toEqual([
      { ...gone, version: versionOf(null) },
      { ...note, version: versionOf(await noteSnapshot("local", note)) },
    ]);
    return versions[1].version;
  };

  const older = await store.createSession({
    taskId: task.id,
    agent: "claude",
    startedAt: "2026-03-04T09:00:00",
  });
  await store.createReport({ taskId: task.id, sessionId: older.id, summary: "Older" });
  const seen = new Set([await version(), await version()]);
  expect(seen.size).toBe(1);
  const { id } = await store.createSession({ taskId: task.id, agent: "codex", status: "running" });
  for (const change of [
    () => store.setSubtaskDone(task.subtasks[0]!.id, true),
    () => store.addSessionEvent(id, "question", "Which colour?"),
    () => store.updateProject(project.id, { name: "House" }),
  ]) {
    await change();
    seen.add(await version());
  }
  expect(seen.size).toBe(4);
  expect(await noteSnapshot("local", note)).toMatchObject({
    place: "House",
    areaName: "Home",
    color: "#111111",
    href: `/project/${project.id}?task=${task.key}`,
    subtasks: { done: 1, total: 1 },
    session: { id },
    events: [{ text: "Which colour?" }],
    report: null,
  });
});

test("an open note costs its account one look while its plan stays as it is, and little when other tasks change", async () => {
  await account.begin();
  const scope = (await authState())!.user.id;
  const { id, createdAt } = await store.createTask({ title: "Open" });
  const asks = (notes: object[]) =>
    account.requestsOf(async () => {
      expect(await asOneRequest(() => exchange({ scope, notes }))).toMatchObject({ versions: notes });
    });
  await asks([{ id, createdAt }]);
  expect(await asks([{ id, createdAt }])).toHaveLength((await asks([])).length + 1);

  const other = await store.createTask({ title: "Other", description: "x".repeat(20_000) });
  await store.createSession({ taskId: other.id, agent: "claude", folder: "x".repeat(20_000) });
  for (const { line, size } of await asks([{ id, createdAt }])) expect(size, line).toBeLessThan(20_000);
});
