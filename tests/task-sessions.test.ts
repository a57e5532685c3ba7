import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { prepareAgents } from "./agents-at-work.ts";
import { startApp } from "./app.ts";

const card = (page: Page) => page.getByRole("region", { name: "Session" });
const press = (page: Page, name: string) => card(page).getByRole("button", { name, exact: true }).click();

test("a task's panel follows its agent, and what is being written to it outlasts every refresh", async () => {
  const app = await startApp({ seed: "empty", agents: true });
  const { key, plan, heard } = await prepareAgents(app, [
    { call: "report_progress", with: { plan: [{ step: "Look", done: true }, { step: "Paint" }] } },
    { call: "ask_user", with: { question: "Blue or red?" } },
    {
      call: "finish_task",
      with: { summary: "It is blue.", questions: ["Keep the old one?", "Which door?"] },
    },
  ]);
  const page = await app.open(`/inbox?task=${key}`);
  /** Has the page read its data again while the user writes. */
  const refresh = async (description: string) => {
    await app.actions.updateTaskAction(1, { description });
    await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
    await page.getByText(description).waitFor();
  };

  await page.getByRole("button", { name: "Start with Claude Code" }).click();
  await card(page).getByText("Blue or red?").first().waitFor();
  await card(page).getByText("Paint").waitFor();
  await page.getByLabel("Your answer").pressSequentially("Bl");
  await refresh("Somebody else's words");
  await page.getByLabel("Your answer").pressSequentially("ue");
  await page.keyboard.press("Control+Enter");
  await expect.poll(() => heard("ask_user")).toEqual(["The user answered:\nBlue"]);

  await card(page).getByText("It is blue.").waitFor();
  await press(page, "Answer its questions");
  await page.getByLabel("Answer to question 2").pressSequentially("The");
  await refresh("More of them");
  await page.getByLabel("Answer to question 2").pressSequentially(" left one");
  await page.getByLabel("Anything else").fill("Thanks");
  plan([{ until: "answered" }, { call: "finish_task", with: { summary: "The left one is blue." } }]);
  await card(page).getByRole("button", { name: "Send to Claude Code" }).click();
  await card(page).getByText("Claude Code is working with your answers since").waitFor();
  await expect
    .poll(() => heard("start_task")[1])
    .toContain("My answers to your questions:\n\n2. Which door?\nThe left one\n\nThanks");

  writeFileSync(join(app.folder, "stand-ins", "answered"), "");
  await card(page).getByText("The left one is blue.").waitFor();
  await press(page, "Older report");
  await card(page).getByText("Report 1 of 2").waitFor();
  await card(page).getByText("It is blue.").waitFor();
  await press(page, "Mark done");
  await card(page).getByText("Claude Code finished, marked done").waitFor();

  await press(page, "Request changes");
  await page.keyboard.type("Paint it ");
  await app.actions.deleteTaskAction(1);
  await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
  await page.getByText("This task was deleted.").waitFor();
  await page.keyboard.type("red");
  expect(await page.getByLabel("What you were writing").inputValue()).toBe("Paint it red");
});

test("an area's panel links a project to the folder found for it, where its next session starts", async () => {
  const app = await startApp({ agents: true });
  const folder = join(app.folder, "home/portfolio-site");
  mkdirSync(join(folder, ".git"), { recursive: true });
  writeFileSync(join(folder, ".git/HEAD"), "ref: refs/heads/main");
  writeFileSync(join(app.folder, "home/.claude.json"), JSON.stringify({ projects: { [folder]: {} } }));
  await app.actions.findWorkAction();

  const page = await app.open("/area/dev");
  const panel = page.getByRole("complementary", { name: "Area details" });
  await panel.getByRole("button", { name: "Found here · Use" }).click();
  await panel.getByText("portfolio-site", { exact: true }).waitFor();

  await panel.getByRole("button", { name: "Workspace for Dev" }).click();
  await page.keyboard.type("/nowhere");
  await page.keyboard.press("Enter");
  await page.getByText("That folder doesn't exist.").waitFor();
  expect(await panel.getByLabel("Workspace for Dev").inputValue()).toBe("/nowhere");

  await page.getByRole("button", { name: "Lay out the case study" }).click();
  await panel.waitFor({ state: "detached" });
  await page.getByRole("button", { name: /^Start with/ }).click();
  await card(page).getByText(folder).waitFor();
  await page.getByRole("button", { name: "Area details" }).click();
  await panel.waitFor();
});
