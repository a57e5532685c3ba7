import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page, Route } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { codeOf } from "../tools/cloud/sign-in/codes.ts";
import { prepareAgents } from "./agents-at-work.ts";
import { startApp } from "./app.ts";
import { reach, startSignedIn } from "./signed-in.ts";

type Computer = Awaited<ReturnType<typeof startSignedIn>>;

let cloud: Cloud;
let desk: Computer;
let laptop: Computer;
beforeAll(async () => {
  cloud = await startCloud();
  const ada = { email: "ada@example.com", code: "given" } as const;
  [desk, laptop] = await Promise.all([
    startSignedIn(cloud, ada, { agents: true, device: { name: "Desk" } }),
    startSignedIn(cloud, { ...ada, minutesAgo: 6 }, { device: { name: "Laptop" } }),
  ]);
});
afterAll(() => cloud.stop());

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const status = (page: Page, text: string) => page.getByRole("status").getByText(text).first().waitFor();

/** On the other computer. */
async function answer(question: string, name: "Allow" | "Refuse" = "Allow") {
  const page = await desk.open("/today");
  await page.getByRole("heading", { name: question }).waitFor();
  await button(page, name).click();
  await page.getByRole("heading", { name: question }).waitFor({ state: "detached" });
}

test("a task is sent to another computer with a code, started there and sent back with changes that outlast the sheet", async () => {
  const { key } = await prepareAgents(desk, [{ call: "finish_task", with: { summary: "It is blue." } }]);
  const page = await laptop.open(`/inbox?task=${key}`);
  await button(page, "Computer").click();
  await page.getByRole("option", { name: /^Desk/ }).click();
  await button(page, "Computer").getByText("Desk").waitFor();

  await button(page, "Start with Claude Code").click();
  const sheet = page.getByRole("dialog", { name: "Run on a computer" });
  await sheet.getByText(`${key} runs only on Desk`).waitFor();
  const code = sheet.getByLabel("Two-factor code");
  await code.pressSequentially("12a3 45");
  expect(await code.inputValue()).toBe("12345");
  expect(await button(page, "Send to Desk").isDisabled()).toBe(true);
  await code.press("End");
  await page.keyboard.type("6");
  await page.keyboard.press("Enter");
  await sheet.getByRole("alert").waitFor();
  expect(await code.inputValue()).toBe("");
  await code.fill(codeOf(laptop.secret!));
  await page.keyboard.press("Enter");
  await status(page, "Waiting for Desk…");
  await answer("Start a session on this computer?");
  await status(page, "Started on Desk");
  await page.getByRole("link", { name: "Open session" }).click();
  await page.waitForURL(/\/sessions\?s=/);

  await button(page, "Request changes").click();
  const changes = page.getByLabel("What should change");
  await changes.fill("Make it red");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  await changes.waitFor({ state: "detached" });
  await page.reload();
  await button(page, "Request changes").click();
  expect(await changes.inputValue()).toBe("Make it red");
  await page.getByText("No code needed: you entered one in the last few minutes.").waitFor();
  await page.keyboard.press("Control+Enter");
  await status(page, "Waiting for Desk to take your changes…");
  await answer("Send a session back with changes?", "Refuse");
  await status(page, "Refused by Desk");

  // What wasn't taken begins the next reply, whichever computer it is written on.
  const there = await desk.open("/today");
  // Whoever is quicker than the page would begin an empty one. What it reads may get lost at first.
  const early = there.locator("button:disabled", { hasText: "Request changes" });
  const lose = async (route: Route) => early.waitFor().then(() => route.abort());
  await there.route("**/api/sessions/*/work", lose, { times: 1 });
  await there.goto(new URL(page.url()).pathname + new URL(page.url()).search);
  for (const one of [there, page]) {
    await button(one, "Request changes").click();
    expect(await one.getByLabel("What should change").inputValue()).toBe("Make it red");
  }
  await page.keyboard.press("Control+Enter");
  await answer("Send a session back with changes?");
  await status(page, "Changes sent to Desk");
});

test("a computer's card and its sessions follow its signs of life, and it is signed out there", async () => {
  const { database } = cloud;
  await database.query(
    "insert into devices (user_id, name, platform) select id, 'Attic', 'macos' from auth.users limit 1",
  );
  const page = await laptop.open("/today");
  await page.clock.install();
  await page.goto("/settings/computers");
  const attic = page.getByRole("article").filter({ hasText: "Attic" });
  await attic.getByText("Not seen yet").waitFor();
  await database.query("update devices set last_seen_at = now() where name = 'Attic'");
  await page.clock.fastForward(61_000);
  await attic.getByText("Online").waitFor();

  const { key } = await laptop.actions.createTaskAction({ title: "Sort letters" });
  await database.query(
    `insert into sessions (user_id, id, task_id, agent, device_id, status, started_at)
      select user_id, 'letters', (select id from tasks where key = $1), 'claude', id, 'running', '2026-03-03T09:12:00'
      from devices where name = 'Attic'`,
    [key],
  );
  await page.goto(`/inbox?task=${key}`);
  const session = page.getByRole("region", { name: "Session" });
  await session.getByText("Claude Code hasn't checked in yet").waitFor();
  await database.query("update devices set last_seen_at = now() - interval '3 hours' where name = 'Attic'");
  await page.clock.fastForward(61_000);
  await session.getByText("Attic isn't online (seen 3 h ago)").waitFor();
  await page.goto("/sessions");
  const resting = page.getByRole("region", { name: "Computer offline" });
  await resting.getByText("Attic · offline").waitFor();
  await page.goto("/settings/computers");

  await attic.getByRole("button", { name: "Make default" }).click();
  await attic.getByText("Default", { exact: true }).waitFor();
  await attic.getByRole("button", { name: "Sign out" }).click();
  const question = page.getByRole("alertdialog", { name: "Sign Attic out?" });
  await question.getByText("It stops being your default computer.").waitFor();
  await button(page, "Sign out").last().click();
  await attic.waitFor({ state: "detached" });
  await page.goto(`/inbox?task=${key}`);
  await session.getByText("Attic isn't online").waitFor();
});

test("a clone of another computer's project is offered to be linked", async () => {
  const cloneOn = ({ folder }: Computer) => {
    const clone = join(folder, "home/atlas");
    mkdirSync(join(clone, ".git"), { recursive: true });
    writeFileSync(join(clone, ".git/HEAD"), "ref: refs/heads/main");
    writeFileSync(
      join(clone, ".git/config"),
      '[remote "origin"]\n\turl = https://git.example/ada/atlas.git\n',
    );
    return clone;
  };
  const { id: areaId } = await desk.actions.createAreaAction({ name: "Maps", color: "#5b8def" });
  const { id = "" } = await desk.actions.createProjectAction({ name: "Atlas", areaId: areaId! });
  await desk.actions.linkFoundFolderAction(id, cloneOn(desk));
  const clone = cloneOn(laptop);
  writeFileSync(join(laptop.folder, "home/.claude.json"), JSON.stringify({ projects: { [clone]: {} } }));
  // It looks through its folders as it starts.
  await laptop.stop();
  const page = await (await startApp({ folder: laptop.folder, env: reach(cloud) })).open("/today");
  const offer = page.getByRole("dialog", { name: "Found on this computer" });
  await offer
    .getByText("1 project from your other computers is here too. Linked, its tasks run here as well.")
    .waitFor();
  await button(page, "Link").click();
  await status(page, "Linked 1 folder on this computer");
  await page.reload();
  await page.getByRole("link", { name: "Atlas" }).first().waitFor();
  expect(await offer.count()).toBe(0);
});
