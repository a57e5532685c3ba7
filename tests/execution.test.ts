import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { type App, startApp } from "./app.ts";

let app: App;
let worked: string;

/** Claude Code has worked in a folder called "portfolio-site" when the planner starts. */
beforeAll(async () => {
  const { folder, stop } = await startApp({ agents: true });
  await stop();
  worked = join(folder, "home", "portfolio-site");
  mkdirSync(worked);
  const config = { mcpServers: { Figma: { command: "figma" } }, projects: { [worked]: {} } };
  writeFileSync(join(folder, "home", ".claude.json"), JSON.stringify(config));
  app = await startApp({ folder, agents: true });
});

test("what is found on this computer reaches an open page, and a click gives a project its folder", async () => {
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
  const { key } = await app.actions.createTaskAction({ title: "Tidy up" });
  const agent = await app.connectAgent();
  await agent.callTool({ name: "start_session", arguments: { task: key } });
  const card = page.getByRole("region", { name: "Sessions waiting for you" });
  await card.getByText("Tidy up").waitFor();
  await card.getByRole("button", { name: "Allow" }).dblclick();
  await page.getByText(`Started ${key} in a new terminal`).waitFor();
  await card.waitFor({ state: "detached" });
  expect(await page.locator(".toast").count()).toBe(1);
  expect((await (await app.request("/api/state")).json()).approvals).toEqual([]);
});
