import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { type App, newFolder, startApp } from "./app.ts";

let app: App;
let worked: string;

/** How often the page has called the action. */
function callsOf(page: Page, action: string) {
  let calls = 0;
  page.on("request", (request) => {
    if (request.url().endsWith(`/api/actions/${action}`)) calls += 1;
  });
  return () => calls;
}

/** Claude Code has worked in a folder called "portfolio-site" when the planner starts. */
beforeAll(async () => {
  const folder = newFolder();
  worked = join(folder, "home", "portfolio-site");
  mkdirSync(worked);
  const config = { mcpServers: { Figma: { command: "figma" } }, projects: { [worked]: {} } };
  writeFileSync(join(folder, "home", ".claude.json"), JSON.stringify(config));
  app = await startApp({ folder, agents: true });
});

test("what is found on this computer reaches an open page, and a click gives a project its folder", async () => {
  const narrow = await app.open("/project/portfolio?task=DEV-41", { language: "pl", width: 1240 });
  await narrow.getByRole("button", { name: "Znaleziono tutaj · Użyj" }).waitFor();
  const name = narrow.getByRole("heading", { name: "Portfolio site", level: 1 });
  expect(await name.evaluate((element) => element.scrollWidth > element.clientWidth)).toBe(false);

  const page = await app.open("/project/portfolio");
  await page.getByRole("button", { name: "Found here · Use" }).click();
  await page.getByText(`Portfolio site works in ${worked} on this computer`).waitFor();
  await page.getByRole("button", { name: "portfolio-site" }).waitFor();
});

test("a new task says which tools and which model its agent needs, by keyboard alone", async () => {
  const page = await app.open("/today");
  await page.keyboard.press("c");
  await page.keyboard.type("Draw the icons");
  const needs = page.getByRole("button", { name: "MCP servers and connectors" });
  await needs.focus();
  await page.keyboard.press("Enter");
  await page.getByRole("option", { name: /Figma/ }).waitFor();
  await page.keyboard.type("fig");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Control+a");
  await page.keyboard.type("Sentry");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Escape");
  await page.getByText(/^Not reported on .*: Sentry$/).waitFor();

  const choose = async (field: string, choice: string) => {
    await page.getByRole("button", { name: field, exact: true }).focus();
    await page.keyboard.press("Enter");
    await page.getByRole("menuitem", { name: choice, exact: true }).press("Enter");
  };
  const model = page.getByRole("button", { name: "Model", exact: true });
  await choose("Model", "Haiku");
  await expect.poll(() => model.textContent()).toBe("Haiku");
  await page.locator("[role=menuitem]").waitFor({ state: "detached" });
  const task = page.waitForRequest("**/api/actions/createTaskAction");
  await page.keyboard.press("Control+Enter");
  expect((await task).postDataJSON()[0]).toMatchObject({
    title: "Draw the icons",
    needs: ["Figma", "Sentry"],
    runIn: "terminal",
    deviceId: null,
    modelSettings: { agent: "claude", model: "haiku", effort: null, speed: null },
  });
});

test("what an agent asks for shows on an open page, and a double click allows it once", async () => {
  const page = await app.open("/inbox");
  const { key } = await app.actions.createTaskAction({ title: `Tidy up ${"very".repeat(30)}` });
  const agent = await app.connectAgent();
  await agent.callTool({ name: "start_session", arguments: { task: key } });
  const card = page.getByRole("region", { name: "Sessions waiting for you" });
  await card.getByText("Tidy up").waitFor();
  const calls = callsOf(page, "approveLaunchAction");
  const allow = card.getByRole("button", { name: "Allow" });
  // A long word doesn't push it out of the window.
  expect((await allow.boundingBox())!.x).toBeLessThan(page.viewportSize()!.width);
  await allow.dblclick();
  await page.getByText(`Started ${key} in a new terminal`).waitFor();
  await card.waitFor({ state: "detached" });
  expect(calls()).toBe(1);
  expect((await (await app.request("/api/state")).json()).approvals).toEqual([]);
});

test("a typed folder that no agent could work in stays in its field, and its reason is told once", async () => {
  const page = await app.open("/roadmap?p=ombrisk");
  const calls = callsOf(page, "updateProjectAction");
  await page.getByRole("button", { name: "Folder for Ombrisk app" }).focus();
  await page.keyboard.press("Enter");
  await page.keyboard.type("/nowhere");
  await page.keyboard.press("Enter");
  await page.getByText("That folder doesn't exist.").waitFor();
  const field = page.getByRole("textbox", { name: "Folder for Ombrisk app" });
  await expect.poll(() => field.inputValue()).toBe("/nowhere");
  // Nothing is tried again when the page next hears from the server.
  const state = page.waitForResponse("**/api/state");
  await page.evaluate(() => window.dispatchEvent(new CustomEvent("tavrenly:poll-state")));
  await state;
  expect(calls()).toBe(1);

  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true);
  await page.keyboard.press("Control+a");
  await page.keyboard.type(app.folder);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Folder for Ombrisk app" }).getByText(app.folder).waitFor();
});

test("an area's workspace is chosen in the system's own dialog, where the window has one", async () => {
  const page = await app.open("/area/dev");
  await page.evaluate((folder) => {
    globalThis.tavrenlyDesktop = { pickFolder: async (near) => (near ? null : folder) };
  }, app.folder);
  const field = page.getByRole("button", { name: "Workspace for Dev", exact: true });
  await field.click();
  await page.getByText("Workspace saved").waitFor();
  await field.getByText(app.folder).waitFor();
  await page.getByRole("button", { name: "Remove the workspace" }).press("Enter");
  await field.getByText("Tavrenly's folder per task").waitFor();
});
