import { beforeEach, expect, test } from "vitest";
import { codeOf } from "../../../tools/cloud/sign-in/codes.ts";
import { authState } from "../../account/connection.ts";
import { updateDevice } from "../../device/config.ts";
import { randomId } from "../../device/random-id.ts";
import { inAccount } from "../../store/both-stores.testing.ts";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import { requestChangesRemoteAction, requestResumeAction, requestSessionAction } from "./requests.ts";
import { answerAskAction } from "./sessions.ts";

const account = inAccount();
let email: string;
let secret: string;
let deviceId: string;
let taskId: number;

const NEEDS_CODE = { ok: false, error: "Enter a current two-factor code.", needCode: true };

const requests = async () => (await store.listLaunchRequests()).length;

const start = (code = "", place?: "cloud") => requestSessionAction(taskId, "codex", deviceId, code, place);

beforeEach(async () => {
  freshStart();
  email = `${randomId()}@example.com`;
  // The code was given long ago.
  secret = (await account.signIn({ email, code: "given", minutesAgo: 10 })).secret!;
  deviceId = await store.registerDevice("Desk", "windows");
  taskId = (await store.createTask({ title: "Task" })).id;
});

test("a computer that wants a code gets no request without a current one", async () => {
  expect(await start()).toEqual(NEEDS_CODE);
  expect(await start("12345")).toMatchObject({ error: expect.stringContaining("6-digit"), needCode: true });
  const wrong = codeOf(secret, Date.now() + 3_600_000);
  expect(await start(wrong)).toMatchObject({ error: expect.stringContaining("didn't work"), needCode: true });
  expect(await requests()).toBe(0);

  const away = "It hasn't been online in the last few minutes; the request waits there for 10 minutes.";
  expect(await start(` ${codeOf(secret)} `)).toMatchObject({
    ok: true,
    message: `Sent to Desk: allow it there to start. ${away}`,
  });
  // For some minutes one code is enough.
  await store.updateDeviceRow(deviceId, { lastSeen: true, remoteStart: "auto" });
  expect(await start()).toMatchObject({ message: "Sent to Desk: it starts within seconds." });
  expect(await start("", "cloud")).toMatchObject({ message: "Sent to Desk: allow it there to start." });
  expect(await store.listLaunchRequests({ deviceId })).toMatchObject(
    Array(3).fill({ freshCode: true, taskId }),
  );
});

test("a computer without a code may want one by the time it is asked", async () => {
  await store.updateDeviceRow(deviceId, { remoteCode: false });
  expect(await start()).toMatchObject({ ok: true });
  account.cloud.failNext("POST /rest/v1/rpc/save_together", {
    status: 403,
    code: "42501",
    message: 'new row violates row-level security policy for table "launch_requests"',
  });
  expect(await start()).toEqual({
    ...NEEDS_CODE,
    error: "Desk asks for a two-factor code now. Enter a current one.",
  });
});

test("only what can work is asked of a computer", async () => {
  await store.updateDeviceRow(deviceId, { remoteCode: false, lastSeen: true });
  const laptop = crypto.randomUUID();
  const session = { taskId, agent: "codex", surface: "terminal", deviceId } as const;
  const running = await store.createSession({ ...session, status: "running" });
  const errors = async (answers: Promise<{ error?: string }>[]) =>
    (await Promise.all(answers)).map(({ error }) => error);
  expect(
    await errors([
      start(),
      requestSessionAction(taskId, "human" as never, deviceId, ""),
      requestResumeAction(running.id, ""),
      requestResumeAction(running.id, "", "cloud" as never),
      requestChangesRemoteAction(running.id, " ", ""),
      requestChangesRemoteAction(running.id, "x".repeat(20_001), ""),
      requestChangesRemoteAction(running.id, "Blue", ""),
    ]),
  ).toEqual([
    "INB-1 already has a running session",
    "Choose Claude Code or Codex.",
    expect.stringContaining("still running in its terminal"),
    "A session resumes where it ran, or in the Claude app.",
    "Write what should change",
    "Keep the changes under 20,000 characters.",
    "The agent hasn't handed this task back yet",
  ]);

  await store.updateSession(running.id, { status: "finished" });
  expect(await requestResumeAction(running.id, "", "terminal")).toMatchObject({
    message: "Sent to Desk: allow it there to resume the session.",
  });
  expect(await requestChangesRemoteAction(running.id, ` ${"x".repeat(20_000)} `, "")).toMatchObject({
    message: "Sent to Desk: allow it there to send the changes.",
  });
  expect(await store.listLaunchRequests()).toMatchObject([
    { kind: "changes", targetSessionId: running.id, surface: null },
    { kind: "resume", targetSessionId: running.id, surface: null, changes: null },
  ]);

  await store.updateTask(taskId, { deviceId: laptop });
  expect(await errors([start()])).toEqual([
    "INB-1 runs on another computer. Send it there, or pick another computer in its details.",
  ]);
  await store.updateDeviceRow(deviceId, { remoteStart: "off" });
  expect(await errors([start()])).toEqual([
    "Desk doesn't take sessions from elsewhere. Change that in its Settings.",
  ]);
  await store.revokeDevice(deviceId);
  await account.signIn({ email, code: "given" });
  expect(await errors([start()])).toEqual(["That computer isn't signed in to Tavrenly anymore."]);
});

test("what an agent asked before somebody signed in anew here is left to its terminal", async () => {
  await authState();
  updateDevice({ deviceId });
  const { id: sessionId } = await store.createSession({
    taskId,
    agent: "claude",
    status: "running",
    deviceId,
  });
  const expiresAt = new Date(Date.now() + 60_000).toISOString();
  const ask = () => store.createAsk({ sessionId, deviceId, kind: "question", text: "Red?", expiresAt });
  expect(await answerAskAction((await ask()).id, "Yes")).toEqual({ ok: true, refresh: true });
  const { id } = await ask();
  await account.signIn({ email, code: "given" });
  expect(await answerAskAction(id, "Yes")).toMatchObject({ message: "Answer it in the agent's terminal." });
  expect(await store.getAsk(id)).toMatchObject({ status: "withdrawn", answer: null });
});

test("without an account there is no other computer", async () => {
  freshStart();
  taskId = (await store.createTask({ title: "Task" })).id;
  expect(await start()).toMatchObject({ error: "Sign in to Tavrenly Cloud to use your other computers." });
});
