import type { Page } from "playwright-core";
import { beforeAll, describe, expect, test } from "vitest";
import { addDaysStr, todayStr } from "../server/domain/dates.ts";
import type { TaskInput } from "../server/store/contract.ts";
import { type App, startApp } from "./app.ts";

let app: App;

beforeAll(async () => {
  app = await startApp({ seed: "empty" });
});

const add = (task: TaskInput) => app.actions.createTaskAction(task);
const row = (page: Page, title: string) => page.locator(".task-row", { hasText: title });
const titles = (page: Page) => page.locator(".task-row .title").allTextContents();
const press = async (page: Page, ...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

test("by key, a task is opened, changed and left where it stands by then", async () => {
  for (const title of ["Water the plants", "Feed the cat"]) await add({ title, areaId: "personal" });
  const page = await app.open("/area/personal");
  await row(page, "Water the plants").locator(".title").focus();
  await press(page, "Enter", "Tab", "Tab", "Tab", "End");
  await page.keyboard.type(" today");
  await page.getByRole("group", { name: "Status" }).getByRole("button").focus();
  await press(page, "Enter", "Tab", "Enter");
  await page.getByText("Backlog", { exact: true }).nth(1).waitFor();
  await page.getByLabel("Title").focus();
  await press(page, "Escape");
  expect(await page.getByRole("complementary", { name: "Task details" }).count()).toBe(1);
  await press(page, "Escape");
  expect(await page.getByRole("complementary", { name: "Task details" }).count()).toBe(0);
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Water the plants today");
});

test("a ticked row stays until the hand has left it, and no other comes to lie where it was", async () => {
  const plannedDate = todayStr();
  for (const title of ["Sweep", "Mop", "Dust", "Air"]) await add({ title, plannedDate });
  const page = await app.open("/today");
  const tick = (title: string) => row(page, title).locator(".tick");
  const [{ x, y }, next] = [(await tick("Sweep").boundingBox())!, (await tick("Mop").boundingBox())!];
  const finished = () => page.locator(".task-row.closed .title").allTextContents();
  for (const left of [3, 4, 3]) {
    await page.mouse.click(x + 9, y + 9);
    await page.getByRole("button", { name: `Planned for today ${left}` }).waitFor();
  }
  await page.mouse.click(next.x + 9, next.y + 9);
  await page.getByRole("button", { name: "Planned for today 2" }).waitFor();
  expect(await finished()).toEqual(["Sweep", "Mop"]);
  await page.mouse.move(x, 20);
  await expect.poll(() => titles(page)).toEqual(["Dust", "Air"]);

  await tick("Dust").focus();
  await press(page, "Space");
  await page.locator(".task-row.closed", { hasText: "Dust" }).waitFor();
  await row(page, "Air").locator(".tick:focus").waitFor();
  await press(page, "Tab");
  await expect.poll(() => titles(page)).toEqual(["Air"]);
});

test("a task that was changed in its panel moves once the pointer leaves that, or it is closed", async () => {
  for (const title of ["Plant", "Prune", "Mow"]) await add({ title, areaId: "dev" });
  const page = await app.open("/area/dev");
  const panel = page.getByRole("complementary", { name: "Task details" });
  const choose = async (status: string) => {
    await panel.getByRole("group", { name: "Status" }).getByRole("button").click();
    await page.getByRole("menuitem", { name: status }).click();
    await panel.getByRole("group", { name: "Status" }).getByText(status).waitFor();
  };
  await row(page, "Prune").locator(".title").click();
  await choose("In review");
  await panel.getByLabel("Title").hover();
  await page.getByRole("button", { name: "In review 1" }).waitFor();
  expect(await titles(page)).toEqual(["Plant", "Prune", "Mow"]);
  await row(page, "Mow").hover();
  await expect.poll(() => titles(page)).toEqual(["Prune", "Plant", "Mow"]);
  await choose("Backlog");
  await expect.poll(() => titles(page)).toEqual(["Prune", "Plant", "Mow", "Prune"]);
  await panel.getByRole("button", { name: "Close details" }).click();
  await expect.poll(() => titles(page)).toEqual(["Plant", "Mow", "Prune"]);

  await row(page, "Prune").locator(".title").click();
  await choose("Todo");
  await app.actions.deleteTaskAction(Number(await panel.getAttribute("data-task")));
  await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
  await expect.poll(() => titles(page)).toEqual(["Plant", "Mow"]);
});

test("a double click on a task opens or finishes it, and doesn't take that back", async () => {
  await add({ title: "Pay the rent", areaId: "dev", repeat: "month" });
  const page = await app.open("/area/dev");
  const rent = row(page, "Pay the rent").first();
  await rent.locator(".title").dblclick();
  await page.getByRole("complementary", { name: "Task details" }).waitFor();

  const changes: string[] = [];
  page.on("request", (request) => request.url().endsWith("/updateTaskAction") && changes.push(request.url()));
  await rent.locator(".tick").click();
  await page.locator(".task-row.closed", { hasText: "Pay the rent" }).locator(".tick").hover();
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await page.locator(".task-row:not(.closed)", { hasText: "Pay the rent" }).waitFor();
  expect(changes).toHaveLength(1);
});

test("the row of a task that was moved off the page shows what becomes of it there", async () => {
  await add({ title: "Call Ada" });
  const page = await app.open("/inbox");
  await row(page, "Call Ada").locator(".title").click();
  const id = Number(await row(page, "Call Ada").getAttribute("data-task"));
  const choose = async (field: string, value: string) => {
    await page.getByRole("group", { name: field, exact: true }).getByRole("button").click();
    await page.getByRole("menuitem", { name: value }).click();
  };
  await choose("Area", "Work");
  await page.locator(".panel-head", { hasText: "Work" }).waitFor();
  await choose("Status", "Done");
  await page.locator(".task-row.closed", { hasText: "Call Ada" }).waitFor();
  await app.actions.updateTaskAction(id, { title: "Call Grace", status: "todo" });
  await page.locator(".task-row:not(.closed)", { hasText: "Call Grace" }).waitFor();
});

test("whoever finishes tasks by key goes on with what is left to do", async () => {
  for (const title of ["Iron", "Fold"]) await add({ title, dueDate: todayStr() });
  await add({ title: "Rest", plannedDate: todayStr(), priority: 1 });
  const page = await app.open("/today");
  await row(page, "Iron").locator(".tick").focus();
  for (const next of ["Fold", "Rest"]) {
    await press(page, "Space");
    await row(page, next).locator(".tick:focus").waitFor();
  }
  const finished = page.locator(".task-row.closed .title");
  await expect.poll(() => finished.allTextContents()).toEqual(["Iron", "Fold"]);
});

test("a deadline comes nearer and passes while nothing else changes", async () => {
  const today = todayStr();
  const { key } = await add({ title: "Sign the lease", dueDate: `${addDaysStr(today, 1)}T15:00` });
  const page = await app.open(`/inbox?task=${key}`);
  await page.clock.install({ time: new Date(`${today}T23:59`) });
  await page.reload();
  const due = row(page, "Sign the lease").locator(".due");
  const says = async (words: string, distance: string) => {
    await expect.poll(() => due.textContent()).toBe(words);
    await page.getByText(distance).waitFor();
  };
  await says("Tomorrow, 15:00", "in 1 day");
  await page.clock.fastForward("09:01:00");
  await says("15:00", "in 6h 0m");
  // What the server draws goes by its own clock, by which it is still the day before.
  await page.reload();
  await says("15:00", "in 6h 0m");
  await page.clock.fastForward("06:01:00");
  await row(page, "Sign the lease").locator(".due.overdue").waitFor();
});

test("the display chosen in one window shows in the others", async () => {
  const areaId = "health";
  await add({ title: "Step 10", areaId, labels: ["run", "Bike"] });
  await add({ title: "Step 2", areaId, labels: ["run"] });
  const page = await app.open("/area/health");
  const other = await page.context().newPage();
  await other.goto("/area/health");
  expect(await titles(other)).toEqual(["Step 10", "Step 2"]);
  await page.bringToFront();

  await page.getByRole("button", { name: "Display" }).click();
  for (const choice of ["Label", "Title"]) await page.getByRole("menuitem", { name: choice }).first().click();
  await expect.poll(() => titles(other)).toEqual(["Step 10", "Step 2", "Step 10"]);
  await page.getByRole("menuitem", { name: "Reset" }).click();
  await expect.poll(() => titles(other)).toEqual(["Step 10", "Step 2"]);
});

test("many closed tasks come only when they are looked at", async () => {
  const areaId = "learning";
  await add({ title: "Open", areaId });
  for (let n = 1; n <= 102; n++) await add({ title: `Lesson ${n}`, areaId, status: "done" });
  const page = await app.open("/area/learning?task=LRN-50");
  const sent = await (await app.request("/area/learning")).text();
  expect(sent).not.toContain("Lesson 49");
  await page.getByRole("complementary", { name: "Task details" }).waitFor();
  expect(await page.getByLabel("Title").inputValue()).toBe("Lesson 49");
  await press(page, "Escape");
  await page.getByRole("button", { name: "Done 102" }).click();
  await row(page, "Lesson 1").first().waitFor();
  // What was read before holds for a moment, here for good.
  await page.route("**/api/tasks/closed*", (route) => route.abort());
  await row(page, "Lesson 1").first().locator(".tick").click();
  await page.getByRole("button", { name: "Todo 2" }).waitFor();
  await page.getByRole("button", { name: "Done 101" }).waitFor();
});

describe("in a long list", () => {
  beforeAll(async () => {
    for (let n = 1; n <= 200; n++) await add({ title: `Call ${n}`, areaId: "work" });
  });

  test("only what is near the view is drawn, and a link scrolls to its task", async () => {
    const page = await app.open("/area/work?task=WRK-1");
    expect((await titles(page)).length).toBeLessThan(80);
    await page.locator(".scroll").evaluate((list) => list.scrollTo(0, list.scrollHeight));
    await row(page, "Call 200").locator(".tick").click();
    await page.getByText("Done", { exact: true }).click();
    expect((await titles(page)).at(-1)).toBe("Call 200");
  });

  test("rows in sight keep their place when an agent adds tasks above them", async () => {
    const page = await app.open("/area/work");
    const todo = page.getByRole("button", { name: /^Todo \d/ });
    const before = Number.parseInt((await todo.textContent())!.replace(/\D+/, ""), 10);
    await page.locator(".scroll").evaluate((list) => list.scrollTo(0, 3000));
    const reading = row(page, "Call 85");
    const place = await reading.boundingBox();
    for (let n = 0; n < 3; n++) await add({ title: "Urgent", areaId: "work", priority: 1 });
    await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
    await page.getByRole("button", { name: `Todo ${before + 3}` }).waitFor();
    expect(await reading.boundingBox()).toEqual(place);
  });

  test("whoever goes back, or loads the page again, finds the rows where they were left", async () => {
    const page = await app.open("/area/work");
    const top = () => page.locator(".scroll").evaluate((list) => list.scrollTop);
    await page.locator(".scroll").evaluate((list) => list.scrollTo(0, 3000));
    await row(page, "Call 85").waitFor();
    await page.getByRole("link", { name: "Personal", exact: true }).click();
    await page.getByRole("heading", { name: "Personal" }).waitFor();
    expect(await top()).toBe(0);
    await page.getByRole("button", { name: "Go back" }).click();
    await row(page, "Call 85").waitFor();
    expect(await top()).toBe(3000);
    await page.reload();
    await row(page, "Call 85").waitFor();
    expect(await top()).toBe(3000);
  });
});
