import type { Page } from "playwright-core";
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
  await sidebar(page).getByRole("link", { name: "Inbox" }).waitFor();
  await page.mouse.move(600, 400);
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
