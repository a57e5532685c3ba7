import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { addDaysStr } from "../server/domain/dates.ts";
import type { TaskInput } from "../server/store/contract.ts";
import { type App, beforeLoaded, startApp } from "./app.ts";

/* Dates moved by hand. The days are ahead and lie in one week: another month's may be lower and farther apart. */

const month = "2040-10";
const early = `${month}-08`;
const later = addDaysStr(early, 2);

let app: App;
let page: Page;

beforeAll(async () => {
  app = await startApp({ seed: "empty" });
});

const add = (title: string, task: Partial<TaskInput> = {}) =>
  app.actions.createTaskAction({ title, areaId: "work", ...task });

const open = async () => {
  page = await app.open(`/calendar?m=${month}`, { width: 1280, height: 900 });
};

const day = (date: string) =>
  page.getByRole("group").filter({ has: page.locator(`a[href="/calendar/week?w=${date}"]`) });
const chip = (date: string, title: string) => day(date).getByTitle(title);
/** The menu names weekdays, too. */
const besideMenu = () => page.getByRole("region", { name: "Calendar" }).getByText("Mon", { exact: true });
const list = () => page.getByRole("complementary", { name: "Tasks without a date" });

/** Takes hold of something and keeps the button pressed over the element it leads to. */
async function drag(from: ReturnType<typeof chip>, to: ReturnType<typeof chip>) {
  await from.hover();
  await page.mouse.down();
  const { x, y, width, height } = (await to.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 5 });
}

test("a task is dragged onto a day, onto its deadline flag, and back among those without a date", async () => {
  await add("Slides");
  await open();
  await drag(list().getByTitle("Slides"), day(early));
  await page.mouse.up();
  await page.getByText(/^Planned \S+ for/).waitFor();
  await chip(early, "Slides").waitFor();
  expect(await list().getByTitle("Slides").count()).toBe(0);

  await drag(chip(early, "Slides"), day(later));
  const flag = page.getByTitle("Drop here to make it the due date");
  await flag.hover();
  await page.mouse.up();
  await page.getByText("is now due").waitFor();
  expect(await chip(later, "Slides").count()).toBe(1);

  await drag(chip(later, "Slides"), day(early));
  expect(await flag.count()).toBe(0);
  // Without an open list the days stay in their places, and the date is dropped above them.
  const place = await day(later).boundingBox();
  await drag(chip(later, "Slides"), page.getByText("Drop here to remove the date"));
  expect(await day(later).boundingBox()).toEqual(place);
  await page.mouse.up();
  await page.getByText("has no date now").waitFor();
  await list().getByTitle("Slides").waitFor();
});

test("a chip's menu moves a deadline with its time, and deletes only when asked twice", async () => {
  await add("Invoice", { dueDate: `${early}T14:30` });
  await open();
  const menu = page.getByRole("menu");
  await chip(early, "Invoice").click();
  await menu.getByRole("menuitem", { name: "Change date" }).click();
  await menu.getByRole("textbox", { name: "Type a date" }).fill(`${later} 09:15`);
  await page.keyboard.press("Enter");
  await chip(later, "Invoice").getByText("09:15").waitFor();

  await page.keyboard.press("Enter");
  await menu.getByRole("menuitem", { name: "Delete task" }).focus();
  // A key held down counts as one press.
  for (const _ of [1, 2, 3]) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await menu.getByRole("menuitem", { name: /Click again/ }).waitFor();
  await page.keyboard.press("Escape");
  expect(await menu.count()).toBe(0);
  // So does a double click.
  await chip(later, "Invoice").dblclick();
  await menu.getByRole("menuitem", { name: "Delete task" }).dblclick();
  await menu.getByRole("menuitem", { name: /Click again/ }).click();
  await page.getByText(/^Deleted/).waitFor();
  expect(await chip(later, "Invoice").count()).toBe(0);
});

test("a day clicked in a chip's menu counts as soon as the user goes on, unless Escape takes it back", async () => {
  const { key } = await add("Lease", { dueDate: `${later}T09:15` });
  await open();
  const menu = page.getByRole("menu");
  const choose = async () => {
    await chip(later, "Lease").click();
    await menu.getByRole("menuitem", { name: "Change date" }).click();
    await menu.getByRole("button", { name: / 8 / }).first().click();
  };
  await choose();
  await page.keyboard.press("Escape");
  await menu.waitFor({ state: "detached" });
  await choose();
  await page.keyboard.type("19:00");
  await besideMenu().click();
  await chip(early, "Lease").getByText("19:00").waitFor();

  // Where no day was clicked, closing the menu doesn't undo what an agent has changed meanwhile.
  await chip(early, "Lease").click();
  const agent = await app.connectAgent();
  await agent.callTool({ name: "update_task", arguments: { task: key, due: `${early} 11:00` } });
  await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
  await chip(early, "Lease").getByText("11:00").waitFor();
  await besideMenu().click();
  await menu.waitFor({ state: "detached" });
  expect(await chip(early, "Lease").textContent()).toContain("11:00");
});

test("a full day shows the rest on demand, and a filter takes its chips away", async () => {
  const crowded = addDaysStr(early, 4);
  for (const number of [1, 2, 3]) await add(`Errand ${number}`, { dueDate: crowded });
  // The first of these links unfolds where the button was.
  for (const name of ["House", "Site"])
    await app.actions.createProjectAction({ name, areaId: "work", targetDate: crowded });
  await open();
  await day(crowded).getByRole("button", { name: "+2 more" }).dblclick();
  const whole = page.getByRole("dialog");
  await whole.getByTitle("Errand 3").click();
  await page.getByRole("menuitem", { name: "Open task" }).click();
  await page.getByRole("complementary", { name: "Task details" }).waitFor();
  await page.keyboard.press("Escape");
  expect(await whole.count()).toBe(0);

  await page.getByRole("button", { name: "Deadlines" }).click();
  expect(await chip(crowded, "Errand").count()).toBe(0);
});

test("a task stays open alone in its place while the user turns to another month", async () => {
  await add("Someday");
  await add("Visit", { plannedDate: early });
  await open();
  await chip(early, "Visit").press("Enter");
  await page.getByRole("menuitem", { name: "Open task" }).press("Enter");
  const details = page.getByRole("complementary", { name: "Task details" });
  await details.waitFor();
  expect(await details.evaluate((panel) => panel === document.activeElement)).toBe(true);
  // Beside it a smaller window still has room for the month's name.
  await page.setViewportSize({ width: 800, height: 900 });
  await page.getByText("Oct 2040").waitFor();
  await page.setViewportSize({ width: 1280, height: 900 });
  await page.getByRole("link", { name: "Next month" }).click();
  await day(early).waitFor({ state: "detached" });
  expect([await details.count(), await list().count()]).toEqual([1, 0]);
  await page.keyboard.press("Escape");
  await list().getByTitle("Someday").waitFor();
});

test("the arrows stay under the pointer while the user clicks through the months", async () => {
  page = await app.open("/calendar?m=2027-05");
  await page.getByRole("link", { name: "Next month" }).hover();
  for (const name of ["June", "July", "August", "September", "October"]) {
    await page.mouse.down();
    await page.mouse.up();
    await page.getByText(`${name} 2027`).waitFor();
  }
});

test("what is pressed while the page loads opens the menu of its own task", async () => {
  const busy = addDaysStr(early, 6);
  for (const title of ["Rent", "Taxes", "Wages"]) await add(title, { plannedDate: busy });
  await open();
  await beforeLoaded(page, page.url(), async () => {
    await chip(busy, "Rent").press("Enter");
    for (const _ of [1, 2]) await page.keyboard.press("Tab");
  });
  await page.getByRole("menu").getByText("Rent").waitFor();
});
