/*
 * Checks the rules of signing in at the level of requests: how often the service is asked, whose
 * plan may be changed, what a sign-in that still lacks its code may reach, and what signing out
 * ends. The first tests each start an app that is already signed in, while the last group shares
 * one hosted app where each browser has its own sign-in. All of them use one cloud, whose list of
 * requests, database and mailbox are read directly. Each account has its own address, or is reused
 * only where leftovers do no harm.
 */
import { createHash, randomBytes } from "node:crypto";
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { startHosted } from "./hosted-app.ts";
import { startSignedIn } from "./signed-in.ts";

let cloud: Cloud;
beforeAll(async () => {
  cloud = await startCloud();
});
afterAll(() => cloud.stop());

/**
 * The list of requests grows for the whole file, so a caller notes its length first and looks only
 * at what came after.
 */
const lines = (from: number) => cloud.requests.slice(from).map(({ line }) => line);

test("a page and an action ask once who is signed in", async () => {
  const { request, actions } = await startSignedIn(cloud, { email: "ada@example.com" });
  for (const ask of [() => request("/today"), () => actions.createTaskAction({ title: "Once" })]) {
    // Each try makes a new request and counts only what was asked since. Repeated tries may create
    // "Once" several times, which the check below allows.
    const asked = async () => {
      const before = cloud.requests.length;
      await ask();
      return lines(before).filter((line) => line === "GET /auth/v1/user").length;
    };
    // The server's own work asks now and then, too.
    await expect.poll(asked).toBe(1);
  }
  expect(await (await request("/inbox")).text()).toContain("Once");
});

test("a window that still shows another account changes nothing of this one", async () => {
  const other = await cloud.signIn({ email: "dora@example.com" });
  const { id, request } = await startSignedIn(cloud, { email: "ada@example.com" });
  // The header names the account whose plan the window shows. The sign-in is the same in both
  // calls, so only this header can make the difference.
  const fromWindowOf = (owner: string) =>
    request("/api/actions/createTaskAction", {
      method: "POST",
      headers: { "content-type": "application/json", "x-tavrenly-plan": owner },
      body: JSON.stringify([{ title: "Whose?" }]),
    });
  // The other account's window gets 412 and changes nothing. The window of the signed-in account
  // gets 200.
  expect([(await fromWindowOf(other.id)).status, (await fromWindowOf(id)).status]).toEqual([412, 200]);
});

test("while a code is due nobody sees or changes anything of the plan", async () => {
  const { request, actions } = await startSignedIn(cloud, { email: "bob@example.com", code: "due" });
  // Pages send the visitor to the code form, while the data addresses below answer 401, since a
  // script can do nothing with a redirect to a form.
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
  // The state still answers, but as if nobody were signed in, so an open window can keep asking.
  expect(await (await request("/api/state")).json()).toMatchObject({ waiting: [], signedIn: false });
  await expect(actions.createTaskAction({ title: "Too early" })).rejects.toThrow(
    "Finish signing in with your two-factor code first.",
  );
  // Signing out must work without the code, or someone who has lost the authenticator would be
  // stuck.
  expect(await actions.signOutAction()).toMatchObject({ redirect: "/login" });
});

test("signing out ends what an agent may do here, also without the service", async () => {
  const token = `tns_${randomBytes(32).toString("base64url")}`;
  const sessionId = "0123456789abcdef";
  // The app's settings hold only the hash of the token, while the agent shows the token itself.
  // The entry must be filed under the SHA-256 in hex to be found.
  const hash = createHash("sha256").update(token).digest("hex");
  // Valid for one more minute, so a refusal at the end comes from signing out and not from age.
  const entry = { sessionId, taskId: 7, issuedAt: "", expires: Date.now() + 60_000 };
  const app = await startSignedIn(
    cloud,
    { email: "cleo@example.com" },
    { device: { sessionTokens: { [hash]: entry } } },
  );
  // The entry names task 7 and this session, so both are added for the account. PostgreSQL carries
  // out the insert inside `with` although the main statement does not read from it.
  await cloud.database.query(
    `with task as (
        insert into public.tasks (user_id, id, title, created_at, updated_at) values ($1, 7, 'Sail', '', '')
      )
      insert into public.sessions (user_id, id, task_id, agent, status, started_at)
        values ($1, $2, 7, 'claude', 'running', '')`,
    [app.id, sessionId],
  );
  // The session's folder is made by hand, so that its removal can be seen afterwards.
  const ofAgent = join(app.folder, "data/sessions", sessionId);
  mkdirSync(ofAgent, { recursive: true });
  const agent = await app.connectAgent(token);
  // Shows that the token works before signing out. Without this, the refusal at the end would
  // prove nothing.
  expect((await agent.listTools()).tools).not.toHaveLength(0);

  await cloud.whileStopped(async () => {
    // Ending the sign-ins of other devices needs the service. While it is silent this fails as a
    // whole, and the sign-in here stays.
    await expect(app.actions.signOutEverywhereAction()).rejects.toThrow(
      "Couldn't verify your Tavrenly sign-in.",
    );
    expect(existsSync(app.session)).toBe(true);
    // Signing out only here does not depend on the service and has to succeed while it is stopped.
    expect(await app.actions.signOutAction()).toMatchObject({ redirect: "/login" });
  });
  expect([existsSync(app.session), existsSync(ofAgent)]).toEqual([false, false]);
  // The same connection as before: an agent that is already connected loses its access, too.
  await expect(agent.listTools()).rejects.toThrow("takes no more calls from this session");
  expect((await app.request("/today")).headers.get("location")).toBe("/login");
});

describe("the hosted service", () => {
  let app: Awaited<ReturnType<typeof startHosted>>;
  beforeAll(async () => {
    app = await startHosted(cloud);
  });

  test("shows each browser the plan of whoever signed in there", async () => {
    // The visits start together and overlap, so a sign-in shared between browsers would show one
    // person's task to another.
    const visits = ["eve", "finn", "gus"].map(async (name) => {
      const { ask } = await app.signIn({ email: `${name}@example.com` });
      await ask("/api/actions/createTaskAction", [{ title: `Of ${name}` }]);
      const page = await (await ask("/inbox")).text();
      // A title may occur several times in a page. The set folds repeats together, and any other
      // person's title would add a member.
      expect(new Set(page.match(/Of (eve|finn|gus)/g))).toEqual(new Set([`Of ${name}`]));
      await ask("/api/actions/signOutAction", []);
      expect((await ask("/today")).headers.get("location")).toBe("/login");
    });
    await Promise.all(visits);
  });

  test("leaves an open page as it is while nobody can tell whose it is", async () => {
    const { id, ask } = await app.signIn({ email: "ida@example.com" });
    const owner = async () => (await (await ask("/api/state")).json()).owner;
    expect(await owner()).toBe(id);
    // The service can't be asked, so the answer is an error and not "nobody", which would make an
    // open page give up its plan.
    await cloud.whileStopped(async () => expect((await ask("/api/state")).status).toBe(503));
    // Now the service answers and the sign-in is really gone, so the owner becomes null.
    await cloud.database.query("delete from auth.sessions where user_id = $1", [id]);
    expect(await owner()).toBeNull();
  });

  test("signs in the browser that asked for a link, and goes on to what its owner wanted", async () => {
    const page = await app.open("/login?next=%2Fsettings%2Faccount");
    await page.getByRole("button", { name: "Create an account" }).click();
    await page.getByLabel("Email", { exact: true }).fill("hugo@example.com");
    // The pattern fits both the password and its repetition, so they get the same text.
    for (const field of await page.getByLabel(/^Password/).all())
      await field.fill("a lake, a lamp, a ladder");
    await page.keyboard.press("Enter");
    await page.getByText("If hugo@example.com can get an account").waitFor();
    // Opened in the same browser that asked, which is then signed in itself and goes on to the
    // page named in `next`.
    await page.goto(cloud.mailbox.at(-1)!.link);
    await page.waitForURL("/settings/account");
    await page.getByRole("button", { name: "Sign out", exact: true }).click();
    await page.waitForURL("/login");
    // Signing out has to take away each cookie whose name starts with "sb-", not just end the
    // session on the server.
    expect((await page.context().cookies()).filter(({ name }) => name.startsWith("sb-"))).toEqual([]);
  });

  test("takes a reset link that leads to it at once, from the browser that asked for it alone", async () => {
    const { email } = await cloud.signIn({ email: "ines@example.com" });
    const page = await app.open("/login");
    await page.getByRole("button", { name: "Forgot your password?" }).click();
    await page.getByLabel("Email").fill(email);
    await page.keyboard.press("Enter");
    await page.getByText(`If an account uses ${email}, we sent it a link`).waitFor();
    // Takes the e-mailed link apart and builds one that leads to the app directly. The `&` relies
    // on the return address already having a query.
    const mail = new URL(cloud.mailbox.at(-1)!.link).searchParams;
    const link = `${mail.get("redirect_to")}&token_hash=${mail.get("token")}`;
    // This browser did not ask for the link and is turned away. It goes first, so the visit after
    // it also shows that a refused try does not use up the link.
    const phone = await app.open(link);
    await phone.getByText("Open the link in the browser where you asked for it").waitFor();
    await page.goto(link);
    await page.waitForURL("/login/new-password");
  });
});
