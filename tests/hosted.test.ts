import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { startHosted } from "./hosted-app.ts";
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
  expect(await (await ada.ask("/inbox")).text()).toContain("From afar");
  expect(await agent.tell("start_session", { task: "INB-1" })).toContain("planner access only");

  await cloud.database.query("delete from auth.sessions where oauth_client_id is not null");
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
    await press(page, "Deny");
  });
  await expect(refused).rejects.toThrow("User denied");
  // It can be answered once.
  await page.goBack();
  await heading(page, "This request has expired");
});
