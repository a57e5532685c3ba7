/*
 * Drives the timeline page in a browser against one app, started before the first test and used by
 * all of them. A test adds its tasks through the server actions, opens the page, works it with
 * mouse and keyboard, and then waits for the messages, titles and dialogs that show the result.
 * The helpers read the shared page, so a test has to call open before any of them. Nothing here
 * removes tasks, so those of earlier tests stay, and titles have to differ.
 */
import type { Page, Request } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { fmtDay } from "../server/domain/date-words.ts";
import { addDaysStr, todayStr } from "../server/domain/dates.ts";
import type { TaskInput } from "../server/store/contract.ts";
import { type App, startApp } from "./app.ts";

/**
 * Read once, so tasks and the expected texts count from the same day.
 */
const today = todayStr();
const day = (days: number) => addDaysStr(today, days);

let app: App;
let page: Page;
let project: string;

beforeAll(async () => {
  app = await startApp({ seed: "empty" });
  project = (await app.actions.createProjectAction({ name: "Website", areaId: "work" })).id!;
});

/** Adds a task and gives its key. */
const add = async (title: string, task: Partial<TaskInput> = {}) =>
  (await app.actions.createTaskAction({ title, areaId: "work", ...task })).key!;

const open = async (path = "/timeline", width = 1280) => {
  page = await app.open(path, { width, height: 900 });
};

/**
 * A name given as a string also matches part of a longer one, in any case, and an action fails if
 * it finds two buttons.
 */
const name = (title: string) => page.getByRole("button", { name: title });
const details = () => page.getByRole("complementary", { name: "Task details" });
/**
 * Takes what is there at this moment and doesn't wait, unlike the waitFor calls.
 */
const toasts = () => page.getByRole("status").allTextContents();

/** The bar of a task, by its key. */
const bar = (key: string) => page.getByTitle(new RegExp(`^${key} · `));

/**
 * Measured anew for each use, since a bar moves. With left and right a test can grab an end or
 * start just beyond it.
 */
const middle = async (key: string) => {
  const { x, y, width, height } = (await bar(key).boundingBox())!;
  return { x: x + width / 2, y: y + height / 2, left: x, right: x + width };
};

/** The width of a day. */
const dayWidth = async () => (await page.getByTitle(`New task on ${fmtDay(day(1))}`).boundingBox())!.width;

/** Drags by so many days and keeps the button pressed. */
async function drag(x: number, y: number, days: number) {
  // The pointer has to be on the bar before the press. Negative days go left, and the caller ends
  // the drag with mouse.up or Escape.
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + days * (await dayWidth()), y, { steps: 4 });
}

test("a bar moves a task, its ends change when it starts and is due, and Escape gives up", async () => {
  const slides = await add("Slides", { plannedDate: day(2), dueDate: `${day(4)}T15:00` });
  await open("/timeline?zoom=week");
  const { x, y } = await middle(slides);
  await drag(x, y, 1);
  // Escape comes while the button is still down. The release after it must count neither as a move
  // nor as a click that opens the details.
  await page.keyboard.press("Escape");
  await page.mouse.up();
  expect([await toasts(), await details().count()]).toEqual([[], 0]);

  // The same point works again only because Escape left the bar in place. Days 2 to 4 become 3 to
  // 5.
  await drag(x, y, 1);
  await page.mouse.up();
  await page.getByText(`Moved ${slides} to ${fmtDay(day(3))}`).waitFor();
  // Three pixels inside the right end takes hold of the due date alone: day 5 goes back to day 4.
  await drag((await middle(slides)).right - 3, y, -1);
  await page.mouse.up();
  await page.getByText(`${slides} is now due ${fmtDay(day(4))}`).waitFor();
  // The start is on day 3, so five days on would be day 8. It stops at day 4, when the task is
  // due.
  await drag((await middle(slides)).left + 3, y, 5);
  await page.getByText(`Starts ${fmtDay(day(4))}`).waitFor();
  await page.mouse.up();
  await page.getByText(`${slides} now starts ${fmtDay(day(4))}`).waitFor();
  // The time of day has outlasted both the move and the change of the due date.
  expect(await page.getByTitle(`Due ${fmtDay(day(4))}, 15:00`).count()).toBe(1);
  expect(await details().count()).toBe(0);

  // The last drag went on scrolling for as long as it lasted.
  await page.mouse.click((await middle(slides)).x, y);
  await details().waitFor();
});

test("a drag counts from where an agent has put the task meanwhile, and goes on past the edge of the view", async () => {
  const proof = await add("Proof", { plannedDate: day(2), dueDate: day(3) });
  await open("/timeline?zoom=week");
  const { x, y } = await middle(proof);
  await drag(x, y, 1);
  // All are in one area of a new plan, which counts its tasks as the plan does.
  await app.actions.updateTaskAction(Number(proof.slice(4)), { dueDate: day(9) });
  await page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));
  // The new date has to reach the page while the button is still down, or the drop would not test
  // the change.
  await page.getByTitle(`Due ${fmtDay(day(9))}`).waitFor();
  await page.mouse.up();
  await page.getByText(`Moved ${proof} to ${fmtDay(day(3))}`).waitFor();
  // One day on from the agent's day 9, not from day 3, where the drag began.
  await page.getByTitle(`Due ${fmtDay(day(10))}`).waitFor();

  // Twelve pixels in is far enough from the end to move the whole bar and not its start.
  await page.mouse.move((await middle(proof)).left + 12, y);
  await page.mouse.down();
  // Ten pixels short of the right edge of a 1280 pixel window. The pointer then rests, and the
  // view has to go on by itself until day 30 appears.
  await page.mouse.move(1270, y, { steps: 4 });
  await page.getByTitle(`New task on ${fmtDay(day(30))}`).waitFor();
  await page.mouse.up();
  // The message of the first move may still be there, so the pattern refuses its day.
  await page.getByText(new RegExp(`Moved ${proof} to (?!${fmtDay(day(3))})`)).waitFor();
});

test("a task opens whole, and what the user changes there never shows as it was before", async () => {
  await add("Brief", { plannedDate: day(1), description: "For the printer" });
  await open();
  // What is read of it may get lost at first.
  await page.route("**/api/tasks/*/work", (route) => route.abort(), { times: 1 });
  await name("Brief").press("Enter");
  const description = details().getByLabel("Description");
  await description.getByText("For the printer").waitFor();
  await description.press("Control+End");
  await page.keyboard.type(" and Anna");
  // Watching starts after the typing, so only later changes to the content leave a mark.
  // Attributes aren't watched, so setting the mark doesn't set off the observer again.
  await description.evaluate((field) => {
    const changes = new MutationObserver(() => field.setAttribute("data-was", field.textContent!));
    changes.observe(field, { subtree: true, childList: true, characterData: true });
  });
  const answerTo = (asked: (request: Request) => boolean) =>
    page.waitForResponse((response) => asked(response.request()));
  // Set up before the blur that saves, since waitForResponse misses answers that came earlier. The
  // task's own answer counts only once the page's has come.
  const isShown = answerTo((request) => request.headers().rsc === "1").then(() =>
    answerTo((request) => request.url().endsWith("/work")),
  );
  await description.blur();
  await isShown;
  expect(await description.textContent()).toBe("For the printer and Anna");
  // No mark means that the field wasn't rewritten even for a moment, which the final text alone
  // couldn't show.
  expect(await description.getAttribute("data-was")).toBeNull();
});

test("a line from one bar to another makes that task wait, and pressing the arrow removes it", async () => {
  const text = await add("Text", { projectId: project, plannedDate: day(1) });
  const design = await add("Design", { projectId: project, plannedDate: day(1) });
  const other = await add("Invoice", { plannedDate: day(1) });
  await open("/timeline?zoom=week");
  const arrow = page.getByRole("button", { name: `${design} waits for ${text}` });
  // The task at the end of the line waits for the one at its start. The press comes ten pixels
  // past the bar's right end, as one on the bar would drag it.
  async function link(from: string, to: string) {
    const [start, end] = [await middle(from), await middle(to)];
    await page.mouse.move(start.x, start.y);
    await page.mouse.move(start.right + 10, start.y);
    await page.mouse.down();
    await page.mouse.move(end.x, end.y, { steps: 4 });
    await page.mouse.up();
  }
  await link(text, design);
  await page.getByText(`${design} now waits for ${text}`).waitFor();
  // The same line backwards would make each wait for the other, so it is refused.
  await link(design, text);
  await page.getByText(`${design} already waits for ${text}, so this would make a loop`).waitFor();
  // Invoice was added without a project, the other two with one.
  await link(text, other);
  await page.getByText("Dependencies stay within one project.").waitFor();

  await arrow.press("Enter");
  await page.getByRole("menuitem", { name: "Remove dependency" }).click();
  await page.getByText(`${design} no longer waits for ${text}`).waitFor();
  await expect.poll(() => arrow.count()).toBe(0);
});

test("the wheel zooms around the day under the pointer, also where the axis has to go on", async () => {
  await open();
  const target = day(20);
  // Without exact, a day whose text begins that of another would match both.
  const cell = page.getByTitle(`New task on ${fmtDay(target)}`, { exact: true });
  const { x, width } = (await cell.boundingBox())!;
  const pointer = x + width / 2;
  await page.mouse.move(pointer, 400);
  await page.keyboard.down("Control");
  // Twelve turns one way and fourteen back, so the test covers both directions and doesn't just
  // undo its own steps.
  for (const turn of [...Array(12).fill(200), ...Array(14).fill(-200)]) {
    await page.mouse.wheel(0, turn);
    // Each turn goes on from what the one before has drawn.
    await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
  }
  await page.keyboard.up("Control");
  // The address may change later than the drawing, so it is polled. The free scale stands there in
  // place of a named zoom.
  await expect.poll(() => new URL(page.url()).searchParams.get("dw")).not.toBeNull();
  expect(new URL(page.url()).searchParams.has("zoom")).toBe(false);
  const after = (await cell.boundingBox())!;
  // The day's cell may have another width now, but the pointer, which hasn't moved, must still lie
  // between its two edges.
  expect(after.x).toBeLessThan(pointer);
  expect(after.x + after.width).toBeGreaterThan(pointer);

  await page.getByRole("button", { name: "Quarter" }).click();
  for (let press = 0; press < 6; press++) await page.getByRole("button", { name: "Later" }).click();
  const far = page.getByTitle(`New task on ${fmtDay(day(480))}`, { exact: true });
  await far.waitFor();
  await page.getByRole("button", { name: "Today", exact: true }).click();
  await page.getByTitle(`New task on ${fmtDay(today)}`, { exact: true }).waitFor();
});

test("on a narrow screen bars stay where they are, and an empty day takes a new task", async () => {
  const poster = await add("Poster", { plannedDate: day(2), dueDate: day(4) });
  await open("/timeline", 700);
  const { x, y } = await middle(poster);
  // The same gesture moves a bar in the wide window. Here it must bring no message.
  await drag(x, y, 2);
  await page.mouse.up();
  expect(await toasts()).toEqual([]);
  await name("Poster").click();
  // The details take up the full width of the window.
  expect((await details().boundingBox())!.width).toBe(700);
  await page.keyboard.press("Escape");

  // The first press folds the area and hides its tasks, the second brings them back.
  await name("Work").click();
  expect(await name("Poster").count()).toBe(0);
  await name("Work").click();
  await name("Poster").waitFor();

  // A click at coordinates doesn't scroll by itself, so the row has to be in view before it is
  // measured.
  await name("Website").scrollIntoViewIfNeeded();
  const { y: top } = (await name("Website").boundingBox())!;
  await page.mouse.click(600, top + 10);
  // The dialog already names the project in whose row the click landed.
  await page.getByRole("dialog").getByRole("button", { name: "Website" }).waitFor();
});
