import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type Cloud, startCloud } from "../tools/cloud/server.ts";
import { startApp } from "./app.ts";

let cloud: Cloud;
beforeAll(async () => {
  cloud = await startCloud();
});
afterAll(() => cloud.stop());

/** A planner with the sample plan, in which something was changed, on a computer that signs in afterwards. */
async function startSignedIn(name: string) {
  const app = await startApp({
    device: { folders: { q4: "/tmp" } },
    env: { SUPABASE_URL: cloud.url, SUPABASE_PUBLISHABLE_KEY: cloud.key },
  });
  await app.actions.updateTaskAction(1, { title: "Read the draft of the budget" });
  const plan = await told(app);
  const person = await cloud.signIn({ email: `${name}@example.com`, code: "given" });
  writeFileSync(join(app.folder, "data/session.json"), JSON.stringify(person.stored));
  return { ...app, ...person, plan };
}

type App = Pick<Awaited<ReturnType<typeof startApp>>, "connectAgent">;

/** What an agent reads of the plan. */
async function told(app: App): Promise<string> {
  const { content } = await (await app.connectAgent()).callTool({ name: "list_tasks" });
  return content.map((item) => (item.type === "text" ? item.text : "")).join();
}

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

test("a plan moves into the account with one press, and the account's to this computer with another", async () => {
  const app = await startSignedIn("ada");
  await cloud.signIn({ email: "ada@example.com", code: "given" });
  const other = await app.open("/inbox");
  const page = await app.open("/today");
  await page.getByRole("link", { name: "Settings → Data" }).click();
  const asked: string[] = [];
  page.on("dialog", (dialog) => {
    asked.push(dialog.message());
    dialog.accept();
  });
  await page.getByText("28 tasks and 7 projects kept here without an account").waitFor();
  await press(page, "Move to account");
  const isOnItsWay = () => cloud.requests.some(({ line }) => line.startsWith("POST /rest/v1/arrivals"));
  await vi.waitUntil(isOnItsWay, { interval: 1, timeout: 60_000 });
  await cloud.whileStopped(() =>
    page.getByText("Tavrenly Cloud doesn't answer. Try again in a moment.").waitFor(),
  );

  await press(page, "Move to account");
  await page.getByText("Moved 28 tasks, 7 projects and 5 areas to your account").waitFor();
  expect(await told(app)).toBe(app.plan);
  await page.getByText("Your account is still empty").waitFor({ state: "detached" });

  await press(page, "Move to account");
  await page.getByText("Your account already has projects or tasks.").waitFor();

  await press(page, "Move to this computer");
  // The window may notice the other plan on its way there, and load anew.
  await expect.poll(() => new URL(page.url()).pathname).toBe("/today");
  expect(asked.map((question) => question.split("?")[0])).toEqual([
    ...Array(3).fill("Move them into your account"),
    "Copy everything in your account to this computer and sign out",
  ]);
  expect(await told(app)).toBe(app.plan);
  await other.getByRole("link", { name: "Sign in" }).waitFor();
  const signIns = await cloud.database.query("select id from auth.sessions where user_id = $1", [app.id]);
  expect(signIns.rows).toHaveLength(1);
  const { folders, withoutAccount } = JSON.parse(readFileSync(join(app.folder, "data/device.json"), "utf8"));
  expect([folders["q4-planning"], withoutAccount]).toEqual(["/tmp", true]);
  const refusal = { ok: false, error: "Sign in to Tavrenly Cloud first." };
  expect(await app.actions.moveToThisComputerAction()).toEqual(refusal);
  expect(await app.actions.importLegacyAction()).toEqual(refusal);
});
