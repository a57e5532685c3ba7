import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { type App, startApp } from "./app.ts";

/* The menus of areas and projects in the sidebar. */

let app: App;
beforeAll(async () => {
  app = await startApp();
});

/** High enough for the whole sidebar: a scroll would close the menus. */
const open = () => app.open("/today", { height: 1000 });
const row = (page: Page, name: string) =>
  page.getByRole("navigation", { name: "Main" }).getByRole("link", { name });
const entry = (page: Page, name: string) => page.getByRole("menuitem", { name });
const focused = (page: Page) => page.evaluate(() => document.activeElement?.ariaLabel);

/** The arguments of each call of an action, as they are sent. */
async function callsOf(page: Page, action: string, answer: (count: number) => object | null = () => null) {
  const calls: unknown[][] = [];
  await page.route(`**/api/actions/${action}`, (route) => {
    calls.push(route.request().postDataJSON());
    const json = answer(calls.length);
    return json ? route.fulfill({ json }) : route.continue();
  });
  return calls;
}

test("a wide picture becomes a small square, clear above and below it", async () => {
  const page = await open();
  const drawn = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 200, height: 100 });
    canvas.getContext("2d")!.fillRect(0, 0, 200, 100);
    return canvas.toDataURL().split(",")[1]!;
  });
  await row(page, "Work").click({ button: "right" });
  await page
    .getByLabel("Picture file")
    .setInputFiles({ name: "logo.png", mimeType: "image/png", buffer: Buffer.from(drawn, "base64") });

  const served = await page.locator("nav img").evaluate(async (picture: HTMLImageElement) => {
    await picture.decode();
    const { naturalWidth: width, naturalHeight: height } = picture;
    const surface = Object.assign(document.createElement("canvas"), { width, height }).getContext("2d")!;
    surface.drawImage(picture, 0, 0);
    const isFilled = (y: number) => surface.getImageData(0, y, width, 1).data.some((value) => value > 0);
    const rows = Array.from({ length: height }, (_, y) => (isFilled(y) ? "#" : "."));
    return { width, rows: rows.join("") };
  });
  expect(served).toEqual({ width: 64, rows: ".".repeat(16) + "#".repeat(32) + ".".repeat(16) });
});

test("an area's menu is reached, used and left by keyboard", async () => {
  const page = await open();
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await row(page, "Health").focus();
  await press("Tab", "Tab");
  expect(await focused(page)).toBe("Health options");
  await press("Enter");
  await page.getByLabel("Search icons").focus();
  await page.keyboard.type("git branch");
  await press("Enter");
  await page.getByRole("button", { name: "Git branch", pressed: true }).waitFor();

  await page.getByLabel("Search icons").fill("");
  await press("Tab", "ArrowRight");
  expect(await focused(page)).toBe("Git merge");
  await press("Tab");
  expect(await entry(page, "Use a picture").evaluate((item) => item === document.activeElement)).toBe(true);
  await press("Escape");
  expect(await focused(page)).toBe("Health options");
});

test("a name is saved once, and only when it has changed", async () => {
  const page = await open();
  const calls = await callsOf(page, "updateProjectAction");
  for (const name of ["Spanish B1", "  ", "Spanish B2"]) {
    await row(page, "Spanish B1").click({ button: "right" });
    await entry(page, "Rename").click();
    await page.getByLabel("Project name").fill(name);
    await page.keyboard.press("Enter");
  }
  await expect.poll(() => calls).toEqual([["spanish", { name: "Spanish B2" }]]);
});

test("a change to several areas ends with the first refusal, which is told once", async () => {
  const page = await open();
  const calls = await callsOf(page, "updateAreaAction", (count) =>
    count === 2 ? { ok: false, error: "Not this one" } : null,
  );
  for (const name of ["Personal", "Learning", "Dev"]) {
    await row(page, name).click({ modifiers: ["Control"] });
  }
  await row(page, "Dev").click({ button: "right" });
  await page.getByRole("button", { name: "Rose" }).click();
  await page.getByRole("status").waitFor();
  expect(await page.getByRole("status").allTextContents()).toEqual(["Not this one"]);
  expect(calls.map(([id]) => id)).toEqual(["personal", "learning"]);
});

test("selected projects are merged into the one that is picked, which then opens", async () => {
  const page = await open();
  await row(page, "Recipe box").click({ modifiers: ["Control"] });
  await row(page, "Portfolio site").click({ modifiers: ["Control"] });
  await row(page, "Recipe box").click({ button: "right" });
  await entry(page, "Merge into…").click();
  await entry(page, "Portfolio site").click();
  await page.getByRole("alertdialog", { name: "Merge Recipe box into Portfolio site?" }).waitFor();
  await page.keyboard.press("Enter");
  await page.waitForURL("**/project/portfolio");
  await row(page, "Recipe box").waitFor({ state: "detached" });
});

test("a search doesn't open over a question, nor does its Enter answer one", async () => {
  const page = await open();
  await row(page, "Health").click({ button: "right" });
  await entry(page, "Delete area…").click();
  const question = page.getByRole("alertdialog", { name: "Delete Health?" });
  await question.waitFor();
  await page.keyboard.press("Control+k");
  expect(await page.getByRole("dialog", { name: "Command menu" }).count()).toBe(0);
  await page.keyboard.type("go to upcoming");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
  await row(page, "Health").waitFor();
});

test("an area's workspace is set in its menu, which closes once it is saved", async () => {
  const page = await open();
  await row(page, "Learning").click({ button: "right" });
  await entry(page, "Workspace…").click();
  await page.getByRole("button", { name: "Workspace for Learning" }).click();
  await page.keyboard.type("/nowhere");
  await page.keyboard.press("Enter");
  await page.getByRole("status").filter({ hasText: "That folder doesn't exist." }).waitFor();
  const field = page.getByRole("textbox", { name: "Workspace for Learning" });
  await field.fill("/tmp");
  await field.press("Enter");
  await page.getByRole("status").filter({ hasText: "Workspace saved" }).waitFor();
  await page.getByRole("menu").waitFor({ state: "detached" });
});
