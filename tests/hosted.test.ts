import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { request } from "node:http";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { answersInput } from "./app.ts";
import { startHosted } from "./hosted-app.ts";
import { startSignedIn } from "./signed-in.ts";
import { connectAgent } from "./signed-in-agent.ts";

let cloud: Cloud;
let app: Awaited<ReturnType<typeof startHosted>>;
beforeAll(async () => {
  cloud = await startCloud();
  app = await startHosted(cloud);
});
afterAll(() => cloud.stop());

type Visitor = Awaited<ReturnType<typeof app.signIn>>;

/** A browser in which the visitor is signed in. */
async function open(path: string, { cookies }: Visitor, options: Parameters<typeof app.open>[1] = {}) {
  const page = await app.open("/login", options);
  await page.context().addCookies(cookies);
  await page.goto(path);
  return page;
}

const heading = (page: Page, name: string) => page.getByRole("heading", { name, exact: true }).waitFor();
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

test("an agent that knows only the address is let in once, uses the whole plan, and can be cut off", async () => {
  const ada = await app.signIn({ email: "ada@example.com" });
  const page = await open("/login", ada);
  const agent = await connectAgent(app.url, async ({ href }) => {
    // The page says so, and goes on trying.
    cloud.failNext("GET /auth/v1/oauth/authorizations");
    await page.goto(href);
    await heading(page, "Allow Claude Code to use Tavrenly?");
    const small = page.waitForEvent("popup");
    await press(page, "Allow");
    // The agent has its sign-in by then.
    await (await small).waitForEvent("close");
    await heading(page, "Connected to Tavrenly");
  });

  const listing = await fetch(`${app.url}/api/mcp`, {
    method: "POST",
    headers: {
      authorization: `Bearer ${agent.token}`,
      accept: "application/json, text/event-stream",
      "content-type": "application/json",
    },
    body: JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/list" }),
  });
  const schemes = (await listing.text()).match(/"securitySchemes":\[\{"type":"oauth2","scopes":\[\]\}\]/g);
  expect([(await agent.listTools()).tools.length, schemes?.length]).toEqual([42, 84]);

  await agent.tell("create_task", { title: "From afar" });
  const looks = () => cloud.requests.filter(({ line }) => line.includes("connected_agents")).length;
  const before = looks();
  for (let visit = 0; visit < 3; visit++) {
    expect(await (await ada.ask("/inbox")).text()).toContain("From afar");
  }
  expect(looks() - before).toBe(1);
  expect(await agent.tell("start_session", { task: "INB-1" })).toContain("planner access only");

  await page.getByRole("link", { name: "Manage connected agents" }).click();
  page.once("dialog", (question) => question.accept());
  await press(page, "Disconnect");
  await page.getByText("No agents yet.").waitFor();
  const refused = await fetch(`${app.url}/api/mcp`, { headers: { authorization: `Bearer ${agent.token}` } });
  expect([refused.status, refused.headers.get("www-authenticate")]).toEqual([
    401,
    `Bearer resource_metadata="${app.url}/.well-known/oauth-protected-resource/api/mcp"`,
  ]);
});

test("whoever has to sign in first comes back to the agent's request, and may say no", async () => {
  const { email, password } = await app.signIn({ email: "bob@example.com" });
  const page = await app.open("/login");
  const refused = connectAgent(app.url, async ({ href }) => {
    await page.goto(href);
    await page.getByText("Sign in to Tavrenly to connect your agent.").waitFor();
    await page.getByLabel("Email").fill(email);
    await page.getByLabel("Password").fill(password);
    await page.keyboard.press("Enter");
    await heading(page, "Allow Claude Code to use Tavrenly?");
    // Where another app takes the agent's address, the page stays.
    const other = await page.context().newPage();
    const json = { ok: true, message: "Not connected. You can close this tab.", redirect: "agent:denied" };
    await other.route("**/denyAgentAction", (route) => route.fulfill({ json }));
    await other.goto(href);
    await press(other, "Deny");
    await other.getByText(json.message).waitFor();
    await other.getByRole("button", { name: "Allow" }).waitFor({ state: "detached" });
    await press(page, "Deny");
  });
  await expect(refused).rejects.toThrow("User denied");
  await page.getByText("You can close this window.").waitFor();
  // It can be answered once.
  await page.goBack();
  await heading(page, "This request has expired");
});

test("people and their agents see nothing of each other, however much they ask at once", async () => {
  const words = ["lighthouse", "windmill"];
  const accounts = words.map(async (word) => {
    const person = await app.signIn({ email: `${word}@example.com` });
    const agent = await connectAgent(app.url, person.letIn);
    const read = async (path: string) => (await person.ask(path)).text();
    const change = async (name: string, ...given: unknown[]) =>
      (await person.ask(`/api/actions/${name}`, given)).text();
    await change("createTaskAction", { title: `Paint the ${word}` });
    const requests = [
      () => read("/inbox"),
      () => read("/api/palette"),
      () => read("/api/state"),
      () => change("createTaskAction", { title: `Visit the ${word}` }),
      () => agent.tell("list_tasks"),
      () => agent.tell("get_task", { task: "INB-1" }),
      () => agent.tell("create_task", { title: `Photo of the ${word}` }),
      () => agent.tell("update_task", { task: "INB-1", status: "done" }),
    ];
    return requests.map((ask) => async () => {
      const answer = await ask();
      expect(words.filter((other) => other !== word && answer.includes(other))).toEqual([]);
      return answer.includes(word);
    });
  });
  const all = (await Promise.all(accounts)).flat();
  const told: boolean[] = [];
  for (let round = 0; round < 8; round++) told.push(...(await Promise.all(all.map((ask) => ask()))));
  expect(told.filter(Boolean).length).toBeGreaterThan(told.length / 2);
  expect(readdirSync(join(app.folder, "data"))).toEqual(["device.json"]);
});

test("a long profile gets in, a stranger's upload is refused before it has arrived, and long texts are saved", async () => {
  const cookie = `profile=${"a".repeat(24_000)}`;
  expect((await fetch(`${app.url}/login`, { headers: { cookie } })).status).toBe(200);

  const upload = request(new URL("/api/actions/createTaskAction", app.url), { method: "POST" });
  upload.write("[");
  const [refusal] = await once(upload, "response");
  upload.destroy();
  expect(refusal.statusCode).toBe(401);

  const eve = await app.signIn({ email: "eve@example.com" });
  const agent = await connectAgent(app.url, eve.letIn);
  const description = "word ".repeat(15_000);
  await eve.ask("/api/actions/createTaskAction", [{ title: "Long", description }]);
  await agent.tell("create_tasks", {
    tasks: Array(9).fill({ title: "Long", description: description.slice(0, 9_000) }),
  });
  const { rows } = await cloud.database.query("select from tasks where title = 'Long'");
  expect(rows).toHaveLength(10);
});

test("while the account is silent open pages stay, a new one says why until it comes, and people can leave", async () => {
  const person = { email: "hal@example.com" };
  const page = await open("/today", await app.signIn(person));
  await answersInput(page);
  await page.keyboard.press("c");
  await page.keyboard.type("Half a sen");
  const browser = page.context();
  // Every answer waits for the silent account first, and a busy machine makes that much longer.
  browser.setDefaultTimeout(100_000);
  await browser.clearCookies({ name: /^sb-/ });
  await browser.addCookies((await app.signIn({ ...person, expired: true })).cookies);

  const other = await browser.newPage();
  const why = other.getByText("Couldn't verify your Tavrenly sign-in.");
  await cloud.whileStopped(async () => {
    const unheard = page.waitForResponse((answer) => /\/api\/state$/.test(answer.url()) && !answer.ok());
    await other.goto("/inbox");
    await why.waitFor();
    expect((await unheard).status()).toBe(503);
  });
  await heading(other, "Inbox");
  await page.keyboard.type("tence");
  await page.getByText("Half a sentence").waitFor();

  await cloud.whileStopped(async () => {
    await other.reload();
    await why.waitFor();
    await press(other, "Sign out");
    await other.waitForURL("/login");
  });
  expect((await browser.cookies()).filter(({ name }) => name.startsWith("sb-"))).toEqual([]);
});

test("what was asked before a sign-out doesn't sign the browser in again, though the account missed that", async () => {
  const { ask } = await app.signIn({ email: "joe@example.com", expired: true });
  const renewed = async (path: string) => (await ask(path)).headers.getSetCookie().length > 0;
  expect(await renewed("/today")).toBe(true);
  cloud.failNext("POST /auth/v1/logout");
  await ask("/api/actions/signOutAction", []);
  expect(await renewed("/today")).toBe(false);
});

test("what was asked before a sign-out doesn't end the next sign-in in that browser", async () => {
  for (const leave of ["signOutAction", "signOutEverywhereAction"]) {
    const { ask } = await app.signIn({ email: "kim@example.com" });
    expect((await ask(`/api/actions/${leave}`, [])).headers.getSetCookie()).not.toEqual([]);
    expect((await ask("/api/state")).headers.getSetCookie()).toEqual([]);
  }
});

test("whoever is signed in and opens a used link reads that it was used", async () => {
  const ivy = await app.signIn({ email: "ivy@example.com" });
  let path = "/auth/callback?next=/login/new-password&error_code=otp_expired";
  for (let next: string | null = path; next; ) {
    path = next;
    next = (await ivy.ask(path)).headers.get("location");
  }
  expect(await (await ivy.ask(path)).text()).toContain("That link was already used or has expired.");
});

test("a new browser is told how to connect an agent until its user has read it", async () => {
  const page = await open("/today", await app.signIn({ email: "finn@example.com" }), { width: 400 });
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  const card = page.getByRole("dialog", { name: "Connect your agent" });
  await card.getByRole("button", { name: "Copy" }).click();
  await page.getByText("Commands copied").waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(
    `claude mcp add --transport http --scope user tavrenly ${app.url}/api/mcp\nclaude mcp login tavrenly`,
  );
  await card.getByRole("tab", { name: "Cursor" }).click();
  const install = new URL((await card.getByRole("link", { name: "Add to Cursor" }).getAttribute("href"))!);
  expect(JSON.parse(atob(install.searchParams.get("config")!))).toEqual({ url: `${app.url}/api/mcp` });

  const kept = page.waitForResponse("**/dismissConnectCardAction");
  await card.getByRole("button", { name: "Not now" }).click();
  await kept;
  await page.goto("/settings/computer");
  await page.waitForURL("/settings/account");
  await card.waitFor({ state: "detached" });
});

test("a signed-in computer connects its agents to the account, without a token", async () => {
  const desk = await startSignedIn(
    cloud,
    { email: "gus@example.com", code: "given" },
    { agents: true, env: { OMBRISK_CLOUD_ORIGIN: app.url } },
  );
  const page = await desk.open("/today");
  await page
    .getByRole("dialog", { name: "Connect your agents to Tavrenly Cloud" })
    .getByRole("button", { name: "Connect" })
    .click();
  await page.getByText("Connected Claude Code and Codex to Tavrenly Cloud. Allow each").waitFor();
  const read = (path: string) => readFileSync(join(desk.folder, path), "utf8");
  for (const file of ["home/.claude.json", "home/.codex/config.toml"]) {
    expect(read(file)).toContain(`${app.url}/api/mcp`);
    expect(read(file)).not.toContain("Bearer");
  }
  const signIns = () => read("stand-ins/started.jsonl").match(/"args":\["mcp","login","tavrenly"\]/g);
  await expect.poll(signIns).toHaveLength(2);

  await page.goto("/settings/mcp");
  expect(await page.getByText("Uses Tavrenly Cloud", { exact: true }).count()).toBe(2);
  await page.getByText("This computer's MCP server").waitFor();

  await page.goto("/settings/computers");
  await press(page, "Sign out");
  await page
    .getByRole("alertdialog", { name: "Sign this computer out?" })
    .getByText("Agents connected to Tavrenly Cloud stay connected")
    .waitFor();
});
