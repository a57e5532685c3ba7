import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { startSignedIn } from "./signed-in.ts";

type Computer = Awaited<ReturnType<typeof startSignedIn>>;

let cloud: Cloud;
let desk: Computer;
let laptop: Computer;
const ada = { email: "ada@example.com", code: "given" } as const;

beforeAll(async () => {
  cloud = await startCloud();
  [desk, laptop] = await Promise.all([
    startSignedIn(cloud, ada, { agents: true, device: { name: "Desk" } }),
    startSignedIn(cloud, ada, { device: { name: "Laptop" } }),
  ]);
});
afterAll(() => cloud.stop());

const stateOf = async ({ request }: Pick<Computer, "request">) => (await request("/api/state")).json();

async function row<T = string>(statement: string, ...values: unknown[]): Promise<T | undefined> {
  const { rows } = await cloud.database.query<{ value: T }>(`select (${statement}) as value`, values);
  return rows[0]?.value ?? undefined;
}

/** The computer's id, once the account knows it by this name. */
const idOf = (name: string) =>
  vi.waitFor(
    async () => {
      const id = await row("select id from devices where name = $1 and revoked_at is null", name);
      return id ?? expect.fail(`No computer is called ${name}`);
    },
    { timeout: 60_000, interval: 100 },
  );

/** A new task that runs on the computer only. */
async function taskOn(deviceId: string, title = "Tidy up"): Promise<number> {
  const { key } = await laptop.actions.createTaskAction({ title, deviceId });
  return (await row<number>("select id::int from tasks where key = $1", key))!;
}

test("a session asked for on one computer starts on the other, once its user allows it", async () => {
  const deviceId = await idOf("Desk");
  const taskId = await taskOn(deviceId);
  expect(await laptop.actions.startSessionAction(taskId, "claude")).toMatchObject({ remote: true, deviceId });
  expect(await laptop.actions.requestSessionAction(taskId, "claude", deviceId, "")).toMatchObject({
    message: "Sent to Desk: allow it there to start.",
  });
  const held = async () => (await stateOf(desk)).approvals;
  await expect.poll(held).toMatchObject([{ kind: "start", from: "the web app or another computer" }]);

  // Whoever asked hears of the session, though the account doesn't at first.
  cloud.failNext("PATCH /rest/v1/launch_requests");
  const [{ id }] = await held();
  expect(await desk.actions.approveLaunchAction(id)).toMatchObject({ ok: true });
  const request = async () => (await stateOf(laptop)).requests[0];
  await expect.poll(request).toMatchObject({ status: "launched", deviceName: "Desk" });
  const { sessionId } = await request();
  expect((await laptop.request(`/sessions?s=${sessionId}`)).status).toBe(200);
});
