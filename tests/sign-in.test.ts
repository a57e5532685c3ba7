import { createHash, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { newFolder, startApp } from "./app.ts";

let cloud: Cloud;
beforeAll(async () => {
  cloud = await startCloud();
});
afterAll(() => cloud.stop());

type Person = Parameters<Cloud["signIn"]>[0];

/** A planner that reaches the cloud service, on a computer that keeps this person's sign-in. */
async function startSignedIn(person: Person, device: Parameters<typeof newFolder>[0] = {}) {
  const { stored, ...who } = await cloud.signIn(person);
  const folder = newFolder({ withoutAccount: false, userId: who.id, ...device });
  const session = join(folder, "data/session.json");
  writeFileSync(session, JSON.stringify(stored));
  const app = await startApp({
    folder,
    env: { SUPABASE_URL: cloud.url, SUPABASE_PUBLISHABLE_KEY: cloud.key },
  });
  return { ...app, ...who, session };
}

const lines = (from: number) => cloud.requests.slice(from).map(({ line }) => line);

test("a page and an action ask once who is signed in", async () => {
  const { request, actions } = await startSignedIn({ email: "ada@example.com" });
  for (const ask of [() => request("/today"), () => actions.createTaskAction({ title: "Once" })]) {
    const before = cloud.requests.length;
    await ask();
    expect(lines(before).filter((line) => line === "GET /auth/v1/user")).toHaveLength(1);
  }
  expect(await (await request("/inbox")).text()).toContain("Once");
});

test("a window that still shows another account changes nothing of this one", async () => {
  const other = await cloud.signIn({ email: "dora@example.com" });
  const { id, request } = await startSignedIn({ email: "ada@example.com" });
  const fromWindowOf = (owner: string) =>
    request("/api/actions/createTaskAction", {
      method: "POST",
      headers: { "content-type": "application/json", "x-tavrenly-plan": owner },
      body: JSON.stringify([{ title: "Whose?" }]),
    });
  expect([(await fromWindowOf(other.id)).status, (await fromWindowOf(id)).status]).toEqual([412, 200]);
});

test("while a code is due nobody sees or changes anything of the plan", async () => {
  const { request, actions } = await startSignedIn({ email: "bob@example.com", code: "due" });
  for (const path of ["/today", "/settings/planning"]) {
    const page = await request(path);
    expect([path, page.status, page.headers.get("location")]).toEqual([path, 307, "/login/verify"]);
  }
  for (const path of [
    "/api/palette",
    "/api/tasks/closed",
    "/api/attachments/1",
    "/api/areas/inbox/picture",
  ]) {
    expect([path, (await request(path)).status]).toEqual([path, 401]);
  }
  expect(await (await request("/api/state")).json()).toMatchObject({ waiting: [], signedIn: false });
  await expect(actions.createTaskAction({ title: "Too early" })).rejects.toThrow(
    "Finish signing in with your two-factor code first.",
  );
  expect(await actions.signOutAction()).toMatchObject({ redirect: "/login" });
});

test("signing out ends what an agent may do here, also without the service", async () => {
  const token = `tns_${randomBytes(32).toString("base64url")}`;
  const sessionId = "0123456789abcdef";
  const hash = createHash("sha256").update(token).digest("hex");
  const entry = { sessionId, taskId: 7, issuedAt: "", expires: Date.now() + 60_000 };
  const app = await startSignedIn({ email: "cleo@example.com" }, { sessionTokens: { [hash]: entry } });
  await cloud.database.query(
    `with task as (
        insert into public.tasks (user_id, id, title, created_at, updated_at) values ($1, 7, 'Sail', '', '')
      )
      insert into public.sessions (user_id, id, task_id, agent, status, started_at)
        values ($1, $2, 7, 'claude', 'running', '')`,
    [app.id, sessionId],
  );
  const ofAgent = join(app.folder, "data/sessions", sessionId);
  mkdirSync(ofAgent, { recursive: true });
  const agent = await app.connectAgent(token);
  expect((await agent.listTools()).tools).not.toHaveLength(0);

  await cloud.whileStopped(async () => {
    await expect(app.actions.signOutEverywhereAction()).rejects.toThrow(
      "Couldn't verify your Tavrenly sign-in.",
    );
    expect(existsSync(app.session)).toBe(true);
    expect(await app.actions.signOutAction()).toMatchObject({ redirect: "/login" });
  });
  expect([existsSync(app.session), existsSync(ofAgent)]).toEqual([false, false]);
  await expect(agent.listTools()).rejects.toThrow("takes no more calls from this session");
  expect((await app.request("/today")).headers.get("location")).toBe("/login");
});

test("the hosted service shows each browser the plan of whoever signed in there", async () => {
  const env = {
    OMBRISK_MODE: "web",
    HOSTNAME: "127.0.0.1",
    OMBRISK_UI_SECRET: randomBytes(32).toString("hex"),
  };
  const { url } = await startApp({
    env: { ...env, SUPABASE_URL: cloud.url, SUPABASE_PUBLISHABLE_KEY: cloud.key },
  });
  const browsers = ["eve", "finn", "gus"].map(async (name) => {
    const { stored, session } = await cloud.signIn({ email: `${name}@example.com` });
    const value = `base64-${Buffer.from(JSON.stringify(session)).toString("base64url")}`;
    const cookie = Object.keys(stored).map(
      (key) => `${key}.0=${value.slice(0, 3000)}; ${key}.1=${value.slice(3000)}`,
    );
    const call = async (action: string, given: unknown[]) => {
      const headers = { cookie: cookie.join(), origin: url, "content-type": "application/json" };
      return fetch(`${url}/api/actions/${action}`, { method: "POST", headers, body: JSON.stringify(given) });
    };
    await call("createTaskAction", [{ title: `Of ${name}` }]);
    const page = await (await fetch(`${url}/inbox`, { headers: { cookie: cookie.join() } })).text();
    expect(new Set(page.match(/Of (eve|finn|gus)/g))).toEqual(new Set([`Of ${name}`]));

    const left = await call("signOutAction", []);
    expect(left.headers.getSetCookie().every((cookie) => /^sb-\S+=; .*Max-Age=0/.test(cookie))).toBe(true);
    expect(
      (await fetch(`${url}/today`, { headers: { cookie: cookie.join() }, redirect: "manual" })).status,
    ).toBe(307);
  });
  await Promise.all(browsers);
});
