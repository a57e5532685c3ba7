import type { Locator, Page, Route } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { type App, startApp } from "./app.ts";

/* The frame around every page: what only a browser can prove. */

let app: App;
beforeAll(async () => {
  app = await startApp();
});

const sidebar = (page: Page) => page.getByRole("navigation", { name: "Main" });
const stored = (page: Page) =>
  page.evaluate(() => JSON.parse(localStorage.getItem("tavrenly:sidebar") ?? "null"));

test("the sidebar is as wide as it was dragged, and hides when it was dragged away", async () => {
  const page = await app.open("/today");
  const handle = page.getByRole("separator", { name: "Sidebar width" });
  const drag = async (to: number) => {
    const { x, width } = (await handle.boundingBox())!;
    const grip = x + width / 2;
    const start = (await sidebar(page).boundingBox())!.width;
    await page.mouse.move(grip, 300);
    await page.mouse.down();
    await page.mouse.move(grip + 50, 300);
    await page.mouse.move(grip + to - start, 300);
    await page.mouse.up();
  };

  await drag(300.4);
  expect(await stored(page)).toEqual({ width: 300, hidden: false });
  await drag(120);
  expect(await stored(page)).toEqual({ width: 200, hidden: false });
  await drag(119);
  expect(await stored(page)).toEqual({ width: 200, hidden: true });
  expect(await sidebar(page).isVisible()).toBe(false);

  await page.mouse.move(3, 400);
  await sidebar(page).getByRole("link", { name: "Personal" }).hover();
  await sidebar(page).getByRole("button", { name: "Personal options" }).click();
  await page.getByRole("menuitem", { name: "Rename" }).click();
  expect(await sidebar(page).getByLabel("Area name").inputValue()).toBe("Personal");
  await page.keyboard.press("Escape");
  await sidebar(page).waitFor({ state: "hidden" });

  const other = await page.context().newPage();
  await other.goto("/today");
  await page.keyboard.press("Control+b");
  await sidebar(other).waitFor();
  expect(await sidebar(other).boundingBox()).toMatchObject({ x: 0, width: 200 });
});

test("in a narrow window the sidebar is a drawer, which the keyboard opens, uses and leaves", async () => {
  const page = await app.open("/today", { width: 700 });
  const menu = page.getByRole("button", { name: "Menu", exact: true });
  await menu.focus();
  for (const open of ["Enter", "Control+b"]) {
    await page.keyboard.press(open);
    await sidebar(page).getByRole("button", { name: "Search (Ctrl+K)" }).waitFor();
    await page.keyboard.press("Shift+Tab");
    expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toMatch(/^Switch to/);
    await page.keyboard.press("Escape");
    await sidebar(page).waitFor({ state: "hidden" });
    expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe("Menu");
  }
  expect(await stored(page)).toBeNull();
});

test("by key, the page is reached past all that the sidebar holds", async () => {
  const page = await app.open("/today");
  const inPage = (name: string) => page.getByRole("main").getByRole("button", { name, exact: true });
  const hasFocus = (control: Locator) => control.evaluate((element) => element === document.activeElement);
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  expect(await hasFocus(inPage("Display"))).toBe(true);
  await sidebar(page).getByRole("link", { name: "Upcoming" }).press("Enter");
  await expect.poll(() => hasFocus(inPage("Everything"))).toBe(true);
  await page.keyboard.press("Control+k");
  await page.keyboard.type("inbox");
  await page.keyboard.press("Enter");
  await expect.poll(() => hasFocus(inPage("New task"))).toBe(true);
  await page.getByRole("button", { name: "Go back" }).press("Enter");
  await inPage("Everything").waitFor();
  await page.keyboard.press("Enter");
  await inPage("Display").waitFor();

  // A dialog over the page keeps the keyboard.
  await page.keyboard.press("c");
  await page.keyboard.press("Control+k");
  await page.keyboard.type("upcoming");
  await page.keyboard.press("Enter");
  await inPage("Everything").waitFor();
  await page.keyboard.type("Call");
  expect(await page.getByLabel("Task title").inputValue()).toBe("Call");
});

test("the sidebar shows the row of a page that was opened elsewhere, and that of a new area", async () => {
  const page = await app.open("/today", { height: 500 });
  const row = sidebar(page).getByRole("link", { name: "Portfolio site" });
  const bottom = async () => ((await row.boundingBox())?.y ?? Infinity) + 30;
  expect(await bottom()).toBeGreaterThan(500);
  await page.keyboard.press("Control+k");
  await page.keyboard.type("portfolio");
  await page.keyboard.press("Enter");
  await expect.poll(bottom).toBeLessThan(460);

  await sidebar(page).getByText("Areas & projects").hover();
  await sidebar(page).getByRole("button", { name: "New area" }).click();
  await page.keyboard.type("Garden");
  await page.keyboard.press("Enter");
  const garden = sidebar(page).getByRole("link", { name: "Garden" });
  await expect.poll(async () => (await garden.boundingBox())?.y).toBeLessThan(430);
});

test("whoever looks up the task of a session comes back to the line of the report that they were reading", async () => {
  const page = await app.open("/sessions", { height: 500 });
  const report = page.getByRole("complementary", { name: "Session details" }).locator(".panel-body");
  await report.getByText("How to check it").waitFor();
  await report.evaluate((element) => element.scrollTo(0, 200));
  await page.getByRole("link", { name: "Open task" }).click();
  await page.getByRole("complementary", { name: "Task details" }).waitFor();
  await page.goBack();
  await expect.poll(() => report.evaluate((element) => element.scrollTop)).toBe(200);
});

test("what is typed as a page loads again goes on in its field, or is the page's where that doesn't come back", async () => {
  const page = await app.open("/today");
  const loadAgain = async () => {
    await page.reload({ waitUntil: "commit" });
    await page.waitForFunction(() => "tavrenlyEarly" in window);
  };
  const title = page.getByLabel("Task title");
  await page.keyboard.press("Control+k");
  await page.keyboard.type("report");
  await loadAgain();
  await page.keyboard.type("cCall ");
  await expect.poll(() => title.inputValue()).toBe("Call ");
  await loadAgain();
  await page.keyboard.type("mum and Eva", { delay: 20 });
  await expect.poll(() => title.inputValue()).toBe("Call mum and Eva");
});

async function drag(page: Page, from: Locator, to: Locator, side: "before" | "after") {
  const [start, end] = [(await from.boundingBox())!, (await to.boundingBox())!];
  const y = end.y + end.height * (side === "after" ? 0.8 : 0.2);
  await page.mouse.move(start.x + 20, start.y + 5);
  await page.mouse.down();
  await page.mouse.move(start.x + 20, start.y + 15);
  await page.mouse.move(end.x + 20, y);
  await page.mouse.move(end.x + 21, y);
  await page.mouse.up();
}

test("areas and projects are dragged to their places, and return when that can't be saved", async () => {
  const page = await app.open("/today", { height: 1000 });
  const link = (name: string) => sidebar(page).getByRole("link", { name });
  const names = () => sidebar(page).locator(".side-row .row-link > .truncate").allTextContents();
  const before = await names();

  let fail = () => {};
  await page.route("**/api/actions/*", async (route) => {
    await new Promise<void>((resolve) => {
      fail = resolve;
    });
    await route.fulfill({ status: 500, json: { error: "The plan can't be written." } });
  });
  await drag(page, link("Learning"), link("Work"), "before");
  await expect
    .poll(names)
    .toEqual(["Learning", "Spanish B1", ...before.filter((name) => !/^(Lea|Spa)/.test(name))]);
  fail();
  await expect.poll(names).toEqual(before);
  expect(await page.getByRole("status").allTextContents()).toEqual(["The plan can't be written."]);

  await page.unroute("**/api/actions/*");
  await drag(page, link("Spanish B1"), link("Q4 planning"), "after");
  await page.getByText("Moved Spanish B1 to Work").waitFor();
  await page.reload();
  expect((await names()).slice(0, 3)).toEqual(["Work", "Q4 planning", "Spanish B1"]);

  // Another device puts the areas in order, of which this page doesn't hear.
  await page.route("**/api/state", () => {});
  await page.reload();
  const areas = () =>
    sidebar(page)
      .locator("[data-row]")
      .evaluateAll((rows) => rows.map((row) => row.getAttribute("data-row")!));
  const theirs = (await areas()).toReversed();
  await app.actions.reorderAreasAction(theirs);
  await drag(page, link("Learning"), link("Work"), "before");
  await expect.poll(areas).toEqual(["learning", ...theirs.filter((id) => id !== "learning")]);
});

test("an open window follows the plan and the day, with one request at a time", async () => {
  const page = await app.open("/today");
  const addArea = (name: string) => app.actions.createAreaAction({ name, color: "#70B192" });
  await page.clock.install();
  const asked: Route[] = [];
  // The page that is left could still ask.
  await page.goto("about:blank");
  await page.route("**/api/state", (route) => void asked.push(route));
  await page.goto("/today");
  await expect.poll(() => asked.length).toBe(1);
  // From here on the page's time passes only when told to.
  await page.clock.pauseAt(Date.now() + 3 * 4000);
  await page.evaluate(() => {
    for (let event = 0; event < 2; event++) window.dispatchEvent(new Event("tavrenly:poll-state"));
  });
  await addArea("Balcony");
  await asked[0]!.continue();
  await sidebar(page).getByRole("link", { name: "Balcony" }).waitFor();
  await expect.poll(() => asked.length).toBe(2);
  await asked[1]!.continue();
  await (await asked[1]!.request().response())!.finished();
  await page.evaluate(() => fetch("/api/health"));
  expect(asked.length).toBe(2);
  await page.unroute("**/api/state");

  // The browser fetches again what a new link in the page's head leads to.
  const links = await page.$$("link[rel=manifest], link[rel=icon]");
  await addArea("Attic");
  await page.clock.runFor(4000);
  await sidebar(page).getByRole("link", { name: "Attic" }).waitFor();
  const stay = await Promise.all(links.map((link) => link.evaluate((element) => element.isConnected)));
  expect(stay).toEqual([true, true]);

  const refreshed = page.waitForRequest((request) => request.headers().rsc === "1");
  await page.clock.fastForward("24:00:00");
  await refreshed;
});

test("the command palette opens at once, however many tasks it then finds", async () => {
  const page = await app.open("/today");
  const tasks = Array.from({ length: 10_000 }, (_, index) => ({
    key: `DEV-${index}`,
    title: `Task ${index}`,
    status: "todo",
    href: `/inbox?task=DEV-${index}`,
  }));
  let answer = () => {};
  await page.route("**/api/palette", async (route) => {
    await new Promise<void>((resolve) => {
      answer = resolve;
    });
    await route.fulfill({ json: tasks });
  });
  const options = page.getByRole("option");
  const framesToOpen = () =>
    page.evaluate(async () => {
      window.dispatchEvent(new KeyboardEvent("keydown", { key: "k", ctrlKey: true, cancelable: true }));
      for (let frame = 0; ; frame++) {
        if (document.querySelector("[role=option]")) return frame;
        await new Promise(requestAnimationFrame);
      }
    });

  expect(await framesToOpen()).toBeLessThan(3);
  await page.keyboard.type("dev-99");
  expect(await page.getByText("No matches. Try a task key like DEV-21.").isVisible()).toBe(true);
  answer();
  await expect.poll(() => options.count()).toBe(12);

  await page.keyboard.press("Control+k");
  expect(await options.count()).toBe(0);
  expect(await framesToOpen()).toBeLessThan(3);
  await page.keyboard.type("dev-9999");
  await page.keyboard.press("Enter");
  await page.waitForURL("**/inbox?task=DEV-9999");

  // On a new page Enter may come before the tasks.
  await page.reload();
  const asked = page.waitForRequest("**/api/palette");
  await page.keyboard.press("Control+k");
  await page.getByRole("combobox").waitFor();
  await page.keyboard.type("dev-7");
  await page.keyboard.press("Enter");
  await asked;
  answer();
  await page.waitForURL("**/inbox?task=DEV-7");
});

test("a new computer is asked once whether to go on without an account", async () => {
  const fresh = await startApp({ seed: "empty", device: { withoutAccount: false } });
  const page = await fresh.open("/");
  expect(new URL(page.url()).pathname).toBe("/login");
  // The form works before any script has loaded.
  await page.route("**/*.js", (route) => route.abort());
  await page.reload();
  await page.getByRole("button", { name: "Continue without an account" }).click();
  await page.waitForURL("**/today");
  await page.goto("/inbox");
  await sidebar(page).getByRole("link", { name: "Inbox" }).waitFor();
});

test("a page that is asked for while the server is away opens once it answers", async () => {
  const page = await app.open("/today");
  await page.route("**", (route) => route.abort("connectionrefused"));
  for (const place of [0, 1]) await page.getByRole("button", { name: "Mark as done" }).nth(place).click();
  await page.getByText("Try again in a moment.").waitFor();
  await expect.poll(() => page.locator("[aria-busy='true']").count()).toBe(0);
  expect(await page.getByText("Try again in a moment.").count()).toBe(1);
  await page.getByRole("link", { name: "Upcoming" }).click();
  await page.getByText("The page opens once it does.").waitFor();
  await page.unroute("**");
  await page.waitForURL("**/upcoming");
});
