import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { weekOf } from "../server/app/data/week.ts";
import { fmtDay } from "../server/domain/date-words.ts";
import { addDaysStr, todayStr } from "../server/domain/dates.ts";
import type { TaskInput } from "../server/store/contract.ts";
import { type App, startApp } from "./app.ts";

/* Placing tasks with the pointer. The week is the next one, so that it looks the same on every day. */

const days = weekOf(addDaysStr(todayStr(), 7));
const [monday, tuesday, wednesday] = days as [string, string, string];

let app: App;
let page: Page;

beforeAll(async () => {
  app = await startApp({ seed: "empty" });
});

const add = (title: string, task: Partial<TaskInput> = {}) =>
  app.actions.createTaskAction({ title, areaId: "work", ...task });

const open = async (width = 1280) => {
  page = await app.open(`/calendar/week?w=${monday}`, { width, height: 900 });
};

const day = (date: string) => page.locator(`[data-drop="grid"][data-day="${date}"]`);
const block = (date: string, title: string) => day(date).locator("[data-block]", { hasText: title });
const details = () => page.getByRole("complementary", { name: "Task details" });
const toasts = () => page.getByRole("status").allTextContents();

async function pointAt(date: string, time: number): Promise<[number, number]> {
  const { x, y } = (await day(date).boundingBox())!;
  return [x + 40, y + time * 44];
}

/** Takes hold of something, `down` pixels below its top, and keeps the button pressed. */
async function drag(from: ReturnType<typeof block>, to: [number, number], down = 12) {
  const { x, y } = (await from.boundingBox())!;
  await page.mouse.move(x + 40, y + down);
  await page.mouse.down();
  await page.mouse.move(...to, { steps: 5 });
}

test("a task is put at an hour, made longer, and taken off its day again", async () => {
  await add("Budget", { estimateMin: 300 });
  await open();
  await drag(page.getByRole("button", { name: "Budget" }), await pointAt(tuesday, 11.25));
  await page.mouse.up();
  await page.getByText("is planned for").waitFor();
  expect(await block(tuesday, "Budget").getAttribute("title")).toContain("11:00–16:00");

  const { height } = (await block(tuesday, "Budget").boundingBox())!;
  await drag(block(tuesday, "Budget"), await pointAt(wednesday, 17.1), height - 2);
  await page.mouse.up();
  await page.getByText("finishes at 17:00 now").waitFor();

  await drag(block(tuesday, "Budget"), [1200, 600]);
  await page.getByText("Drop it here").waitFor();
  await page.mouse.up();
  await page.getByText("isn't planned for a day now").waitFor();
  expect(await block(tuesday, "Budget").count()).toBe(0);
  expect(await details().count()).toBe(0);
});

test("no other day comes to lie under a task that is dragged past midnight", async () => {
  await add("Letter");
  await open();
  await drag(page.getByRole("button", { name: "Letter" }), await pointAt(tuesday, 11.25));
  let reads = 0;
  page.on("request", (request) => {
    if (request.headers().rsc === "1") reads += 1;
  });
  await page.clock.setFixedTime(new Date(`${monday}T00:01`));
  const poll = async () => {
    const answer = page.waitForResponse("**/api/state");
    await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
    await (await answer).finished();
  };
  await poll();
  await page.evaluate(() => fetch("/api/health"));
  expect(reads).toBe(0);
  await page.keyboard.press("Escape");
  await poll();
  await expect.poll(() => reads).toBeGreaterThan(0);
});

test("what is given up, dropped beside the week or moved by a finger stays where it was", async () => {
  await add("Slides", { plannedDate: monday, plannedTime: "10:00", estimateMin: 60 });
  await open();
  const slides = block(monday, "Slides");

  await slides.click();
  await details().waitFor();
  await drag(slides, await pointAt(tuesday, 12));
  await page.keyboard.press("Escape");
  await details().waitFor({ state: "detached" });
  await page.mouse.move(...(await pointAt(tuesday, 13)));
  await page.mouse.up();

  await drag(slides, [100, 500]);
  await page.mouse.up();

  const touch = await page.context().newCDPSession(page);
  const finger = async (...way: number[]) => {
    const { x, y } = (await slides.boundingBox())!;
    const send = (
      type: "touchStart" | "touchMove" | "touchEnd",
      ...touchPoints: { x: number; y: number }[]
    ) => touch.send("Input.dispatchTouchEvent", { type, touchPoints });
    await send("touchStart", { x: x + 20, y: y + 20 });
    for (const down of way) await send("touchMove", { x: x + 20, y: y + 20 + down });
    await send("touchEnd");
  };
  expect(await details().count()).toBe(0);
  await finger();
  await details().waitFor();
  await page.keyboard.press("Escape");
  await finger(40, 80, 120);
  expect([await toasts(), await details().count()]).toEqual([[], 0]);
  expect(await slides.getAttribute("title")).toContain("10:00–11:00");
});

test("the first hour in sight stays where it is while a task is dragged there, and the next drop goes through its toast", async () => {
  await add("Essay");
  await open();
  await drag(page.getByRole("button", { name: "Essay" }), await pointAt(monday, 9.25));
  await page.mouse.up();
  const toast = page.getByText(`is planned for ${fmtDay(monday)} at 09:00`);
  await toast.waitFor();

  // What tells of it is in nobody's way.
  const { x, y } = (await toast.boundingBox())!;
  await drag(block(monday, "Essay"), [x + 20, y + 10]);
  await page.mouse.up();
  await block(monday, "Essay").waitFor({ state: "detached" });
});

test("a drag reaches the hidden weekend and the first hours, also below many tasks without a time", async () => {
  const sunday = days[6]!;
  for (let n = 1; n <= 4; n++) await add(`Chore ${n}`, { plannedDate: sunday });
  await add("Call home");
  await open(800);
  const hours = (await page.locator(".scroll", { has: day(sunday) }).boundingBox())!;
  const above = (await page.locator(`[data-drop="allday"][data-day="${monday}"]`).boundingBox())!;
  await drag(page.getByRole("button", { name: "Call home" }), [hours.x + hours.width - 30, 500]);
  const nudge = (y: number) => page.mouse.move(hours.x + hours.width - 8, y, { steps: 2 });
  for (let move = 0; move < 30; move++) await nudge(500 + (move % 2));
  for (let move = 0; move < 60; move++) await nudge(above.y + above.height - 4 + (move % 2));
  await page.mouse.move(hours.x + hours.width - 30, above.y + above.height + 10, { steps: 3 });
  await page.mouse.up();
  await page.getByText(`is planned for ${fmtDay(sunday)} at 00:00`).waitFor();
});

test("the second click on one spot closes the task that the first has opened", async () => {
  const at = { plannedTime: "18:00", estimateMin: 120 };
  for (const [index, title] of ["One", "Two", "Three", "Four"].entries()) {
    await add(title, { ...at, plannedDate: days[index + 2]! });
  }
  await open(1440);
  const { x, y, width } = (await block(days[4]!, "Three").boundingBox())!;
  const click = () => page.mouse.click(x + width / 2, y + 20);
  await click();
  await expect.poll(() => details().getByLabel("Title").inputValue()).toBe("Three");
  // By now another task lies there.
  expect((await block(days[4]!, "Three").boundingBox())!.x + width).toBeLessThan(x + width / 2);
  await click();
  await details().waitFor({ state: "detached" });

  await page.mouse.dblclick(x + width / 2, y + 20);
  await details().waitFor();
});

test("a task stays open alone in its place while the user turns to another week", async () => {
  await add("Visit", { plannedDate: tuesday, plannedTime: "20:00" });
  await open();
  await block(tuesday, "Visit").click();
  await details().waitFor();
  await page.getByRole("link", { name: "Next week" }).click();
  await day(tuesday).waitFor({ state: "detached" });
  const toPlace = page.getByRole("complementary", { name: "Tasks to place" });
  expect([await details().count(), await toPlace.count()]).toEqual([1, 0]);
  await page.keyboard.press("Escape");
  await toPlace.waitFor();
});

test("a refused change springs back and says why, once", async () => {
  await add("Report", { plannedDate: monday, plannedTime: "14:00", estimateMin: 60 });
  await open();
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route("**/api/actions/*", async (route) => {
    await answered;
    await route.fulfill({ json: { ok: false, error: "Task not found" } });
  });
  await drag(block(monday, "Report"), await pointAt(wednesday, 9));
  await page.mouse.up();
  await block(wednesday, "Report").waitFor();
  answer();
  await block(monday, "Report").waitFor();
  expect(await toasts()).toEqual(["Task not found"]);
});

test("a narrow screen shows the day that was chosen, and empty hours take a new task", async () => {
  await open(700);
  // Not scrolled to the hours, away from the buttons that choose the day.
  const wednesdayButton = page.getByRole("button", { name: /^Wednesday/ });
  expect((await wednesdayButton.boundingBox())!.y).toBeGreaterThan(0);
  await wednesdayButton.click();
  await day(wednesday).waitFor();
  expect(await day(monday).isVisible()).toBe(false);
  expect(new URL(page.url()).searchParams.get("w")).toBe(wednesday);

  await day(wednesday).click({ position: { x: 100, y: 9.7 * 44 } });
  await page.getByRole("dialog").getByRole("button", { name: "Activity" }).click();
  await page.getByText("09:30").first().waitFor();
});

test("a day with many tasks has all of them for who scrolls or tabs through it", async () => {
  // The planner puts none of them among the hours of a free day.
  const sunday = days[6]!;
  for (let n = 1; n <= 14; n++) await add(`Errand ${n}.`, { plannedDate: sunday });
  await open();
  const items = page.locator(`[data-drop="allday"][data-day="${sunday}"]`);
  await items.getByRole("button", { name: "Errand 1." }).focus();
  for (let n = 2; n <= 14; n++) {
    await page.keyboard.press("Tab");
    await items.locator(":focus", { hasText: `Errand ${n}.` }).waitFor();
  }
});
