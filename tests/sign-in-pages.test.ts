import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { codeOf } from "../tools/cloud/sign-in/codes.ts";
import { type App, startApp } from "./app.ts";

const PASSWORD = "a lake, a lamp, a ladder";

let cloud: Cloud;
let app: App;
beforeAll(async () => {
  cloud = await startCloud();
  app = await startApp({ seed: "empty", device: { withoutAccount: false }, env: envOf(cloud) });
});
afterAll(() => cloud.stop());
beforeEach(async () => {
  await app.actions.signOutAction();
});

const envOf = ({ url, key }: Cloud) => ({ SUPABASE_URL: url, SUPABASE_PUBLISHABLE_KEY: key });

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const heading = (page: Page, name: string) => page.getByRole("heading", { name, exact: true }).waitFor();

async function fill(page: Page, fields: Record<string, string>) {
  for (const [label, text] of Object.entries(fields))
    await page.getByLabel(label, { exact: true }).fill(text);
}

async function signIn(page: Page, email: string) {
  await fill(page, { Email: email, Password: PASSWORD });
  await page.keyboard.press("Enter");
}

/** Opens the last e-mailed link in a browser that knows nothing of the planner's window. */
async function openLink(page: Page): Promise<string> {
  const browser = await page.context().browser()!.newContext();
  const tab = await browser.newPage();
  await tab.goto(cloud.mailbox.at(-1)!.link);
  const text = await tab.innerText("main");
  await browser.close();
  return text;
}

test("a new account opens with its e-mailed link, gets an authenticator and asks for its code from then on", async () => {
  const page = await app.open("/login");
  await button(page, "Create an account").click();
  await fill(page, { Email: "eve@example.com", "Password again": PASSWORD });
  await page.getByLabel(/^Password(?! again)/).fill("a lake, a lamp");
  await page.keyboard.press("Enter");
  await page.getByRole("alert").getByText("The two passwords don't match.").waitFor();
  await page.getByLabel(/^Password(?! again)/).fill(PASSWORD);
  await page.keyboard.press("Enter");
  await page.getByRole("status").getByText("If eve@example.com can get an account").waitFor();
  expect(await openLink(page)).toContain("Go back to the Tavrenly app to continue. You can close this tab.");

  await page.waitForURL("/today");
  await page.getByRole("navigation", { name: "Main" }).getByRole("link", { name: "Learning" }).waitFor();
  await page.getByRole("link", { name: "Set up 2FA" }).click();
  await button(page, "Can't scan it? Show the key").click();
  const key = (await page.locator("code").innerText()).replaceAll(" ", "");
  await page
    .getByLabel("Code from the app")
    .pressSequentially(`a${codeOf(key).slice(0, 3)} ${codeOf(key).slice(3)}9`);
  await page.keyboard.press("Enter");
  await heading(page, "Two-factor sign-in is on");
  // It outlasts what has the page read again.
  await page.reload();
  await page.getByRole("link", { name: "Continue" }).click();
  await page.waitForURL("/settings/security");

  await button(page, "Account: eve@example.com").click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.waitForURL("/login");
  await signIn(page, "eve@example.com");
  await heading(page, "Two-factor code");
  expect((await app.request("/today")).headers.get("location")).toBe("/login/verify");
  await page.keyboard.type(codeOf(key));
  await page.keyboard.press("Enter");
  await page.waitForURL("/today");
});

test("the waiting window goes on when Google or a reset link was opened in a browser", async () => {
  const page = await app.open("/login");
  const tab = page.context().waitForEvent("page");
  await button(page, "Continue with Google").click();
  await (await tab).getByText("You can close this tab.").waitFor();
  await page.waitForURL("/today");

  const { email } = await cloud.signIn({ email: "rosa@example.com" });
  await button(page, "Account: grace@example.com").click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await button(page, "Forgot your password?").click();
  await fill(page, { Email: email });
  await page.keyboard.press("Enter");
  await page.getByText(`If an account uses ${email}, we sent it a link`).waitFor();
  await openLink(page);
  await page.waitForURL("/login/new-password");
  await page.keyboard.type("another lake, another lamp");
  await page.getByLabel("New password again").fill("another lake, another lamp");
  await page.keyboard.press("Enter");
  await page.waitForURL("/today");
});

test("what was being typed waits for its own plan", async () => {
  const page = await app.open("/login");
  await button(page, "Continue without an account").click();
  await page.waitForURL("/today");
  await app.actions.createTaskAction({ title: "Mine" });
  await page.goto("/inbox?task=INB-1");
  await page.keyboard.press("c");
  await page.getByRole("dialog").waitFor();
  await page.keyboard.type("Half a thought");

  const other = await page.context().newPage();
  await other.goto("/login");
  await signIn(other, (await cloud.signIn()).email);
  await other.waitForURL("/today");
  await page.bringToFront();
  await button(page, "Account: ada@example.com").waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);

  await button(page, "Account: ada@example.com").click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await button(page, "Continue without an account").click();
  const line = page.getByRole("dialog").getByRole("textbox").first();
  await expect.poll(() => line.inputValue()).toBe("Half a thought");
});
