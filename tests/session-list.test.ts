import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { type App, startApp } from "./app.ts";

let app: App;

beforeAll(async () => {
  app = await startApp({ seed: "empty", agents: true });
  const conversations = join(app.folder, "home/.claude/projects/-code-shop");
  mkdirSync(conversations, { recursive: true });
  const message = { content: "Look into the slow build" };
  const line = { type: "user", cwd: "/code/shop", entrypoint: "cli", message };
  writeFileSync(join(conversations, "by-hand.jsonl"), `${JSON.stringify(line)}\n`);
});

/** The titles and states of the sessions in a group, as soon as the page has heard of them. */
const listed = (page: Page, group: string) => async () => {
  await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
  const rows = page.getByRole("region", { name: group }).locator(".session-row");
  return rows.evaluateAll((all) =>
    all.map((row) => [".title", ".state"].map((part) => row.querySelector(part)?.textContent).join(": ")),
  );
};

const details = (page: Page) => page.getByRole("complementary", { name: "Session details" });

test("a session that is started on the page is followed from group to group", async () => {
  const scenario = [
    { call: "ask_user", with: { question: "Blue or red?" } },
    { call: "finish_task", with: { summary: "It is blue." } },
  ];
  writeFileSync(join(app.folder, "stand-ins/scenario.json"), JSON.stringify(scenario));
  for (const title of ["Paint", "Sweep"]) await app.actions.createTaskAction({ title, agent: "claude" });
  const page = await app.open("/sessions");
  for (const title of ["Paint", "Sweep"]) {
    await page.getByRole("button", { name: "Start session" }).click();
    await page.getByRole("menuitem", { name: title }).click();
    await expect.poll(listed(page, "Needs attention")).toEqual([`${title}: has a question`]);
    const { asks } = await (await app.request("/api/state")).json();
    await app.actions.answerAskAction(asks[0].id, "Blue");
    await expect
      .poll(listed(page, "Finished, waiting for you"))
      .toContainEqual(expect.stringMatching(new RegExp(`^${title}: finished \\d`)));
  }
  // The user may be answering the first one.
  await details(page).getByRole("heading", { name: "Paint" }).waitFor();
  await details(page).getByText("It is blue.").waitFor();
});

test("another session opens at once, also while the page reads its data again", async () => {
  writeFileSync(join(app.folder, "stand-ins/scenario.json"), JSON.stringify([{ until: "over" }]));
  const page = await app.open("/sessions");
  for (const title of ["Dig", "Mow"]) {
    await app.actions.createTaskAction({ title, agent: "claude" });
    await listed(page, "Running")();
    await page.getByRole("button", { name: "Start session" }).click();
    await page.getByRole("menuitem", { name: title }).click();
    await expect.poll(listed(page, "Running")).toContainEqual(expect.stringContaining(title));
  }
  const row = (title: string) => page.getByRole("button", { name: title });
  await row("Mow").click();
  const session = new URL(page.url()).searchParams.get("s")!;

  const { promise: looked, resolve: goOn } = Promise.withResolvers<void>();
  const refresh = page.waitForRequest(/_rsc/);
  await page.route(/_rsc/, (route) => looked.then(() => route.continue()));
  await app.actions.closeSessionAction(session);
  await listed(page, "Running")();
  await refresh;
  await row("Dig").click();
  expect(await row("Dig").getAttribute("aria-current")).toBe("true");
  await details(page).getByRole("heading", { name: "Dig" }).waitFor();

  let reloads = 0;
  page.on("request", (request) => {
    if (request.isNavigationRequest()) reloads += 1;
  });
  for (const title of ["Rake", "Plant"]) {
    await app.actions.createTaskAction({ title });
    const { version } = await (await app.request("/api/state")).json();
    const heard = page.waitForResponse(async (response) => (await response.text()).includes(version));
    await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
    await heard;
  }
  goOn();
  await expect.poll(listed(page, "Ended today")).toEqual(["Mow: closed before finishing"]);
  expect(await row("Dig").getAttribute("aria-current")).toBe("true");
  expect(reloads).toBe(0);
});

test("a session from outside joins the others once it has a task", async () => {
  const page = await app.open("/sessions");
  const outside = page.getByRole("region", { name: /^Not from Tavrenly, on this computer/ });
  await outside.getByText("Working now").waitFor();
  await outside.getByRole("button", { name: "Attach to a task" }).focus();
  await page.keyboard.press("Enter");
  await page.keyboard.type("nothing like it");
  await page.getByText("No open tasks match.").waitFor();
  await page.getByRole("textbox", { name: "Search tasks" }).fill("");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await expect
    .poll(listed(page, "Running"))
    .toContainEqual(expect.stringMatching(/^Look into the slow build: since/));
  await details(page).getByRole("heading", { name: "Look into the slow build" }).waitFor();
  expect(await outside.count()).toBe(0);
});
