/*
 * Runs launch requests through the whole path between the account and one computer. ask writes a
 * request to the account, take lets the computer decide on what is pending, and told reads back
 * the status and note that the account ends up with. A request that needs the user shows up in
 * approvalItems instead and stays pending. The decision isn't awaited inside takeLaunchRequests,
 * so the tests poll for an answer rather than read it once. Approvals are kept outside the
 * account, and clearing them plays a restart of the server.
 */
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { setServiceAhead } from "../account/service-clock.testing.ts";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { randomId } from "../device/random-id.ts";
import { inAccount } from "../store/both-stores.testing.ts";
import type { LaunchRequestInput } from "../store/contract.ts";
import { store } from "../store/facade.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import { approvalItems, approve, clearApprovals, deny } from "./approvals.ts";
import { refuseFolder, takeFolderRequests } from "./folder-requests.ts";
import { tellUntold } from "./from-elsewhere.ts";
import { takeLaunchRequests } from "./launch-requests.ts";

const account = inAccount();
let computer: ReturnType<typeof agentsComputer>;
let deviceId: string;

beforeEach(async () => {
  clearApprovals();
  computer = agentsComputer();
  // The code was given long ago.
  const email = `${randomId()}@example.com`;
  // With a code ten minutes old, the requests below don't count as freshly confirmed. That is why
  // remoteCode: true refuses them, and why an automatic start gives the reason without a 2FA code.
  const { id: userId } = await account.signIn({ email, code: "given", minutesAgo: 10 });
  deviceId = await store.registerDevice("Desk", "windows");
  // This changes the account's row only. takeLaunchRequests goes by the remoteCode that take hands
  // it.
  await store.updateDeviceRow(deviceId, { remoteCode: false });
  updateDevice({ userId, deviceId });
});

/**
 * The input comes last, so a case can replace any default, the agent and the sender included.
 */
const ask = (taskId: number, input: Partial<LaunchRequestInput> = {}) =>
  store.createLaunchRequest({ deviceId, taskId, agent: "codex", via: "desktop", ...input });

/**
 * Unless a test says otherwise the policy is to ask, so a request that passes the checks is held
 * and not started.
 */
const take = (policy: Partial<Parameters<typeof takeLaunchRequests>[0]> = {}) =>
  takeLaunchRequests({ deviceId, remoteStart: "ask", remoteCode: false, ...policy });

/** The same by the time that the request has expired. */
async function takeAfter({ expiresAt }: { expiresAt: string }) {
  // Only Date is faked: timers go on running, so the awaited store calls can finish. The clock
  // stands exactly at the expiry, which is already over, as isOver compares with <=.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse(expiresAt) });
  await take();
  vi.useRealTimers();
}

/**
 * Joins status and note, so that one comparison checks both.
 */
const told = async (id: string) => {
  const { status, note } = (await store.listLaunchRequests()).find((request) => request.id === id)!;
  return note ? `${status}: ${note}` : status;
};

test("a computer refuses what its settings, the task or the session don't allow", async () => {
  const { id: task } = await store.createTask({ title: "Task" });
  const own = await store.createTask({ title: "Call", agent: "human" });
  const laptop = crypto.randomUUID();
  const bound = await store.createTask({ title: "There", deviceId: laptop });
  const session = { taskId: task, agent: "codex", surface: "terminal", status: "finished" } as const;
  // The two sessions differ in their computer alone, so a refusal of the second can only come from
  // that check.
  const here = { targetSessionId: (await store.createSession({ ...session, deviceId })).id };
  const there = { targetSessionId: (await store.createSession({ ...session, deviceId: laptop })).id };

  const needsCode = "denied: This computer takes sessions from elsewhere only with a two-factor code";
  const notHere = "failed: That session didn't run on this computer";
  // Some rows break two rules, and the note shows which is checked first. An agent that asks to
  // resume while a code is required hears that agents ask for new sessions only, not that a code
  // is missing. Task 0 stands for one that no longer exists, and changes of a space and a line
  // break are empty once trimmed.
  const cases: [Parameters<typeof ask>, Parameters<typeof take>[0], answer: string][] = [
    [[task], { remoteStart: "off" }, "denied: Taking sessions from elsewhere is off on this computer"],
    [[task], { remoteCode: true }, needsCode],
    [[task, { via: "agent" }], { remoteCode: true }, needsCode],
    [
      [task, { via: "agent", kind: "resume" }],
      { remoteCode: true },
      "denied: Agents ask for new sessions only",
    ],
    [[0], {}, "failed: The task is gone"],
    [[own.id], {}, `failed: ${own.key} is marked as yours`],
    [[bound.id], {}, `failed: ${bound.key} runs on another computer`],
    [[task, { kind: "resume", ...there }], {}, notHere],
    [[task, { kind: "resume", ...here, agent: "claude" }], {}, notHere],
    [[task, { kind: "changes", ...here, changes: " \n" }], {}, "failed: No changes were written"],
  ];
  // Each answer is awaited before the next request is made, so the following take, with its other
  // policy, doesn't find the earlier one still pending.
  for (const [request, policy, answer] of cases) {
    const { id } = await ask(...request);
    await take(policy);
    await expect.poll(() => told(id)).toBe(answer);
  }
  // PATH now holds nothing but the folder with claude, so codex can't be found. The policy is to
  // ask here, which shows that a missing agent is reported before the user is bothered.
  vi.stubEnv("PATH", join(computer.program("bin/claude", "exit"), ".."));
  for (const request of [{}, { kind: "resume", ...here }] as const) {
    const { id } = await ask(task, request);
    await take();
    await expect.poll(() => told(id)).toBe("failed: codex wasn't found on this computer.");
  }
  // A refused or failed request leaves no approval behind.
  expect(approvalItems([])).toEqual([]);
});

test("a computer that starts sessions by itself leaves the cloud to its user, and says why it did", async () => {
  const tasks = [await store.createTask({ title: "One" }), await store.createTask({ title: "Two" })];
  const [one, two] = tasks.map(({ id }) => id) as [number, number];
  // Even under the auto policy a start in the cloud has to wait, so this one is still held at the
  // end.
  const inCloud = await ask(one, { surface: "cloud" });
  // Asked twice, it starts once.
  const started = [await ask(one), await ask(one), await ask(two, { via: "agent" })];
  await take({ remoteStart: "auto" });
  const reasons = {
    desktop: "a request without a 2FA code, as this computer allows",
    agent: "an agent's request from elsewhere, as this computer allows",
  };
  for (const { id, taskId, requestedVia } of started) {
    await expect.poll(() => told(id)).toBe("launched");
    const session = (await store.latestSession(taskId))!;
    expect(await computer.events(session.id)).toEqual([
      expect.stringContaining(reasons[requestedVia as keyof typeof reasons]),
    ]);
    // Both requests for the first task must name the same session: two rows, but one id in the
    // set.
    const launched = await store.listLaunchRequests({ taskId, status: ["launched"] });
    expect(new Set(launched.map(({ sessionId }) => sessionId))).toEqual(new Set([session.id]));
  }
  expect(approvalItems([])).toMatchObject([{ id: inCloud.id, from: "the web app or another computer" }]);
});

test("a session goes on in one terminal however often that was asked for, with the changes written last", async () => {
  const { id: taskId } = await store.createTask({ title: "Task" });
  const { id: targetSessionId } = await store.createSession({
    ...{ taskId, deviceId, agent: "codex", status: "finished" },
  });
  // Each call makes a new request for the same session, and all of them are to be met by a single
  // reopening.
  const again = () => ask(taskId, { kind: "resume", targetSessionId });
  const [one, two, three] = [await again(), await again(), await again()];
  await take();
  // From two windows at once.
  expect(await Promise.all([approve(one.id), approve(two.id)])).toMatchObject([{ ok: true }, { ok: true }]);
  // The third request was never approved, yet it no longer waits, because the reopening met it
  // too.
  expect(approvalItems([])).toEqual([]);
  const [late, ahead] = [await again(), await again()];
  // The second parameter is in seconds. With -60 the request lies before the reopening, with 4
  // slightly after the present. Both must still count as met, so the comparison of times has to
  // bear a small lead.
  const moved =
    "update launch_requests set requested_at = requested_at + $2 * interval '1 second' where id = $1";
  await account.cloud.database.query(moved, [late.id, -60]);
  // By the account's clock, which is a little ahead of this computer's.
  await account.cloud.database.query(moved, [ahead.id, 4]);
  await take({ remoteStart: "auto" });
  for (const { id } of [one, two, three, late, ahead]) await expect.poll(() => told(id)).toBe("launched");
  // Five requests, one event: the later ones were answered from the terminal that was already
  // open.
  expect(await computer.events(targetSessionId)).toEqual(["resumed: Reopened in a terminal"]);

  const change = (changes: string) => ask(taskId, { kind: "changes", targetSessionId, changes });
  // Both are pending in the same take, so only the newer one reaches the agent.
  const [blue, both] = [await change("Blue"), await change("Blue and bold")];
  await take({ remoteStart: "auto" });
  await expect.poll(() => told(both.id)).toBe("launched");
  expect(await told(blue.id)).toBe("failed: A newer request for the same session replaced it");
  expect(await store.latestSessionReport(targetSessionId)).toMatchObject({ changes: "Blue and bold" });

  // After a start, as if the server had been stopped before the account heard of it.
  await account.cloud.database.query("update launch_requests set status = 'pending' where id = $1", [
    both.id,
  ]);
  // The request is pending again while the report already holds its text. change recognises that
  // and answers launched.
  clearApprovals();
  await take({ remoteStart: "auto" });
  await expect.poll(() => told(both.id)).toBe("launched");
});

test("what waits for the user is held once, until it is decided anywhere or over", async () => {
  const { id: task } = await store.createTask({ title: "Task" });
  const [elsewhere, late] = [await ask(task), await ask(task, { via: "agent" })];
  await take();
  await take();
  // The ids of approvals are those of their requests, so the lists can be compared directly.
  const held = () => approvalItems([]).map(({ id }) => id);
  expect(held()).toEqual([elsewhere.id, late.id]);
  // After a start, and with what is decided anew.
  clearApprovals();
  // The approvals come back from the rows that are still pending, in the same order.
  await take();
  expect(held()).toEqual([elsewhere.id, late.id]);

  // Settles the row directly, as another computer would. The next take has to drop the approval
  // because its request is no longer listed.
  await store.settleLaunchRequest(elsewhere.id, "denied");
  await take();
  expect(held()).toEqual([late.id]);
  await takeAfter(late);
  await expect.poll(() => told(late.id)).toBe("expired");
});

test("a request waits as long as the account says, however wrong this computer's clock is", async () => {
  const { id: task } = await store.createTask({ title: "Task" });
  /** What a request becomes that has so many minutes left by the service's clock. */
  const takenUp = async (left: number, { ahead }: { ahead: number }) => {
    const { id } = await ask(task);
    const expiry = "expires_at = now() + $1 * interval '1 minute'";
    // The expiry is set from the real time plus the service's lead. With a lead of -15 and 1
    // minute left it lies 14 minutes in this computer's past, yet the request must be held. With
    // 15 and -1 it lies 14 minutes ahead, yet it is over.
    await account.cloud.database.query(`update launch_requests set ${expiry}`, [ahead + left]);
    setServiceAhead(ahead);
    await take();
    const held = approvalItems([]).map((item) => item.id);
    vi.restoreAllMocks();
    clearApprovals();
    await expect.poll(() => told(id)).toBe(left > 0 ? "pending" : "expired");
    return held.includes(id);
  };
  expect(await takenUp(1, { ahead: -15 })).toBe(true);
  expect(await takenUp(-1, { ahead: 15 })).toBe(false);
});

test("the account is told what was decided until it has heard it, and nothing else meanwhile", async () => {
  const task = await store.createTask({ title: "Task" });
  const launch = await ask(task.id);
  const target = { kind: "task", id: String(task.id) } as const;
  // Two requests for the same folder and task: the newer is held, the older fails as replaced.
  const older = await store.createFolderRequest({ deviceId, target, folder: computer.folder, via: "agent" });
  const newer = await store.createFolderRequest({ deviceId, target, folder: computer.folder, via: "agent" });
  const takeFolders = () => takeFolderRequests(deviceId);
  await takeFolders();
  await take();
  const folder = approvalItems([]).find(({ kind }) => kind === "folder")!;
  expect(folder).toMatchObject({ id: newer.id, from: "an agent, from elsewhere" });

  // The next update of each table fails, so both decisions below have to be kept on this computer,
  // in untold.
  for (const table of ["launch", "folder"]) account.cloud.failNext(`PATCH /rest/v1/${table}_requests`);
  refuseFolder(newer.id);
  deny(launch.id);
  await expect.poll(() => deviceConfig().untold?.length).toBe(2);
  await takeFolders();
  // The request has expired by now, but it was already denied here. It must stay pending in the
  // account until that denial arrives, and not turn into expired.
  await takeAfter(launch);
  expect(await told(launch.id)).toBe("pending");
  await tellUntold();
  expect(await told(launch.id)).toBe("denied: Refused on the computer");
  const folders = await store.listFolderRequests();
  expect(folders.map(({ id, status, note }) => [id, status, note])).toEqual([
    [newer.id, "refused", "Refused on the computer"],
    [older.id, "failed", "A newer request for the same folder replaced it"],
  ]);
  // What the account has heard is removed from the list, so it isn't told again.
  expect(deviceConfig().untold).toEqual([]);
});
