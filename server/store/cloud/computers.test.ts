import { beforeEach, expect, test, vi } from "vitest";
import { setServiceAhead } from "../../account/service-clock.testing.ts";
import { randomId } from "../../device/random-id.ts";
import { NO_AGENT_TOOLS } from "../../domain/agents.ts";
import { inAccount } from "../both-stores.testing.ts";
import { store } from "../facade.ts";

const account = inAccount();
let deviceId: string;
let other: string;

beforeEach(async () => {
  const person = { email: `${randomId()}@example.com`, code: "given" } as const;
  await account.begin(person);
  other = await store.registerDevice("  ", "windows");
  await account.begin(person);
  deviceId = await store.registerDevice("Desk", "linux");
});

test("a computer is known by what it says of itself", async () => {
  expect(await store.getDevice(deviceId)).toMatchObject({
    name: "Desk",
    platform: "linux",
    isDefault: false,
    agents: { claude: NO_AGENT_TOOLS },
    lastSeenAt: null,
  });
  await store.renameDevice(deviceId, " Study ");
  await store.updateDeviceRow(deviceId, { lastSeen: true, appVersion: "1".repeat(41), remoteStart: "ask" });
  const name = "n".repeat(40);
  const extras = { mcp: Array(12).fill(name), plugins: [], skills: 1, hooks: [] };
  const models = Array.from({ length: 50 }, (_, at) => ({
    id: `m${at}`,
    name: "x".repeat(100),
    efforts: Array.from({ length: 12 }, (_, effort) => `${effort}${"e".repeat(28)}`),
    speeds: [],
  }));
  const tools = {
    cli: { version: "2", path: "/bin/agent" },
    app: null,
    mcp: "connected",
    login: { state: "in" },
    models: { checkedAt: new Date().toISOString(), available: true, models },
    extras,
  } as const;
  await store.saveDeviceTools(deviceId, { claude: tools, codex: NO_AGENT_TOOLS } as never);
  const device = (await store.getDevice(deviceId))!;
  expect(device).toMatchObject({ name: "Study", appVersion: null, remoteStart: "ask" });
  expect(device.lastSeenAt).toMatch(/Z$/);
  expect(device.agents.claude).toMatchObject({ cli: { version: "2" }, mcp: "connected" });
});

test("one computer is the default one, and those that were signed out come last", async () => {
  const listed = async () =>
    (await store.listDevices()).map(({ id, name, isDefault }) => [id, name, isDefault]);
  expect(await listed()).toEqual([
    [other, "Computer", true],
    [deviceId, "Desk", false],
  ]);
  await store.setDefaultDevice(deviceId);
  await store.revokeDevice(other);
  expect(await listed()).toEqual([
    [deviceId, "Desk", true],
    [other, "Computer", false],
  ]);
  await expect(store.renameDevice(other, "Old")).rejects.toThrow(
    "That computer isn't signed in to Tavrenly.",
  );
  await expect(store.renameDevice(deviceId, " ")).rejects.toThrow("Give the computer a name");
  await expect(store.revokeDevice("desk")).rejects.toThrow("Unknown computer");
});

test("what one computer asks of another is settled once", async () => {
  const { id: taskId, createdAt: taskCreatedAt } = await store.createTask({ title: "Task" });
  const launch = await store.createLaunchRequest({ deviceId: other, taskId, agent: "codex", via: "desktop" });
  expect(launch).toMatchObject({
    kind: "start",
    status: "pending",
    freshCode: true,
    requestedVia: "desktop",
  });
  expect(Date.parse(launch.expiresAt) - Date.parse(launch.requestedAt)).toBe(600_000);
  await store.settleLaunchRequest(launch.id, "failed", { note: "x".repeat(600) });
  await store.settleLaunchRequest(launch.id, "launched");
  const settled = await store.listLaunchRequests({ deviceId: other, status: ["failed"], taskId });
  expect(settled).toMatchObject([{ id: launch.id, note: "x".repeat(500) }]);

  const { id: targetSessionId } = await store.createSession({ taskId, agent: "codex", status: "finished" });
  const finishedAt = "2026-03-05T09:00:00";
  await store.updateSession(targetSessionId, { finishedAt });
  const change = { kind: "changes", targetSessionId, changes: "Blue" } as const;
  const asked = await store.createLaunchRequest({
    ...{ deviceId: other, taskId, agent: "codex", via: "desktop" },
    ...change,
  });
  expect(asked).toMatchObject({ ...change, targetFinishedAt: finishedAt });

  const target = { kind: "task", id: String(taskId) } as const;
  const folder = await store.createFolderRequest({ deviceId: other, target, folder: "C:\\code", via: "web" });
  expect(folder).toMatchObject({ target, folder: "C:\\code", status: "pending" });
  await store.settleFolderRequest(folder.id, "done", null);
  expect(await store.listFolderRequests({ ids: [folder.id], status: ["done"] })).toHaveLength(1);

  const wanted = { deviceId, taskId, taskCreatedAt, displayId: "1", remember: true };
  const note = await store.createTaskNoteRequest(wanted);
  expect(await store.listTaskNoteRequests(deviceId)).toEqual([{ ...note, ...wanted, status: "pending" }]);
  const hand = () => store.settleTaskNoteRequest(note.id, "pending", "dispatched");
  expect([await hand(), await hand()]).toEqual([true, false]);
  const display = {
    id: "1",
    label: "Left",
    x: 0,
    y: 0,
    width: 9,
    height: 9,
    primary: true,
    capacity: 1,
    openCount: 0,
  };
  const displays = { displays: [display], defaultDisplay: null, updatedAt: new Date().toISOString() };
  await store.saveTaskNoteDisplays(deviceId, displays);
  expect(await store.getTaskNoteDisplays(deviceId)).toEqual(displays);

  // Told by a computer whose clock is two minutes ahead.
  setServiceAhead(-2);
  await store.listDevices();
  await store.saveTaskNoteDisplays(deviceId, displays);
  vi.restoreAllMocks();
  await store.listDevices();
  const { updatedAt } = (await store.getTaskNoteDisplays(deviceId))!;
  expect((Date.parse(displays.updatedAt) - Date.parse(updatedAt)) / 60_000).toBeCloseTo(2, 1);
});

test("an account has one pair of push keys, and each browser once", async () => {
  const keys = { publicKey: "public", privateKey: "private" };
  expect(await store.pushKeys()).toBeNull();
  await store.savePushKeys(keys);
  await store.savePushKeys({ publicKey: "later", privateKey: "later" });
  expect(await store.pushKeys()).toEqual(keys);
  const browser = { endpoint: "https://push.example.com/1", p256dh: "a", auth: "b", label: "Phone" };
  await store.addPushSubscription(browser);
  await store.addPushSubscription({ ...browser, label: "My phone" });
  expect(await store.listPushSubscriptions()).toMatchObject([{ ...browser, label: "My phone" }]);
  await store.removePushSubscription(browser.endpoint);
  expect(await store.listPushSubscriptions()).toEqual([]);
  expect(await store.listConnectedAgents()).toEqual([]);
  await expect(store.disconnectAgent(deviceId)).rejects.toThrow("That agent is already disconnected.");
});

test("the version rises with each change, but not with a computer's signs of life", async () => {
  const { id } = await store.createTask({ title: "Task" });
  const before = await store.stateVersion();
  await store.updateTask(id + 1, { title: "Nobody's" });
  await store.updateDeviceRow(deviceId, { lastSeen: true });
  expect(await store.stateVersion()).toBe(before);
  await store.updateTask(id, { title: "New" });
  expect(await store.stateVersion()).toBeGreaterThan(before);
});
