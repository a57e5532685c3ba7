import { copyFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { startApp } from "./app.ts";
import { reach, startSignedIn } from "./signed-in.ts";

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

test("a request that waits for the user is there again after a start, once", async () => {
  const deviceId = await idOf("Desk");
  const taskId = await taskOn(deviceId);
  await laptop.actions.requestSessionAction(taskId, "codex", deviceId, "");
  const held = async () => (await stateOf(desk)).approvals;
  await expect.poll(held).toHaveLength(1);
  const [{ id }] = await held();
  await desk.stop();
  desk = { ...desk, ...(await startApp({ folder: desk.folder, agents: true, env: reach(cloud) })) };
  await expect.poll(held).toMatchObject([{ id }]);
  await desk.actions.denyLaunchAction(id);
  await expect.poll(async () => (await stateOf(laptop)).requests[0]).toMatchObject({ status: "denied" });
  expect(await held()).toEqual([]);
});

test("an agent on one computer asks the other for a session, a folder and a task note", async () => {
  const deviceId = await idOf("Desk");
  const taskId = await taskOn(deviceId);
  const task = await row("select key from tasks where id = $1", taskId);
  await desk.actions.updateDeviceSettingsAction({ remoteStart: "auto", remoteCode: false });
  const agent = await laptop.connectAgent();
  const ask = async (name: string, given: object) => {
    const { content } = await agent.callTool({ name, arguments: { computer: "Desk", task, ...given } });
    return (content as { text: string }[])[0]!.text;
  };

  // It waits for some seconds to tell how it went.
  expect(await ask("start_session", { agent: "claude" })).toMatch(/^(Desk started|Sent to Desk)/);
  await expect.poll(async () => (await stateOf(laptop)).requests[0]).toMatchObject({ status: "launched" });
  expect(await ask("set_folder", { folder: desk.folder })).toContain("waits for the user to allow it");
  const held = async () => (await stateOf(desk)).approvals;
  await expect.poll(held).toMatchObject([{ kind: "folder", from: "an agent, from elsewhere" }]);
  const [{ id }] = await held();
  expect(await desk.actions.approveLaunchAction(id)).toMatchObject({ ok: true });

  // As its desktop app does all the time.
  const display = { id: "1", label: "Left", x: 0, y: 0, width: 1920, height: 1040, primary: true };
  const displays = { displays: [{ ...display, capacity: 24, openCount: 0 }], defaultDisplay: null };
  const exchange = async () => {
    const told = {
      scope: desk.id,
      displays: { ...displays, updatedAt: new Date().toISOString() },
      results: [],
    };
    const answer = await fetch(`${desk.url}/api/desktop/task-notes`, {
      method: "POST",
      headers: { "x-tavrenly-ui": desk.key, "content-type": "application/json" },
      body: JSON.stringify(told),
    });
    return (await answer.json()).requests;
  };
  expect(await exchange()).toEqual([]);
  expect(await ask("show_task_note", {})).toContain(`Queued ${task} on Desk`);
  expect(await exchange()).toMatchObject([{ taskId, displayId: "1" }]);

  const settings = await laptop.request("/settings/mcp");
  expect(await settings.text()).toContain("you start the session there yourself");
});

test("a project's folder on one computer tells the other which of its folders is a copy", async () => {
  const folderOn = (computer: Computer) => {
    const folder = join(computer.folder, "home/site");
    mkdirSync(join(folder, ".git"), { recursive: true });
    writeFileSync(join(folder, ".git/HEAD"), "ref: refs/heads/main");
    return folder;
  };
  const [there, here] = [folderOn(desk), folderOn(laptop)];
  const areaId = (await row("select id from areas limit 1"))!;
  const { id = "" } = await desk.actions.createProjectAction({ name: "Site", areaId });
  expect(await desk.actions.linkFoundFolderAction(id, there)).toMatchObject({ ok: true });
  copyFileSync(join(there, "tavrenly.md"), join(here, "tavrenly.md"));
  writeFileSync(join(laptop.folder, "home/.claude.json"), JSON.stringify({ projects: { [here]: {} } }));
  const { projects } = await laptop.actions.findWorkAction();
  expect(projects).toMatchObject([{ folder: here, joins: { id, name: "Site" } }]);
  expect(await laptop.actions.linkFoundAction([{ kind: "project", id, folder: here }])).toMatchObject({
    message: "Linked 1 folder on this computer",
  });
});

test("a computer that was signed out from another one is closed to its agents, and says once why it asks for a sign-in", async () => {
  const deviceId = await idOf("Desk");
  const page = await desk.open("/today", { language: "pl" });
  const starts = join(desk.folder, "stand-ins/started.jsonl");
  rmSync(starts, { force: true });
  await desk.actions.startSessionAction(await taskOn(deviceId), "claude");
  const tokenOf = (start: string) => JSON.parse(start).env.OMBRISK_TOKEN ?? [];
  const tokens = () => readFileSync(starts, "utf8").trim().split("\n").flatMap(tokenOf);
  const agent = await desk.connectAgent(await vi.waitFor(() => tokens()[0] ?? expect.fail(), 30_000));
  await agent.listTools();
  expect(await laptop.actions.revokeDeviceAction(deviceId)).toMatchObject({ ok: true });
  await expect.poll(async () => (await desk.request("/today")).headers.get("location")).toBe("/login");
  await expect(agent.listTools()).rejects.toThrow("takes no more calls from this session");
  await page.getByText("Ten komputer został wylogowany z Twojego konta").waitFor();
  await page.reload();
  await page.getByRole("button", { name: "Zaloguj się", exact: true }).waitFor();
  expect(await page.getByText("Ten komputer został wylogowany").count()).toBe(0);
});
