import type { Page, Route } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { type App, answersInput, asksToClose, startApp, withoutAnswer } from "./app.ts";

let app: App;
beforeAll(async () => {
  app = await startApp({ seed: "empty" });
});

/** Opens a dialog as the page's controls do, as soon as the page has come to life. */
const open = (page: Page, event: string, detail: unknown) =>
  page.waitForFunction(
    ([event, detail]) => {
      if (document.querySelector("[role=dialog]")) return true;
      window.dispatchEvent(new CustomEvent(String(event), { detail }));
    },
    [event, detail] as const,
  );

/** What the page asks the server to create. */
const created = async (page: Page, action: string) =>
  (await page.waitForRequest(`**/api/actions/${action}`)).postDataJSON()[0];

const title = (page: Page) => page.getByLabel("Task title");

test("a line typed after C becomes a task", async () => {
  const page = await app.open("/today");
  await open(page, "ombrisk:new", { plannedDate: "2030-03-14" });
  await page.keyboard.type("Call 10:00");
  await page.getByText("due Thu 14 Mar at 10:00").waitFor();
  await page.keyboard.press("Escape");

  await page.keyboard.press("c");
  await page.keyboard.type("Weekly review");
  await page.getByRole("button", { name: "Every week" }).click();
  // Taken back by mistake, it can be given again.
  await page.getByRole("button", { name: "Does not repeat" }).click();
  await page.getByText("repeats weekly").waitFor();
  await page.keyboard.press("Escape");

  await page.keyboard.press("c");
  await page.keyboard.type("Call the insurer #car");
  await page.getByRole("button", { name: "Todo" }).click();
  // Meant for the menu.
  await page.keyboard.type("in");
  await page.getByRole("menuitem", { name: "In progress" }).click();
  // What is typed after a choice counts.
  await page.keyboard.type(" !1");
  await page.getByText("urgent priority, label car").waitFor();
  const task = created(page, "createTaskAction");
  // So does a date that is still being typed, but not half of one.
  await page.getByRole("button", { name: "Plan for a day" }).click();
  await page.keyboard.type("14 m");
  await page.getByRole("dialog").getByText("Enter").waitFor();
  await page.getByRole("button", { name: "Due date" }).click();
  await page.keyboard.type("14 march 2030");
  await page.getByRole("button", { name: "Create task" }).click();
  expect(await task).toMatchObject({
    title: "Call the insurer",
    labels: ["car"],
    priority: 1,
    status: "progress",
    dueDate: "2030-03-14",
    plannedDate: null,
  });
  await page.getByText(/^Created \w+-\d+$/).waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("a task that is begun on the way to a project belongs there", async () => {
  const { id } = await app.actions.createProjectAction({ name: "Boat", areaId: "work" });
  const search = async (page: Page) => {
    await page.keyboard.press("Control+k");
    await page.keyboard.type("boat");
    await page.keyboard.press("Enter");
  };
  const follow = (page: Page) => page.getByRole("link", { name: "Boat" }).click();
  const toRoadmap = (page: Page) => page.getByRole("main").getByRole("link", { name: "Roadmap" }).click();
  const ways = [
    ["/today", search],
    ["/today", follow],
    [`/project/${id}`, toRoadmap],
  ] as const;
  for (const [from, goThere] of ways) {
    const page = await app.open(from);
    await page.route(new RegExp(`/(project/|roadmap.p=)${id}`), () => {});
    await goThere(page);
    await page.keyboard.press("c");
    await page.keyboard.type("Buy sails");
    const task = created(page, "createTaskAction");
    await page.keyboard.press("Enter");
    expect(await task).toMatchObject({ title: "Buy sails", projectId: id });
  }
});

test("neither a press beside a task that is being written nor closing its tab throws it away", async () => {
  const page = await app.open("/today");
  const pressBeside = () => page.mouse.click(20, 600);
  const closed = () => page.getByRole("dialog").waitFor({ state: "detached" });
  await page.keyboard.press("c");
  await pressBeside();
  await closed();
  await page.keyboard.press("c");
  await page.keyboard.type("Call ");
  await pressBeside();
  await page.keyboard.type("the bank");
  await page.getByLabel("Description").click();
  await page.keyboard.type("Ask for ");
  await pressBeside();
  await page.keyboard.type("Anna");
  expect(await title(page).inputValue()).toBe("Call the bank");
  expect(await page.getByLabel("Description").textContent()).toBe("Ask for Anna");
  expect(await asksToClose(page)).toBe(true);
  await page.keyboard.press("Escape");
  await closed();
  expect(await asksToClose(page)).toBe(false);
});

test("what couldn't be created comes back with everything typed", async () => {
  const page = await app.open("/today");
  const line = title(page);
  const requests = "**/api/actions/createTaskAction";
  const held = () => new Promise<Route>((hold) => page.route(requests, hold, { times: 1 }));

  await open(page, "ombrisk:new", {});
  await page.getByRole("button", { name: "Done when" }).click();
  await page.keyboard.type("- It is signed");
  await line.fill("Sign the lease tomorrow");
  const first = held();
  await page.keyboard.press("Enter");
  // It doesn't come between the user and another field.
  await page.keyboard.press("Control+k");
  await (await first).abort();
  await page.getByText("Tavrenly doesn't answer.").waitFor();
  await page.keyboard.type("x");
  expect(await page.getByRole("combobox").inputValue()).toBe("x");
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Done when · 1" }).waitFor();
  expect(await line.inputValue()).toBe("Sign the lease tomorrow");

  // While another line is being written, it waits for its turn.
  const second = held();
  await page.getByText("Create more").click();
  await page.keyboard.press("Enter");
  await page.keyboard.type("Pack");
  const failed = page.waitForEvent("requestfailed");
  await (await second).abort();
  await failed;
  expect(await line.inputValue()).toBe("Pack");
  await page.keyboard.press("Control+Enter");
  await page.getByRole("button", { name: "Done when · 1" }).waitFor();

  await page.reload();
  expect(await line.inputValue()).toBe("Sign the lease tomorrow");
});

test("what was created as its page went doesn't come back", async () => {
  const page = await app.open("/today");
  await withoutAnswer(page, "createTaskAction");
  await open(page, "ombrisk:new", {});
  await title(page).fill("Call Ola");
  await page.keyboard.press("Enter");
  await page.waitForFunction(() => document.cookie.includes("tn_saved"));
  await page.reload();
  await answersInput(page);
  await page.keyboard.press("c");
  expect(await title(page).inputValue()).toBe("");
  await page.getByText("Create more").click();
  await title(page).fill("Call Eva");
  await title(page).press("Enter");
  await expect.poll(() => title(page).inputValue()).not.toBe("Call Eva");
  expect(await title(page).inputValue()).toBe("");
});

test("a task that leaves its page's project stays in the area", async () => {
  const name = "Kitchen refurbishment and new bathroom tiles upstairs";
  const { id } = await app.actions.createProjectAction({ name, areaId: "work" });
  const page = await app.open(`/project/${id}`, { width: 360 });
  await page.keyboard.press("c");
  await page.keyboard.type("Sweep the yard");
  const project = page.getByRole("dialog").getByRole("button", { name });
  const { x, width } = (await project.boundingBox())!;
  expect(x + width).toBeLessThan(360);
  await project.click();
  await page.getByRole("menuitem", { name: "No project" }).click();
  const task = created(page, "createTaskAction");
  await page.keyboard.press("Enter");
  expect(await task).toMatchObject({ projectId: null, areaId: "work" });
});

test("tomorrow is the day that was meant when it was typed, also after midnight", async () => {
  const page = await app.open("/today");
  await page.clock.install({ time: new Date("2030-03-14T23:58:00") });
  await page.getByRole("button", { name: "New task", exact: true }).click();
  await page.keyboard.type("Call Anna tomorrow");
  await page.getByText("due Fri 15 Mar").waitFor();
  await page.clock.setSystemTime(new Date("2030-03-15T00:02:00"));
  await page.getByRole("button", { name: "No priority" }).click();
  await page.getByRole("menuitem", { name: "High" }).click();
  await page.getByText("due Fri 15 Mar, high priority").waitFor();
  await page.keyboard.type(" about the car");
  const task = created(page, "createTaskAction");
  await page.keyboard.press("Enter");
  expect(await task).toMatchObject({
    title: "Call Anna about the car",
    dueDate: "2030-03-15",
    // Nobody chose a day.
    plannedDate: "2030-03-15",
  });
});

test("an activity keeps its hour when its day changes, outlives a press beside it and its page, and is saved once however often Enter is pressed", async () => {
  const gym = { title: "Gym", areaId: null, start: "2030-03-14T07:00", end: "2030-03-14T08:15" };
  await app.actions.createEventAction({ ...gym, recurrence: "weekly" });
  const page = await app.open("/today");
  const sent: unknown[] = [];
  page.on("request", (request) => {
    if (request.url().endsWith("updateEventAction")) sent.push(request.postDataJSON());
  });

  const occurrence = { ...gym, eventId: 1, weekly: true, done: false };
  await open(page, "ombrisk:activity", occurrence);
  await page.getByRole("button", { name: "Thu 14 Mar, 07:00" }).click();
  await page.getByRole("button", { name: "Friday 15 March 2030" }).click();
  await page.keyboard.press("Escape");
  await page.getByText("Every Friday, 07:00–08:15 · Changes apply to every week").waitFor();
  await page.getByLabel("Activity title").focus();
  await page.keyboard.type(" with Anna");
  await page.mouse.click(20, 600);
  // As an update of the planner does.
  await page.reload();
  await page.getByText("Every Friday, 07:00–08:15").waitFor();
  await page.keyboard.type("!");
  // This time the page comes back, as from another site.
  await page.evaluate(() => window.dispatchEvent(new Event("pagehide")));
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  await page.getByText("Saved Gym with Anna!").waitFor();
  const edit = {
    ...gym,
    title: "Gym with Anna!",
    start: "2030-03-15T07:00",
    end: "2030-03-15T08:15",
    weekly: true,
  };
  expect(sent).toEqual([[1, gym.start, edit, occurrence]]);
  await page.reload();
  await answersInput(page);
  expect(await page.getByRole("dialog").count()).toBe(0);
});
