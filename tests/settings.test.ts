/*
 * Drives the settings pages in a real browser and checks the outcome where it counts: in
 * device.json, in the agent's config file, or in what an agent reads over MCP through `told`. The
 * tests share one app and run in order, so a name, token or language changed by one stays changed
 * for the next. Most steps wait for a toast or poll a file, because saving goes on after the press
 * that began it. Several tests act on purpose before an earlier save has finished.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { type App, asksToClose, beforeLoaded, startApp } from "./app.ts";

let app: App;
beforeAll(async () => {
  // Folders are bound for one area and one task from the start, so that clearing and restoring
  // have something to lose and bring back.
  app = await startApp({ device: { folders: { q4: "/tmp" }, taskFolders: { "local:1": "/tmp" } } });
});

/**
 * The name must match exactly, or "Connect" would also find longer names that contain it.
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();
const toast = (page: Page, text: string) => page.getByRole("status").filter({ hasText: text }).waitFor();

/** What an agent reads of the plan. */
async function told(tool: string): Promise<string> {
  // Connects anew for each reading, so a token replaced in between does not matter here.
  const { content } = await (await app.connectAgent()).callTool({ name: tool });
  return content.map((item) => (item.type === "text" ? item.text : "")).join();
}

test("starting over asks for a word, and its copy brings every task back with its key and its folder", async () => {
  const page = await app.open("/settings/data");
  const plan = await told("list_tasks");
  // Reads the file again at each call and keeps only the two folder maps, as other settings of
  // this computer may differ.
  const folders = () => {
    const { folders, taskFolders } = JSON.parse(readFileSync(join(app.folder, "data/device.json"), "utf8"));
    return { folders, taskFolders };
  };
  const bound = folders();

  await press(page, "Start empty");
  const question = page.getByRole("alertdialog");
  const confirm = question.getByRole("button", { name: "Start empty" });
  // The button stays disabled until the word is typed. The keyboard is used without a click, so
  // the question must have put the focus in its field.
  expect(await confirm.isDisabled()).toBe(true);
  await page.keyboard.type("delete");
  await page.keyboard.press("Enter");
  await toast(page, "Workspace cleared");
  expect(await told("list_tasks")).not.toContain("WRK-");
  expect(folders()).toEqual({ folders: {}, taskFolders: {} });

  // Nobody has seen the question by the time of the first Enter.
  await beforeLoaded(page, "/settings/data", async () => {
    // The first Enter comes before the page has loaded, when the question may not be visible. It
    // must not confirm anything, which is why the question is still there to be read below.
    await press(page, "Put back");
    await page.keyboard.press("Enter");
  });
  await question.getByText("5 areas").waitFor();
  await page.keyboard.press("Enter");
  await toast(page, "Copy put back");
  // Compares the whole text, so keys, order and states must all be as before, not just the number
  // of tasks.
  expect(await told("list_tasks")).toBe(plan);
  expect(folders()).toEqual(bound);
});

test("agents connect with exactly what Connect writes and the page copies, until there is a new token", async () => {
  const page = await app.open("/settings#connect");
  await page.waitForURL("/settings/mcp");
  // Reading the clipboard from the page needs a permission that the browser would otherwise ask
  // for.
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  page.on("dialog", (dialog) => dialog.accept());
  const connect = page.getByRole("button", { name: "Connect", exact: true });
  // The two Connect buttons take different ways: the first fails because its command is missing,
  // the last writes a config file.
  await connect.first().click();
  await toast(page, "Claude Code isn't installed, or `claude` isn't on your PATH.");
  await connect.last().click();
  await page.getByText("Uses this computer's Tavrenly").waitFor();
  await press(page, "Copy config");
  await toast(page, "Config copied");
  // The first copied line is left out, and the rest must equal the written file.
  const [, ...copied] = (await page.evaluate(() => navigator.clipboard.readText())).split("\n");
  const config = readFileSync(join(app.folder, "home/.codex/config.toml"), "utf8");
  expect(config.trim()).toBe(copied.join("\n"));
  // Taken from the written file, not from the page: the address is the first group and the whole
  // authorization header the second.
  const [, url, authorization] = /^url = "(.+)"\nhttp_headers = \{ Authorization = "(.+)" \}$/m.exec(config)!;
  // The page may copy the token but must not show it.
  expect(await page.innerText("main")).not.toContain(authorization);

  // Uses the address and header read above each time. After "New token" the same call therefore
  // tries the old token and has to be refused.
  const reach = () =>
    new Client({ name: "test", version: "1.0.0" }).connect(
      new StreamableHTTPClientTransport(new URL(url!), {
        requestInit: { headers: { authorization: authorization! } },
      }),
    );
  await reach();
  await press(page, "New token");
  await page.getByText("Set up for another Tavrenly").waitFor();
  await expect(reach()).rejects.toThrow();
});

test("work days are saved press by press, and an emptied time is not", async () => {
  const page = await app.open("/settings/planning");
  const start = page.getByLabel("Start of focus time");
  // Filling the next field takes the focus away from the emptied one, which then shows its old
  // time again. No toast may appear, as nothing was saved.
  await start.fill("");
  await page.getByLabel("End of focus time").fill("18");
  expect(await start.inputValue()).toBe("09:00");
  expect(await page.getByRole("status").count()).toBe(0);
  await page.keyboard.press("Enter");
  // The second press does not wait for the first to be saved. If each sent a list built from old
  // days, one of the two would be missing below.
  await press(page, "Sat");
  await press(page, "Sun");
  // The "18" typed above has become 18:00, and the start is still 09:00.
  await expect.poll(() => told("get_settings")).toContain("Work hours: 09:00–18:00");
  expect(await told("get_settings")).toContain("Work days: mon, tue, wed, thu, fri, sat, sun");
});

test("this computer's name and commands are saved when left, a refused command stays there to be mended", async () => {
  const page = await app.open("/settings#this-computer");
  // Two spaces inside and one at the end: the stored name is checked as "My desk" at the end of
  // the test.
  await page.getByLabel("This computer's name").fill("My  desk ");
  await page.keyboard.press("Enter");
  await toast(page, "Saved");
  await page.getByRole("link", { name: "Sessions", exact: true }).last().click();
  const command = page.getByLabel("Claude command", { exact: true }).last();
  const { promise: heard, resolve: answer } = Promise.withResolvers<void>();
  // Holds back only the first action until `answer` is called, which leaves time to type on while
  // the save is under way.
  await page.route("**/api/actions/*", (route) => heard.then(() => route.continue()), { times: 1 });
  await command.fill("claude &more");
  await page.keyboard.press("Enter");
  // Moves the caret to the end, so the words are added to "claude &more" and do not land inside
  // it.
  await command.press("End");
  await page.keyboard.type(" words");
  answer();
  await toast(page, "Use a plain command");
  // Lets the page finish its work after the refusal, so a late reset of the field would show in
  // the checks below.
  await page.evaluate(() => new Promise((idle) => requestIdleCallback(idle)));
  // Waiting starts before the press, or a quick response could be missed.
  const refusal = page.waitForResponse(/DeviceSettings/);
  await page.keyboard.press("Enter");
  expect((await refusal).request().postData()).toContain("claude &more words");
  expect(await command.inputValue()).toBe("claude &more words");
  // Collects what is sent from here on. Leaving the page must not send the refused command once
  // more.
  const sent: string[] = [];
  page.on("request", (request) => request.url().includes("DeviceSettings") && sent.push(request.postData()!));
  await page
    .getByRole("link", { name: /^Today/ })
    .first()
    .click();
  await page.getByRole("region", { name: "Today", exact: true }).waitFor();
  await page.goBack();
  // The refused text is gone after coming back and the stored command is shown again.
  await expect.poll(() => command.inputValue()).toBe("claude");
  expect(sent).toEqual([]);
  await command.fill("claude --verbose");
  await page.keyboard.press("Enter");
  const device = () => JSON.parse(readFileSync(join(app.folder, "data/device.json"), "utf8"));
  await expect.poll(device).toMatchObject({ name: "My desk", claudeCommand: "claude --verbose" });
});

test("quick presses among a project's MCP servers all count, and a refused project gives its words back", async () => {
  const config = { mcpServers: { docs: {}, mail: {}, web: {} } };
  writeFileSync(join(app.folder, "home/.claude.json"), JSON.stringify(config));
  const { id } = await app.actions.createProjectAction({ name: "Served", areaId: "dev" });
  const page = await app.open("/settings/projects");
  const project = page.getByRole("region", { name: "Served" });
  await project.getByRole("button", { name: "Change" }).click();
  await project.getByRole("button", { name: "Only these" }).click();
  await project.getByRole("button", { name: "MCP servers for Served" }).click();
  // The second option is picked without waiting for the first to be stored. Both have to end up in
  // the file.
  for (const name of ["docs", "web"]) await page.getByRole("option", { name }).click();
  const stored = () => JSON.parse(readFileSync(join(app.folder, "data/device.json"), "utf8")).servers[id!];
  await expect.poll(stored).toEqual(["docs", "web"]);
  await page.keyboard.press("Escape");

  const added = page.getByRole("region", { name: "New project" });
  const name = added.getByLabel("Project name");
  await name.fill("Lost and found");
  await added.getByRole("button", { name: "Project folder" }).click();
  await added.getByRole("textbox", { name: "Project folder" }).fill("/nowhere");
  await added.getByRole("button", { name: "Add project" }).click();
  await toast(page, "Can't use the folder /nowhere");
  // The refused form may be drawn again after the toast, so the name is polled and not read once.
  await expect.poll(() => name.inputValue()).toBe("Lost and found");
  await added.getByText("/nowhere").waitFor();
  // Words not yet saved have to make the page ask before it closes.
  expect(await asksToClose(page)).toBe(true);
});

test("a language chosen in one window turns the others too, around what is being typed there", async () => {
  const page = await app.open("/settings/preferences");
  await page.getByLabel("New preference").fill("No calls on Friday");
  // Opened in the same browser context, so both windows share cookies and storage.
  const other = await page.context().newPage();
  await other.goto("/settings/appearance");
  await press(other, "Polski");
  await other.getByRole("heading", { name: "Wygląd" }).waitFor();

  // Gives the first window news to fetch besides the language, so it has to draw itself again
  // around the open field.
  await app.actions.createTaskAction({ title: "Seen by every window" });
  // Sent by hand, as no window really comes to the front here and the page would have no reason to
  // look again.
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await page.getByRole("heading", { name: "Jak pracujesz" }).waitFor();
  // Reading from the active element checks two things at once: the words are still there and the
  // field has kept the focus.
  expect(await page.evaluate(() => (document.activeElement as HTMLTextAreaElement).value)).toBe(
    "No calls on Friday",
  );
});
