/*
 * Walks through signing in, signing out and account security in a real browser, against a local
 * cloud service that the tests can read, stop or make fail. The shared app holds one sign-in for
 * all its windows, so each test begins signed out, and one window can change the account under
 * another. Links from e-mails are opened in a separate browser, after which `follow` makes the
 * waiting window ask for news. Tests that provoke server errors start an app of their own with
 * errors ignored.
 */
import type { Page, Route } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { codeOf } from "../tools/cloud/sign-in/codes.ts";
import { type App, answersInput, asksToClose, startApp } from "./app.ts";
import { reach } from "./signed-in.ts";

const PASSWORD = "a lake, a lamp, a ladder";

let cloud: Cloud;
let app: App;
beforeAll(async () => {
  cloud = await startCloud();
  // The cloud has to run first, since the app is given its address through the environment. Here
  // `withoutAccount: false` makes the app ask for a sign-in.
  app = await startApp({ seed: "empty", device: { withoutAccount: false }, env: reach(cloud) });
});
afterAll(() => cloud.stop());
beforeEach(async () => {
  // Signing in belongs to the app and not to a browser, so closing the pages would not end it.
  await app.actions.signOutAction();
});

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const heading = (page: Page, name: string) => page.getByRole("heading", { name, exact: true }).waitFor();

const toast = (page: Page, text: string) => page.getByRole("status").filter({ hasText: text }).waitFor();

async function fill(page: Page, fields: Record<string, string>) {
  // Fields are filled in the order they are written. Exact labels keep "Password" from also
  // matching "Password again".
  for (const [label, text] of Object.entries(fields))
    await page.getByLabel(label, { exact: true }).fill(text);
}

async function signIn(page: Page, email: string) {
  await fill(page, { Email: email, Password: PASSWORD });
  // Enter submits from the field filled last, so no button has to be found.
  await page.keyboard.press("Enter");
}

async function leave(page: Page) {
  await page.getByRole("button", { name: /^Account: / }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.waitForURL("/login");
  // The address changes before the page can take keys, so callers that type at once need this
  // wait.
  await answersInput(page);
}

/**
 * Loads the page in full and returns only once it answers input. Text typed earlier could be lost
 * or go unnoticed.
 */
async function goTo(page: Page, path: string) {
  await page.goto(path);
  await answersInput(page);
}

/** Where these pages send whoever belongs on another. */
const sendsOn = (...paths: string[]) =>
  Promise.all(paths.map(async (path) => (await app.request(path)).headers.get("location")));

/** Has the page ask at once what has changed. */
const follow = (page: Page) => page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));

/** Opens the last e-mailed link in a browser that knows nothing of the planner's window. */
async function openLink(page: Page): Promise<string> {
  // A new context has no cookies or storage of the planner's window, so the link has to work
  // without them.
  const browser = await page.context().browser()!.newContext();
  const tab = await browser.newPage();
  await tab.goto(cloud.mailbox.at(-1)!.link);
  const text = await tab.innerText("main");
  await browser.close();
  return text;
}

test("a new account opens with its e-mailed link, gets an authenticator and asks for its code from then on", async () => {
  // Signed out, both pages lead to sign-in, but only the setup page keeps where the visitor wanted
  // to go.
  expect(
    await sendsOn("/login/verify?next=%2Fsettings%2Faccount", "/login/setup?next=%2Fsettings%2Fsecurity"),
  ).toEqual(["/login", "/login?next=%2Fsettings%2Fsecurity"]);
  const page = await app.open("/login");
  await button(page, "Create an account").click();
  await fill(page, { Email: "eve@example.com", "Password again": PASSWORD });
  // Too short on purpose, so it differs from the second password. The pattern matches labels that
  // begin with "Password" unless " again" follows.
  await page.getByLabel(/^Password(?! again)/).fill("a lake, a lamp");
  await page.keyboard.press("Enter");
  await page.getByRole("alert").getByText("The two passwords don't match.").waitFor();
  await page.getByLabel(/^Password(?! again)/).fill(PASSWORD);
  await page.keyboard.press("Enter");
  // The wording leaves open whether the address already has an account.
  await page.getByRole("status").getByText("If eve@example.com can get an account").waitFor();
  expect(await openLink(page)).toContain("Go back to the Tavrenly app to continue. You can close this tab.");

  // The link was opened elsewhere, so this window has to ask before it can know that the account
  // is confirmed.
  await follow(page);
  await page.waitForURL("/today");
  await page.getByRole("navigation", { name: "Main" }).getByRole("link", { name: "Learning" }).waitFor();
  await page.getByRole("link", { name: "Set up 2FA" }).click();
  await button(page, "Can't scan it? Show the key").click();
  // The key is shown in groups, and the spaces must go before codes can be made from it.
  const key = (await page.locator("code").innerText()).replaceAll(" ", "");
  // For the code 123456 this types "a123 4569". It is accepted only if the field drops the letter
  // and the space and takes no seventh digit.
  await page
    .getByLabel("Code from the app")
    .pressSequentially(`a${codeOf(key).slice(0, 3)} ${codeOf(key).slice(3)}9`);
  await page.keyboard.press("Enter");
  await heading(page, "Two-factor sign-in is on");
  // It outlasts what has the page read again.
  await page.reload();
  await page.getByRole("link", { name: "Continue" }).click();
  await page.waitForURL("/settings/security");

  await leave(page);
  await signIn(page, "eve@example.com");
  await heading(page, "Two-factor code");
  // The password is accepted but the code is still due, so every path asked for here leads to the
  // code page. Only the new-password page is remembered as the place to go on to.
  expect(await sendsOn("/today", "/login", "/login/new-password", "/login/setup?add=1")).toEqual([
    "/login/verify",
    "/login/verify",
    "/login/verify?next=/login/new-password",
    "/login/verify",
  ]);
  await page.keyboard.type(codeOf(key));
  await page.keyboard.press("Enter");
  await page.waitForURL("/today");
  // Once the code is given, the sign-in pages send people on: to today, to the page named in
  // `next`, or from setup to the security settings.
  expect(await sendsOn("/login", "/login/verify?next=%2Fsettings%2Faccount", "/login/setup")).toEqual([
    "/today",
    "/settings/account",
    "/settings/security",
  ]);
});

test("the waiting window goes on when Google or a reset link was opened in a browser", async () => {
  // A page has to exist before its requests can be stopped, so a harmless one is opened first and
  // the sign-in page only after that.
  const page = await app.open("/auth/done");
  // The browser may be quicker than the window's first look at the state.
  await page.route("**/api/state", (route) => route.abort());
  await goTo(page, "/login");
  // Begins to wait before the click, since the new tab could open before a later wait had started.
  const tab = page.context().waitForEvent("page");
  await button(page, "Continue with Google").click();
  await (await tab).getByText("You can close this tab.").waitFor();
  // Released only after the tab is done, so the window learns of the sign-in through `follow` and
  // not by an earlier look.
  await page.unroute("**/api/state");
  await follow(page);
  await page.waitForURL("/today");

  const { email } = await cloud.signIn({ email: "rosa@example.com" });
  // The window is still signed in through Google, and the reset form can be reached only from the
  // sign-in page.
  await leave(page);
  await button(page, "Forgot your password?").click();
  await fill(page, { Email: email });
  await page.keyboard.press("Enter");
  await page.getByText(`If an account uses ${email}, we sent it a link`).waitFor();
  await openLink(page);
  await follow(page);
  await page.waitForURL("/login/new-password");
  // Typed without choosing a field, so the page must have put the focus on the new password by
  // itself.
  await page.keyboard.type("another lake, another lamp");
  await page.getByLabel("New password again").fill("another lake, another lamp");
  await page.keyboard.press("Enter");
  await page.waitForURL("/today");
});

test("what is being typed waits for its own plan, also where another has a task of the same number", async () => {
  const { email } = await cloud.signIn();
  const page = await app.open("/login");
  await signIn(page, email);
  await page.waitForURL("/today");
  // The first task in the account's plan. The plan without an account gets its own first task
  // below, so both are INB-1 and only the plan tells them apart.
  await app.actions.createTaskAction({ title: "Of the account", description: "Theirs" });
  await leave(page);
  await button(page, "Continue without an account").click();
  await page.waitForURL("/today");
  await app.actions.createTaskAction({ title: "Of this computer" });
  await goTo(page, "/inbox?task=INB-1");
  await page.getByLabel("Description").click();
  // Left unsaved: the focus is still in the description when the account changes.
  await page.keyboard.type("Half a thought");

  // Somebody signs in beside it, and the window learns that only as it saves.
  await page.route("**/api/state", (route) => route.abort());
  const other = await page.context().newPage();
  await other.goto("/login");
  await signIn(other, email);
  await other.waitForURL("/today");
  // Takes the focus from the description, which starts the save. The reply tells this window that
  // another account is signed in now.
  await page.getByLabel("Title").click();
  await button(page, `Account: ${email}`).waitFor();
  // The half thought belongs to the other plan's INB-1 and must not show up in this one.
  expect(await page.getByLabel("Description").textContent()).toBe("Theirs");
  await answersInput(page);
  await page.unroute("**/api/state");
  // The key opens the form for a new task, and the words typed there belong to the account's plan.
  await page.keyboard.press("c");
  await page.keyboard.type("Half a task");
  expect(await asksToClose(page)).toBe(true);

  await leave(other);
  // The other window signed out for both, and this one finds out only when it asks.
  await follow(page);
  await page.waitForURL("/login");
  await button(page, "Continue without an account").click();
  await page.waitForURL("/today");
  // The unfinished task was begun under the account, so its form must not open in the plan without
  // one.
  expect(await page.getByRole("dialog").count()).toBe(0);
  // Changes the description while the half thought is still waiting in the browser. Neither text
  // may replace the other, so both are expected, the waiting one first.
  await app.actions.updateTaskAction(1, { description: "By an agent" });
  await goTo(page, "/inbox?task=INB-1");
  await expect.poll(() => page.getByLabel("Description").textContent()).toBe("Half a thoughtBy an agent");
  // Read from the server this time, which shows that the waiting words were saved and not just
  // displayed.
  await expect.poll(async () => (await app.request("/inbox?task=INB-1")).text()).toContain("Half a thought");

  await page.getByRole("link", { name: "Sign in" }).click();
  await signIn(page, email);
  // Back in its own plan, the form opens again by itself with the words that were kept for it.
  await expect
    .poll(() => page.getByRole("dialog").getByRole("textbox").first().inputValue())
    .toBe("Half a task");
});

test("a form from before an update has its page loaded again", async () => {
  // An app of its own, because this test causes an error on the server that would otherwise count
  // as a failure.
  const page = await (await startApp({ env: reach(cloud), errors: "ignore" })).open("/login");
  // Next.js finds a server action by this header. With another id in it, the form asks for an
  // action that the running server doesn't know, as a page loaded before an update would.
  const byOldName = (route: Route) =>
    route.continue({ headers: { ...route.request().headers(), "next-action": "0".repeat(42) } });
  // Set after the page has loaded and for one request only, so just the form is affected and the
  // new load passes unchanged.
  await page.route("**/login", byOldName, { times: 1 });
  await signIn(page, "ada@example.com");
  await page.getByRole("alert").getByText("Tavrenly was updated.").waitFor();
  // An empty field shows that the page was loaded again, as the address typed before is gone.
  await expect.poll(() => page.getByLabel("Email").inputValue()).toBe("");
});

test("while the service is silent every page offers the way out, and comes back with it and with what was typed", async () => {
  const device = { withoutAccount: false };
  const { open, actions, request } = await startApp({ device, env: reach(cloud), errors: "ignore" });
  const page = await open("/login", { theme: "light" });
  await signIn(page, (await cloud.signIn()).email);
  await page.waitForURL("/today");
  // Visits the paths one after another while the service is stopped, and expects the same message
  // on each.
  const sayWhy = async (...paths: string[]) => {
    for (const path of paths) {
      await page.goto(path);
      await page
        .getByText("Couldn't verify your Tavrenly sign-in. Try again in a moment, or sign out.")
        .waitFor();
    }
  };
  await cloud.whileStopped(() => sayWhy("/today"));
  // Nothing loads the page again here: it has to recover by itself once the service is back, and
  // keep the light theme it was opened with.
  await heading(page, "Today");
  expect(await page.locator("html").getAttribute("data-theme")).toBe("light");

  const { key } = (await actions.createTaskAction({ title: "Said twice" })) as { key: string };
  await goTo(page, `/inbox?task=${key}`);
  await page.getByLabel("Description").click();
  // The words are typed while the service is stopped, and the click on the title makes the page
  // try to save them. The save fails, but the words must stay.
  await cloud.whileStopped(async () => {
    await page.keyboard.type("Half a thought");
    await page.getByLabel("Title").click();
    await toast(page, "Couldn't verify your Tavrenly sign-in.");
  });
  // The service runs again, so the next look at the state is the occasion to send the kept words.
  await follow(page);
  await expect.poll(async () => (await request(`/inbox?task=${key}`)).text()).toContain("Half a thought");

  await cloud.whileStopped(async () => {
    // The sign-in page is visited last, so that is where the sign-out button is pressed. It has to
    // work although the service can't confirm anything.
    await sayWhy("/settings/account", "/login");
    await button(page, "Sign out").click();
    await heading(page, "Sign in");
  });
});

test("a page that fails as it refreshes by itself comes back, with what was being written", async () => {
  const device = { withoutAccount: false };
  const page = await (await startApp({ device, env: reach(cloud), errors: "ignore" })).open("/login");
  const { id, email } = await cloud.signIn({ email: "fay@example.com" });
  await signIn(page, email);
  await heading(page, "Today");
  await answersInput(page);
  await page.keyboard.press("c");
  const title = page.getByLabel("Task title");
  await title.fill("Paint the boat");
  // Queued before the row is added, because the new row is what makes the page refresh and run
  // into these failures.
  for (let times = 0; times < 12; times++) cloud.failNext("GET /rest/v1/areas", { status: 540, code: "" });
  // Written straight to the database and past the app, so the page has to notice the change by
  // itself.
  await cloud.database.query(
    "insert into areas (user_id, name, key, color) values ($1, 'Garden', 'GRD', '#70B192')",
    [id],
  );
  await page.getByText("Tavrenly Cloud doesn't answer. Try again in a moment.").waitFor();
  await heading(page, "Today");
  await expect.poll(() => title.inputValue()).toBe("Paint the boat");
  // The new area proves that a refresh has succeeded in the end. The heading and the title alone
  // could come from the old page.
  await page.getByRole("link", { name: "Garden" }).waitFor();
});

test("any authenticator of an account lets in, one always stays, and with it the password changes and the account goes", async () => {
  const page = await app.open("/settings/account");
  // The account comes with an authenticator, and its secret is returned so that the test can make
  // codes for it.
  const { email, secret } = await cloud.signIn({ email: "dan@example.com", code: "given" });
  await signIn(page, email);
  await page.getByLabel("Code from your authenticator app").fill(codeOf(secret!));
  await page.keyboard.press("Enter");
  await page.waitForURL("/today");
  await goTo(page, "/settings/security");
  // A locator looks the buttons up again at each use, so it also finds the second one after
  // another authenticator is added.
  const removals = page.getByRole("button", { name: "Remove", exact: true });
  expect([await removals.isDisabled(), await removals.getAttribute("title")]).toEqual([
    true,
    "Add another authenticator first",
  ]);

  await button(page, "Add authenticator").click();
  const earlier = page.getByLabel("Code from an authenticator you already have");
  // A wrong code first, then the right one. The refusal is awaited in between, or the second code
  // could be typed before the first was judged.
  for (const code of ["000000", codeOf(secret!)]) {
    await earlier.fill(code);
    await page.keyboard.press("Enter");
    if (code === "000000") await page.getByRole("alert").getByText("That code didn't work.").waitFor();
  }
  await button(page, "Can't scan it? Show the key").click();
  expect(await page.getByText("That code didn't work.").count()).toBe(0);
  const key = (await page.locator("code").innerText()).replaceAll(" ", "");
  await page.getByLabel("Code from the app").fill(codeOf(key));
  await page.keyboard.press("Enter");
  // A second button means that two authenticators are listed now.
  await removals.nth(1).waitFor();

  await leave(page);
  await signIn(page, email);
  // Uses the new authenticator's key, where the first sign-in used the old secret. Either one has
  // to be enough.
  await page.getByLabel("Code from your authenticator app").fill(codeOf(key));
  await page.keyboard.press("Enter");
  await page.waitForURL("/today");
  await goTo(page, "/settings/security");
  await removals.first().click();
  await page.getByText("Takes a code of another authenticator.").waitFor();
  // The first authenticator is being removed, so the code has to come from the second, which is
  // the one that `key` belongs to.
  await page.keyboard.type(codeOf(key));
  await page.keyboard.press("Enter");
  await toast(page, "Authenticator removed.");

  const next = "another lake, another lamp";
  // Fills everything anew for each try and varies only the repeated password. The code is made at
  // the moment of use, as codes expire with time.
  const change = async (again: string) => {
    const fields = { "Current password": PASSWORD, "New password": next, "New password again": again };
    for (const [name, text] of Object.entries(fields)) {
      await page.getByRole("textbox", { name, exact: true }).fill(text);
    }
    await page.getByLabel("Two-factor code").fill(codeOf(key));
    await page.keyboard.press("Enter");
  };
  // The repeated password stops short, so the form must refuse it although the current password
  // and the code are right.
  await change("another lake");
  await toast(page, "The two passwords don't match");
  await change(next);
  await toast(page, "Password changed. Other devices were signed out.");

  // Playwright dismisses a dialog that has no listener, and the deletion would then be called off.
  page.on("dialog", (dialog) => dialog.accept());
  await goTo(page, "/settings/account");
  await page.getByLabel("Two-factor code").fill(codeOf(key));
  await page.getByLabel("Type your email to confirm").fill("somebody@example.com");
  await page.keyboard.press("Enter");
  await toast(page, "Type your account's email to confirm.");
  // A space in front and a capital letter: the address must be accepted in spite of both.
  await page.getByLabel("Type your email to confirm").fill(" Dan@example.com");
  await page.keyboard.press("Enter");
  await page.waitForURL("/login");
  // Uses the changed password, which was right until now. The refusal therefore means that the
  // account is gone.
  await fill(page, { Email: email, Password: next });
  await page.keyboard.press("Enter");
  await page.getByText("That email and password don't match an account.").waitFor();
});
