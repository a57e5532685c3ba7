import { expect, test } from "vitest";
import { prepareAgents } from "./agents-at-work.ts";
import { asksToClose, startApp } from "./app.ts";

test("work that came back is read and sent back by key, and a half written reply waits for its user", async () => {
  const app = await startApp({ seed: "empty", agents: true });
  const { plan, heard, state } = await prepareAgents(app, [
    { call: "finish_task", with: { summary: "It is blue.", details: "A long wall\n".repeat(12) } },
  ]);
  await app.actions.startSessionAction(1, "claude");
  await expect.poll(async () => (await state()).waiting).toHaveLength(1);
  plan([{ call: "ask_user", with: { question: "Which garden?" } }, { until: "over" }]);
  await app.actions.createTaskAction({ title: "Dig" });
  await app.actions.startSessionAction(2, "codex");

  const page = await app.open("/sessions");
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const pane = page.getByRole("complementary", { name: "Session details" });
  const row = (title: string) => page.locator(".session-row", { hasText: title });
  const open = async (title: string) => {
    await row(title).focus();
    await press("Enter");
    await pane.getByRole("heading", { name: title }).waitFor();
  };

  await open("Tidy up");
  await press("Tab", "Tab");
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Show all");
  await pane.getByRole("button", { name: "Request changes" }).focus();
  await press("Enter");
  await page.keyboard.type("Paint it ");

  await press("Escape");
  await pane.getByRole("button", { name: "Request changes" }).press("Enter");
  expect(await pane.getByLabel("What should change").inputValue()).toBe("");
  await page.keyboard.type("Paint it ");
  expect(await asksToClose(page)).toBe(true);
  await open("Dig");
  await pane.getByLabel("Your answer").fill("The front one");
  await press("Control+Enter");
  await expect.poll(() => heard("ask_user")).toEqual(["The user answered:\nThe front one"]);

  await open("Tidy up");
  plan([{ until: "over" }]);
  await pane.getByRole("button", { name: "Request changes" }).press("Enter");
  await page.reload();
  await pane.getByLabel("What should change").waitFor();
  await page.keyboard.type("red");
  await press("Control+Enter");
  await pane.getByText("Claude Code is working on your changes since").waitFor();
  await expect.poll(() => heard("start_task").at(-1)).toContain("Paint it red");
  // What is done next has nothing to do with the reply.
  const reopen = pane.getByRole("button", { name: "Reopen in terminal" });
  page.once("dialog", (question) => question.accept());
  let answer = () => {};
  await page.route("**/api/actions/reopenSessionAction", (route) => {
    answer = () => route.fulfill({ json: { ok: true } });
  });
  await reopen.click();
  await expect.poll(() => reopen.isDisabled()).toBe(true);
  expect(await pane.getByLabel("What should change").count()).toBe(0);
  answer();
  await expect.poll(() => reopen.isEnabled()).toBe(true);
  await row("Tidy up").focus();
  await press("Escape");
  expect(await row("Tidy up").evaluate((element) => element === document.activeElement)).toBe(true);
  await pane.getByRole("button", { name: /^The report from/ }).press("Enter");
  await pane.getByText("It is blue.").waitFor();

  plan([{ call: "ask_user", with: { question: "Which fence?" } }, { until: "over" }]);
  await app.actions.createTaskAction({ title: "Mend" });
  await app.actions.startSessionAction(3, "claude");
  await open("Mend");
  await pane.getByLabel("Your answer").fill("The one ");
  await app.actions.deleteTaskAction(3);
  await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
  await pane.getByText("This task was deleted.").waitFor();
  await page.keyboard.type("at the back");
  expect(await pane.getByLabel("What you were writing").inputValue()).toBe("The one at the back");
  await open("Dig");
});
