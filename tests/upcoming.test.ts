import { beforeAll, expect, test } from "vitest";
import { addDaysStr, parseLocal, todayStr } from "../server/domain/dates.ts";
import { formatDate } from "../server/domain/translate.ts";
import { type App, startApp } from "./app.ts";

let app: App;
beforeAll(async () => {
  app = await startApp({ seed: "empty" });
});

test("a day ahead lists what falls on it, and everything there leads on", async () => {
  const day = addDaysStr(todayStr(), 1);
  const work = { areaId: "work" };
  const { id } = await app.actions.createProjectAction({ ...work, name: "Launch", targetDate: day });
  await app.actions.createTaskAction({ ...work, title: "Read", plannedDate: day });
  await app.actions.createTaskAction({ ...work, title: "Report", dueDate: `${day}T09:00` });
  await app.actions.createEventAction({ title: "Gym", start: `${day}T18:00`, end: `${day}T19:00` });

  const page = await app.open("/upcoming");
  const head = page.getByRole("button", { name: /^Tomorrow/ });
  const rows = page.locator("section section", { has: head }).locator(".task-row");
  const titles = async () =>
    (await rows.allTextContents()).map((row) => /Launch|Read|Report|Gym/.exec(row)![0]);
  expect(await titles()).toEqual(["Launch", "Report", "Read", "Gym"]);

  const details = page.getByRole("complementary", { name: "Task details" });
  const read = rows.getByRole("button", { name: "Read" });
  await read.click();
  await details.waitFor();
  await read.click();
  expect(await details.count()).toBe(0);

  await rows.getByText("Gym").click();
  await page.getByRole("dialog").getByRole("textbox", { name: "Activity title" }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Add a task for Tomorrow" }).click();
  await page
    .getByRole("dialog")
    .getByRole("button", { name: `Planned ${formatDate(parseLocal(day), "EEE d MMM")}` })
    .waitFor();
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Deadlines only" }).click();
  expect(await titles()).toEqual(["Launch", "Report"]);
  await head.click();
  expect(await rows.count()).toBe(0);
  await page.getByRole("link", { name: "Launch" }).first().click();
  await page.waitForURL(`**/project/${id}`);
});
