import { beforeEach, expect, test, vi } from "vitest";
import { accountVersion, authState } from "../account/connection.ts";
import { thisDevice } from "../agents/this-device.ts";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { issueSessionToken } from "../device/tokens.ts";
import { NO_AGENT_TOOLS } from "../domain/agents.ts";
import { processWide } from "../process/process-wide.ts";
import { asOneRequest } from "../process/request.ts";
import { inAccount } from "../store/both-stores.testing.ts";
import { store } from "../store/facade.ts";
import { syncThisDevice } from "./account-sync.ts";

vi.mock("./outside.ts", () => ({ reportOtherSessions: async () => [] }));

const account = inAccount();
let email: string;

const restart = () => {
  processWide("account-sync", () => ({ sent: null as unknown })).sent = null;
};

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  restart();
  await account.begin();
  email = (await authState())!.user.email!;
});

/** A run of the job, and what it asked of the service. */
async function sync(): Promise<string[]> {
  const requests = await account.requestsOf(() => asOneRequest(syncThisDevice));
  return requests.map(({ line }) => line.replace(/^(\w+ )\/\w+\/v1\/|\?.*/g, "$1"));
}

const aMinuteLater = () => vi.setSystemTime(Date.now() + 61_000);

test("a run asks once who is signed in, and tells once a minute that the computer is on", async () => {
  updateDevice({ name: "Desk", remoteStart: "auto" });
  const looks = ["GET user", "POST rpc/can_control_computers", "GET folder_requests", "GET launch_requests"];
  const signOfLife = ["GET devices", "POST rpc/claim_device", "PATCH devices"];
  expect((await sync()).sort()).toEqual([...looks, "POST rpc/register_device", ...signOfLife].sort());
  expect(await sync()).toEqual(looks);
  aMinuteLater();
  expect((await sync()).sort()).toEqual([...looks, ...signOfLife].sort());
  expect(await store.listDevices()).toMatchObject([
    { id: deviceConfig().deviceId, name: "Desk", remoteStart: "auto", lastSeenAt: expect.any(String) },
  ]);
});

test("with nothing waiting a run is spared until the next sign of life, unless the account's version changes", async () => {
  await sync();
  const rest = () => asOneRequest(syncThisDevice);
  vi.setSystemTime(Date.now() + 20_000);
  expect(await rest()).toBe(40_000);

  const deviceId = deviceConfig().deviceId!;
  const { id } = await store.createTask({ title: "Sail" });
  const target = { kind: "task", id: String(id) } as const;
  const versions = [await accountVersion()];
  aMinuteLater();
  await sync();
  expect(await accountVersion()).toBe(versions[0]);
  for (const change of [
    () => store.createLaunchRequest({ deviceId, taskId: id, agent: "claude", via: "web" }),
    () => store.createFolderRequest({ deviceId, target, folder: "/", via: "web" }),
    () => account.signIn({ email, code: "given" }),
    () => store.revokeDevice(deviceId),
  ]) {
    await change();
    versions.push(await accountVersion());
  }
  expect(new Set(versions).size).toBe(5);
});

test("a request that waits is looked after at each run", async () => {
  await sync();
  const { id: taskId } = await store.createTask({ title: "Sail" });
  await store.createLaunchRequest({
    deviceId: deviceConfig().deviceId!,
    taskId,
    agent: "claude",
    surface: "desktop",
    via: "web",
  });
  for (let run = 0; run < 2; run++) expect(await asOneRequest(syncThisDevice)).toBe(0);
});

test("what was stored before the computer had an id there gets it", async () => {
  const { id: taskId } = await store.createTask({ title: "Sail" });
  const { id } = await store.createSession({ taskId, agent: "claude" });
  const image = {
    id: "0123456789abcdef",
    file: "0123456789abcdef.png",
    mime: "image/png",
    bytes: 1,
  } as const;
  await store.addAttachment({ ...image, width: 1, height: 1 }, { taskId });
  account.cloud.failNext("PATCH /rest/v1/sessions");
  await expect(sync()).rejects.toThrow("Internal error");
  await sync();
  const { deviceId } = deviceConfig();
  expect(await store.getSession(id)).toMatchObject({ deviceId });
  const { rows } = await account.cloud.database.query(
    "select device_id from attachments where task_id = $1",
    [taskId],
  );
  expect(rows).toEqual([{ device_id: deviceId }]);
  aMinuteLater();
  expect(await sync()).not.toContain("PATCH sessions");
});

test("until it has looked for its agents, a computer has those that it reported last", async () => {
  await sync();
  const claude = { ...NO_AGENT_TOOLS, cli: { version: "2.1.84" } };
  await store.saveDeviceTools(deviceConfig().deviceId!, { claude, codex: NO_AGENT_TOOLS });
  expect((await thisDevice()).agents.claude.cli).toEqual({ version: "2.1.84" });
});

test("a computer has the name that it was given last, here or in the account", async () => {
  await sync();
  const deviceId = deviceConfig().deviceId!;
  const names = async () => {
    aMinuteLater();
    await sync();
    return [deviceConfig().name, (await store.getDevice(deviceId))!.name];
  };
  await store.renameDevice(deviceId, "Study");
  expect(await names()).toEqual(["Study", "Study"]);
  updateDevice({ name: "Attic" });
  expect(await names()).toEqual(["Attic", "Attic"]);
  // After a start nobody knows which of them is newer.
  await store.renameDevice(deviceId, "Cellar");
  restart();
  expect(await names()).toEqual(["Cellar", "Cellar"]);
});

test("each sign-in goes on as the same computer, unless another machine is at work in its place", async () => {
  await sync();
  const first = deviceConfig().deviceId!;
  await account.signIn({ email, code: "given" });
  account.cloud.failNext("POST /rest/v1/rpc/claim_device");
  await expect(sync()).rejects.toThrow("Internal error");
  await sync();
  expect(deviceConfig().deviceId).toBe(first);

  // Somebody signs it out while it is off.
  await store.revokeDevice(first);
  aMinuteLater();
  await account.signIn({ email, code: "given" });
  await sync();
  expect(await store.listDevices()).toMatchObject([{ id: first, revokedAt: null, isDefault: true }]);

  // The copy of its data folder on another machine signs in.
  await account.cloud.database.query(
    `update devices set last_seen_at = now() + interval '1 minute', session_id = (
      select id from auth.sessions where id <> session_id limit 1
    ) where id = $1`,
    [first],
  );
  aMinuteLater();
  await sync();
  await sync();
  const now = deviceConfig().deviceId;
  expect((await store.listDevices()).map(({ id }) => id)).toEqual([first, now]);
});

test("a computer that the account no longer has is signed out, and its agents with it", async () => {
  await sync();
  issueSessionToken("0123456789abcdef", 1);
  await account.cloud.database.query("update devices set revoked_at = now() where id = $1", [
    deviceConfig().deviceId,
  ]);
  aMinuteLater();
  expect(await sync()).not.toContain("GET launch_requests");
  expect(deviceConfig()).toMatchObject({ sessionTokens: {} });
  expect(await authState()).toBeNull();
});
