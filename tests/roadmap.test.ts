import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { type App, startApp } from "./app.ts";

let app: App;
const ids: Record<string, string> = {};

beforeAll(async () => {
  app = await startApp({ seed: "empty" });
  for (const name of ["House", "Garden", "Party"]) {
    const { id } = await app.actions.createProjectAction({ name, areaId: "work" });
    ids[name] = id!;
  }
  for (const title of ["Walls", "Roof", "Paint"]) {
    await app.actions.createTaskAction({ title, projectId: ids.House });
  }
});

const open = (name: string, width = 1280) => app.open(`/roadmap?p=${ids[name]}`, { width });
const task = (page: Page, title: string) => page.getByRole("button", { name: title });
const details = (page: Page) => page.getByRole("complementary", { name: "Task details" });

/** The tasks from first to last. */
const order = (page: Page) =>
  page
    .getByRole("region", { name: "Task order" })
    .locator("[aria-pressed]")
    .evaluateAll((rows) => rows.map((row) => /Walls|Roof|Paint/.exec(row.textContent)![0]).join(" "));

test("tasks move at once, quick moves all count, and a refused one springs back", async () => {
  const page = await open("House");
  await task(page, "Paint").hover();
  const up = page.getByRole("button", { name: /^Move .*3 up$/ });
  await up.click();
  await up.press("Enter");
  expect(await order(page)).toBe("Paint Walls Roof");
  expect(await up.isDisabled()).toBe(true);
  await page.getByRole("button", { name: /^Move .*3 down$/ }).click();
  await expect.poll(() => order(page)).toBe("Walls Paint Roof");
  await page.reload();
  await expect.poll(() => order(page)).toBe("Walls Paint Roof");

  await page.route("**/api/actions/*", (route) =>
    route.fulfill({ json: { ok: false, error: "Invalid task order" } }),
  );
  await up.press("Enter");
  await page.getByText("Invalid task order").waitFor();
  await expect.poll(() => order(page)).toBe("Walls Paint Roof");
  expect(await details(page).count()).toBe(0);
});

test("as long as the pointer rests, it moves the same task on", async () => {
  const page = await open("House");
  const [first, ...others] = (await order(page)).split(" ");
  const down = page.getByRole("button", { name: /^Move .* down$/ }).first();
  await down.hover();
  const { x, y } = (await down.boundingBox())!;
  await page.mouse.click(x + 9, y + 9, { clickCount: 4 });
  await expect.poll(() => order(page)).toBe([...others, first].join(" "));
});

test("projects are chained, and the chain leads on", async () => {
  const page = await open("House");
  const setting = (name: string) => page.getByRole("group", { name }).getByRole("button");
  const choose = (name: string) => page.getByRole("menuitem", { name }).click();
  await setting("After this project").click();
  await choose("Garden");
  const next = page.getByRole("link", { name: "Then Garden, no tasks yet, once House is done" });
  await next.waitFor();
  await setting("Starts after").click();
  expect(await page.getByRole("menuitem").allTextContents()).toEqual(["Nothing, starts any time", "Party"]);
  await page.keyboard.press("Escape");

  await next.click();
  await page.getByText("No tasks in Garden yet").waitFor();
  await page.keyboard.press("c");
  await page.getByRole("dialog").getByRole("button", { name: "Garden" }).waitFor();
});

test("where a project's sessions work is set, and what is refused stays as it was typed", async () => {
  const page = await open("House");
  const environment = page.getByRole("textbox", { name: "Codex cloud environment" });
  await environment.fill("web!");
  await environment.press("Enter");
  await page.getByText("Use the environment's label or id").waitFor();
  await expect.poll(() => environment.inputValue()).toBe("web!");
  await environment.fill(" web ");
  await environment.press("Enter");
  await expect.poll(() => environment.inputValue()).toBe("web");

  await page.getByRole("button", { name: "Folder for House" }).click();
  const folder = page.getByRole("textbox", { name: "Folder for House" });
  await folder.fill(app.folder);
  await folder.press("Enter");
  await page.getByRole("button", { name: "Remove its folder" }).waitFor({ state: "attached" });
  await page.reload();
  await page.getByRole("button", { name: "Folder for House" }).getByText(app.folder).waitFor();
  expect(await environment.inputValue()).toBe("web");
});

test("a task opens beside its order, and over it on a narrow screen", async () => {
  const page = await open("House");
  for (const close of [() => task(page, "Roof").click(), () => page.keyboard.press("Escape")]) {
    await task(page, "Roof").click();
    await details(page).waitFor();
    await close();
    await page.getByRole("complementary", { name: "Session settings" }).waitFor();
  }

  const phone = await open("House", 700);
  expect(await phone.getByRole("button", { name: /^Move / }).count()).toBe(0);
  await task(phone, "Roof").click();
  expect((await details(phone).boundingBox())!.width).toBe(700);
});

test("another project closes the open task, and the way back opens the one that its address names", async () => {
  const { key } = await app.actions.createTaskAction({ title: "Music", projectId: ids.Party });
  const page = await app.open(`/roadmap?p=${ids.Party}&task=${key}`);
  const title = details(page).getByLabel("Title");
  await title.waitFor();
  await page.getByRole("link", { name: /^House 0 of 3/ }).click();
  await page.getByRole("complementary", { name: "Session settings" }).waitFor();
  expect(await details(page).count()).toBe(0);

  await task(page, "Roof").click();
  await title.waitFor();
  await page.goBack();
  await expect.poll(() => title.inputValue()).toBe("Music");
});

test("a project stays shown once all of it is done", async () => {
  await app.actions.createTaskAction({ title: "Seeds", projectId: ids.Garden });
  const page = await app.open("/roadmap");
  const settings = page.getByRole("heading", { name: "Sessions · House" });
  await settings.waitFor();
  for (const id of [1, 2, 3]) await app.actions.updateTaskAction(id, { status: "done" });
  await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
  await page.getByRole("link", { name: /^House 3 of 3/ }).waitFor();
  expect(await settings.count()).toBe(1);

  await page.getByRole("link", { name: /^Garden 0 of 1/ }).click();
  await settings.waitFor({ state: "detached" });
  await page.goBack();
  await settings.waitFor();
});

test("a project that is made beside the roadmap opens", async () => {
  const page = await app.open("/roadmap");
  await page.waitForURL("**/roadmap?p=*");
  const sidebar = page.getByRole("navigation", { name: "Main" });
  await sidebar.getByRole("link", { name: "Work", exact: true }).hover();
  await sidebar.getByRole("button", { name: "New project in Work" }).click();
  await page.keyboard.type("Shed");
  await page.keyboard.press("Enter");
  await page.waitForURL("**/project/*");
});
