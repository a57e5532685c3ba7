import { join } from "node:path";
import type { Dialog, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { addDaysStr, todayStr } from "../server/domain/dates.ts";
import type { Task } from "../server/domain/types.ts";
import type { TaskInput } from "../server/store/contract.ts";
import { Connection } from "../server/store/local/sqlite.ts";
import { type App, answersInput, asksToClose, beforeLoaded, startApp, withoutAnswer } from "./app.ts";

let app: App;
let count = 0;

beforeAll(async () => {
  app = await startApp({ seed: "empty" });
});

/** In a new plan, tasks are counted from 1. */
async function add(task: TaskInput) {
  const { key } = await app.actions.createTaskAction(task);
  return { id: ++count, link: `/inbox?task=${key}` };
}

const row = (page: Page, title: string) => page.locator(".task-row", { hasText: title });
const field = (page: Page, name: string) => page.getByRole("group", { name }).getByRole("button");
const press = async (page: Page, ...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

const stored = async (id: number): Promise<Task> =>
  (await (await app.request(`/api/tasks/${id}/work`)).json()).task;

/** Has the page look at once for what changed elsewhere. */
const poll = (page: Page) => page.evaluate(() => window.dispatchEvent(new Event("tavrenly:poll-state")));

test("words being written stay while their task changes elsewhere, and are saved once they are left", async () => {
  const { id, link } = await add({ title: "Plan", doneWhen: ["Budget", "Dates"] });
  const page = await app.open(link);
  const item = page.getByLabel("Done when item", { exact: true });
  const change = async (task: Partial<Task>, seen: string) => {
    await app.actions.updateTaskAction(id, task);
    await poll(page);
    await page.getByText(seen, { exact: true }).waitFor();
  };

  await page.getByLabel("Title").click();
  await page.keyboard.type(" for");
  await change({ title: "An agent's", description: "An agent's", priority: 1 }, "Urgent");
  await page.keyboard.type(" May");
  expect(await page.getByLabel("Title").inputValue()).toBe("Plan for May");
  expect(await page.getByLabel("Description").textContent()).toBe("An agent's");
  await page.getByLabel("Description").click();
  await press(page, "Control+End");
  await page.keyboard.type(" and mine");
  await change({ description: "First\nAn agent's\nMore", priority: 3 }, "Medium");
  await change({ description: "First\nAn agent's. Done\nMore", priority: 4 }, "Low");
  await page.keyboard.type(" too");

  await item.nth(1).click();
  await row(page, "Plan for May").waitFor();
  await page.keyboard.type(" are");
  await change({ doneWhen: ["Guests", "Budget", "Dates"], priority: 2 }, "High");
  await page.keyboard.type(" set");
  await press(page, "Enter");
  await expect.poll(() => field(page, "Done by").isEnabled()).toBe(true);
  await page.reload();
  expect(await item.evaluateAll((items) => items.map((item) => item.textContent))).toEqual([
    "Guests",
    "Budget",
    "Dates are set",
  ]);
  expect(await page.getByLabel("Description").textContent()).toBe("FirstAn agent's and mine too. DoneMore");
});

test("the cursor stays at its words while others write on in their title", async () => {
  const { id, link } = await add({ title: "Call" });
  const page = await app.open(link);
  await page.getByLabel("Title").press("End");
  await page.keyboard.type(" her");
  await app.actions.updateTaskAction(id, { title: "Call for dinner" });
  await poll(page);
  await expect.poll(() => page.getByLabel("Title").inputValue()).toBe("Call her for dinner");
  await page.keyboard.type(" husband");
  expect(await page.getByLabel("Title").inputValue()).toBe("Call her husband for dinner");
  await press(page, "Enter");
  await expect.poll(async () => (await stored(id)).title).toBe("Call her husband for dinner");

  // They may take back what the other has added.
  await app.actions.updateTaskAction(id, { title: "Call her husband for dinners" });
  await poll(page);
  await expect.poll(() => page.getByLabel("Title").inputValue()).toBe("Call her husband for dinners");
  await page.getByLabel("Title").press("End");
  await press(page, "Backspace", "Enter");
  await expect.poll(async () => (await stored(id)).title).toBe("Call her husband for dinner");
});

test("words that couldn't be saved are still there when their task is opened again, also on a new page", async () => {
  const { link } = await add({ title: "Call the bank" });
  const page = await app.open(link);
  const [title, description] = [page.getByLabel("Title"), page.getByLabel("Description")];
  let refusals = 0;
  await page.route("**/api/actions/*", (route) => {
    refusals += 1;
    return route.fulfill({ status: 500, json: { error: "No" } });
  });
  await description.click();
  await page.keyboard.type("Ask for *Anna*");
  await page.getByRole("button", { name: "Close details" }).click();
  await page.getByRole("status").waitFor();
  await poll(page);
  expect(await asksToClose(page)).toBe(true);

  await row(page, "Call the bank").locator(".title").click();
  expect(await description.textContent()).toBe("Ask for Anna");
  await description.click();
  expect(await description.textContent()).toBe("Ask for *Anna*");
  // It is sent again when the user comes back to it, not with every look at the state.
  expect(refusals).toBeLessThanOrEqual(2);
  await title.click();
  await page.keyboard.type(" now");
  // The page sends it as it goes.
  await page.goto("/upcoming");
  await page.unroute("**/api/actions/*");
  await page.goto(link);
  await row(page, "Call the bank now").waitFor();
  await expect.poll(() => field(page, "Done by").isEnabled()).toBe(true);
  await page.goto(link);
  expect([await title.inputValue(), await description.textContent()]).toEqual([
    "Call the bank now",
    "Ask for Anna",
  ]);
});

test("words stay whose saving fails only once their user has written on", async () => {
  const { id, link } = await add({ title: "Ring Eva", description: "About" });
  const page = await app.open(link);
  const write = async (words: string) => {
    await page.getByLabel("Description").click();
    await press(page, "Control+End");
    await page.keyboard.type(words);
  };
  let fail = () => {};
  const failure = new Promise<void>((resolve) => {
    fail = resolve;
  });
  await page.route("**/api/actions/*", (route) => failure.then(() => route.abort()), { times: 1 });
  await write(" May");
  await page.getByLabel("Title").click();
  await write(" and June");
  fail();
  await page.locator(".toast").waitFor();
  await page.getByLabel("Title").click();
  await expect.poll(async () => (await stored(id)).description).toBe("About May and June");

  // It arrives, but its answer doesn't.
  await page.evaluate(() => {
    const { fetch } = window;
    window.fetch = async (address, options) => {
      const answer = await fetch(address, options);
      if (!String(address).startsWith("/api/actions/")) return answer;
      window.fetch = fetch;
      throw new TypeError();
    };
  });
  await write(" 2003");
  await page.getByLabel("Title").click();
  await expect.poll(async () => (await stored(id)).description).toBe("About May and June 2003");
  await press(page, "Tab", "Control+End", "Backspace");
  await page.keyboard.type("4, at noon");
  await page.getByLabel("Title").click();
  await expect.poll(async () => (await stored(id)).description).toBe("About May and June 2004, at noon");
});

test("refused words aren't lost when their page goes before it has followed the plan", async () => {
  const { id, link } = await add({ title: "Ring Ben" });
  const page = await app.open(link);
  const refusal = { status: 500, json: { error: "No", refresh: true } };
  await page.route("**/api/actions/*", (route) => route.fulfill(refusal), { times: 1 });
  await page.route("**/*_rsc=*", () => {});
  await page.getByLabel("Description").click();
  await page.keyboard.type("About May");
  await page.getByLabel("Title").click();
  await page.locator(".toast").waitFor();
  await page.goto("/upcoming");
  await expect.poll(async () => (await stored(id)).description).toBe("About May");
});

test("words being written stay when the page fails to follow the plan and loads again", async () => {
  const { link } = await add({ title: "Water" });
  const page = await app.open(link);
  await page.getByLabel("Title").click();
  await page.keyboard.type(" the roses");
  await page.route("**/inbox*", (route) => route.fulfill({ status: 502 }), { times: 1 });
  await add({ title: "Another" });
  const loaded = page.waitForEvent("load");
  await poll(page);
  await loaded;
  await row(page, "Water the roses").waitFor();
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.getAttribute("aria-label")))
    .toBe("Title");
  await beforeLoaded(page, page.url(), async () => {
    await page.getByLabel("Title").waitFor();
    await page.keyboard.type(" carefully");
  });
  await expect.poll(() => page.getByLabel("Title").inputValue()).toBe("Water the roses carefully");
  await press(page, "Enter");
  await row(page, "Water the roses carefully").waitFor();
});

test("an open task stays while it leaves its page, and leaves its unsaved words when it is deleted", async () => {
  const { id, link } = await add({ title: "Call the plumber" });
  const page = await app.open(link);
  const panel = page.getByRole("complementary", { name: "Task details" });
  await page.getByLabel("Description").click();
  await page.keyboard.type("Ask for ");
  await app.actions.updateTaskAction(id, { areaId: "personal", priority: 1 });
  await poll(page);
  await panel.getByText("Urgent").waitFor();
  expect(await row(page, "Call the plumber").count()).toBe(0);
  await page.keyboard.type("a price");
  await app.actions.deleteTaskAction(id);
  await poll(page);
  await panel.getByText("This task was deleted.").waitFor();
  await page.keyboard.type(" today");
  expect(await panel.getByLabel("What you were writing").inputValue()).toBe("Ask for a price today");
  await press(page, "Escape");
  await press(page, "Escape");
  await panel.waitFor({ state: "detached" });
  expect(await page.getByRole("status").count()).toBe(0);
});

test("the message that a task is gone brings along what was written for it, and nothing keeps that any more", async () => {
  const { id, link } = await add({ title: "Call the plumber" });
  const page = await app.open(link);
  const calls = /\/api\/(actions|state)/;
  await page.route(calls, (route) => route.abort());
  await page.getByLabel("Description").click();
  await page.keyboard.type("Ask for a price");
  await page.getByLabel("Add sub-task").click();
  await page.keyboard.type("Today");
  await page.getByRole("button", { name: "Close details" }).click();
  await app.actions.deleteTaskAction(id);
  await page.unroute(calls);
  await poll(page);
  const words = page.getByLabel("What you were writing");
  const shown = () =>
    words.evaluateAll((fields) => fields.map((field) => (field as HTMLTextAreaElement).value).sort());
  await expect.poll(shown).toEqual(["Ask for a price", "Today"]);
  expect(await asksToClose(page)).toBe(false);
});

test("words for a task don't go to the one that has its number after a start over", async () => {
  const other = await startApp({ seed: "sample" });
  const page = await other.open("/today?task=WRK-27");
  await page.getByLabel("Description").click();
  await page.keyboard.type("For the first plan");
  await other.actions.resetDataAction("empty");
  await other.actions.createTaskAction({ title: "Of the second plan", areaId: "work" });
  await poll(page);
  await page.getByText("This task was deleted.").waitFor();
  expect(await page.getByLabel("What you were writing").inputValue()).toContain("For the first plan");
  await page.goto("/area/work/todos?task=WRK-1");
  expect(await page.getByLabel("Title").inputValue()).toBe("Of the second plan");
  expect(await page.getByLabel("Description").textContent()).not.toContain("first plan");
});

test("a window that shows the plan before changes no record that has got a number of it", async () => {
  const other = await startApp({ seed: "empty" });
  const times = { start: "2030-03-14T07:00", end: "2030-03-14T08:00" };
  const startOver = async (title: string) => {
    await other.actions.resetDataAction("empty");
    await other.actions.createTaskAction({ title });
    await other.actions.createEventAction({ ...times, title });
  };
  await startOver("First");
  const page = await other.open("/inbox");
  const tick = (title: string) => row(page, title).getByRole("button", { name: "Mark as done" });
  const replaced = page.getByText("Your plan was replaced meanwhile.");
  await page.route("**/api/state", (route) => route.abort());

  await startOver("Second");
  await tick("First").click();
  await replaced.waitFor();
  await tick("Second").waitFor();

  const occurrence = { ...times, eventId: 1, title: "Second", areaId: null, weekly: false, done: false };
  await page.evaluate(
    (detail) => window.dispatchEvent(new CustomEvent("ombrisk:activity", { detail })),
    occurrence,
  );
  await page.getByLabel("Activity title").fill("Of the second plan");
  await startOver("Third");
  await page.keyboard.press("Enter");
  await row(page, "Third").waitFor();
  // By now the page shows the new plan, but the dialog is still about the old one.
  await page.keyboard.press("Enter");
  await page.getByText("That activity is no longer in the calendar").waitFor();
  expect(await page.getByLabel("Activity title").inputValue()).toBe("Of the second plan");

  await page.keyboard.press("Escape");
  await tick("Third").click();
  const plan = new Connection(join(other.folder, "data/ombrisk.db"), { readonly: true });
  const tasks = () => plan.all("SELECT id, title, status FROM tasks");
  await expect.poll(tasks).toEqual([{ id: 1, title: "Third", status: "done" }]);
  expect(plan.all("SELECT id, title FROM events")).toEqual([{ id: 1, title: "Third" }]);
  plan.close();

  // Every plan begins with an area of this name and number.
  await page.getByRole("link", { name: "Work" }).click({ button: "right" });
  await page.getByText("Delete area…").click();
  await startOver("Fourth");
  await page.unroute("**/api/state");
  await poll(page);
  await page.getByRole("alertdialog").waitFor({ state: "detached" });
  await tick("Fourth").waitFor();
});

test("what an agent changed before a window saw it joins what is saved there", async () => {
  const { id, link } = await add({
    title: "Trip",
    description: "Train",
    labels: ["home"],
    doneWhen: ["Booked"],
  });
  const page = await app.open(link);
  await page.route("**/api/state", (route) => route.abort());
  await app.actions.updateTaskAction(id, {
    description: "Train\nFound: 3 hotels",
    labels: ["home", "agent"],
    doneWhen: ["Booked", "Paid"],
  });
  await page.getByLabel("Description").click();
  await press(page, "Home");
  await page.keyboard.type("Night ");
  await page.getByLabel("Add label").click();
  await page.keyboard.type("mine");
  await press(page, "Enter");
  await page.getByLabel("Add a Done when item").click();
  await page.keyboard.type("Packed");
  await press(page, "Enter");
  const shown = async () => [
    await page.getByLabel("Description").textContent(),
    (await page.getByTitle("Remove label").allTextContents()).sort(),
    (await page.getByLabel("Done when item", { exact: true }).allTextContents()).sort(),
  ];
  await expect
    .poll(shown)
    .toEqual(["Night TrainFound: 3 hotels", ["agent", "home", "mine"], ["Booked", "Packed", "Paid"]]);

  const { id: projectId } = await app.actions.createProjectAction({ name: "House", areaId: "health" });
  await app.actions.updateTaskAction(id, { areaId: "health", projectId });
  await field(page, "Area").click();
  await page.getByRole("menuitem", { name: "Health" }).click();
  await expect.poll(() => field(page, "Project").textContent()).toBe("House");
});

test("words that couldn't be sent are saved once the server answers, and no tab closes over them unasked", async () => {
  const { id, link } = await add({ title: "Read" });
  const page = await app.open(link);
  const calls = /\/api\/(actions|state)/;
  // By turns a proxy without its planner, and a planner without its account.
  let asked = 0;
  await page.route(calls, (route) =>
    route.fulfill({ status: 502 + (asked++ % 2), json: { error: "Try again" } }),
  );
  await page.getByLabel("Title").click();
  await page.keyboard.type(" the contract");
  await page.getByLabel("Add sub-task").click();
  await page.keyboard.type("Annex");
  await page.getByLabel("Add a Done when item").click();
  await page.keyboard.type("It is signed");
  await page.getByRole("button", { name: "Close details" }).click();
  await page.getByText("What you wrote is saved once it does.").waitFor();
  expect(await asksToClose(page)).toBe(true);
  await page.unroute(calls);
  await poll(page);
  await expect
    .poll(() => stored(id))
    .toMatchObject({
      title: "Read the contract",
      subtasks: [{ title: "Annex" }],
      doneWhen: ["It is signed"],
    });
});

/** The page is from before an update now, and what it leaves behind, too. */
async function update(page: Page) {
  await page.evaluate(() => {
    const { fetch } = window;
    window.fetch = (address, options) => {
      const isAction = String(address).startsWith("/api/actions/");
      const build = { "x-tavrenly-build": "earlier" };
      return fetch(address, isAction ? { ...options, headers: { ...options?.headers, ...build } } : options);
    };
  });
}

test("what was being written when the planner was updated is saved once, and joins what others wrote meanwhile", async () => {
  const { id } = await add({ title: "Write the offer", description: "Price" });
  const page = await app.open("/inbox");
  await update(page);
  await row(page, "Write the offer").locator(".title").click();
  await page.getByLabel("Description").click();
  await press(page, "Control+End");
  await page.keyboard.type(" and date");
  await app.actions.updateTaskAction(id, { description: "Price: 300\nFor Anna" });
  // The next page has it: this one goes unasked.
  const stay = (question: Dialog) => question.dismiss();
  page.on("dialog", stay);
  const loaded = page.waitForEvent("load");
  // The panel doesn't come back.
  await page.getByLabel("Add sub-task").click();
  await page.keyboard.type("Annex");
  await loaded;
  await answersInput(page);
  page.off("dialog", stay);
  await expect
    .poll(() => stored(id))
    .toMatchObject({ description: "Price and date: 300\nFor Anna", subtasks: [{ title: "Annex" }] });

  // In an older form it waits for its field, however often the tab loads.
  const { createdAt } = await stored(id);
  await page.evaluate(
    (left) => sessionStorage.setItem("tavrenly:typed-texts of local", JSON.stringify([left])),
    [`${id} ${createdAt} title`, { text: "Write the offer today", from: "Write the offer" }],
  );
  for (const _ of ["update", "again"]) {
    await page.reload();
    await answersInput(page);
  }
  await row(page, "Write the offer").locator(".title").click();
  await expect.poll(async () => (await stored(id)).title).toBe("Write the offer today");
  await page.getByRole("heading", { name: "Inbox" }).click();
  await expect.poll(() => asksToClose(page)).toBe(false);
});

test("a Done when item that was changed offline and elsewhere is there in both words, though its field is gone", async () => {
  const { id, link } = await add({ title: "Renew the card", doneWhen: ["It"] });
  const page = await app.open(link);
  // Its user changes it again before the first answer.
  const { promise: looked, resolve: answer } = Promise.withResolvers<void>();
  await page.route("**/api/actions/*", (route) => looked.then(() => route.continue()), { times: 1 });
  for (const word of [" is", " now", " here"]) {
    await page.getByLabel("Done when item", { exact: true }).click();
    await press(page, "End");
    await page.keyboard.type(word);
    await press(page, "Enter");
  }
  // What was saved shows on while the page reads it again.
  await page.route(/_rsc/, () => {});
  answer();
  await expect.poll(async () => (await stored(id)).doneWhen).toEqual(["It is now here"]);
  await expect.poll(() => page.evaluate(() => document.cookie)).not.toContain("tn_saved");
  expect(await page.getByLabel("Done when item", { exact: true }).inputValue()).toBe("It is now here");
  await page.evaluate(() => {
    const { fetch } = window;
    window.fetch = (address, options) =>
      String(address).startsWith("/api/") ? Promise.reject(new TypeError()) : fetch(address, options);
  });
  await page.getByLabel("Done when item", { exact: true }).click();
  await press(page, "End");
  await page.keyboard.type(" and works");
  await app.actions.updateTaskAction(id, { doneWhen: ["It has come"] });
  await page.goto("/upcoming");
  await expect
    .poll(async () => (await stored(id)).doneWhen)
    .toEqual(["It is now here and works", "It has come"]);
});

test("a text that is sent again shows until the timeline's panel has read it, and is written on in its order", async () => {
  const place = { areaId: "work", plannedDate: addDaysStr(todayStr(), 7) };
  const { id, link } = await add({ title: "Offer", description: "Call Anna", ...place });
  const page = await app.open(link.replace("inbox", "timeline"));
  const text = page.getByLabel("Description");
  const write = async (words: string) => {
    await text.click();
    await press(page, "Control+End");
    await page.keyboard.type(words);
  };
  const { promise: saved, resolve: save } = Promise.withResolvers<void>();
  await page.route("**/api/actions/*", (route) => saved.then(() => route.continue()));
  await page.evaluate(() => {
    const { fetch } = window;
    // The first answer comes last.
    let reads = 0;
    const read = new Promise((goOn) => addEventListener("go-on", goOn));
    window.fetch = async (address, options) => {
      const answer = await fetch(address, options);
      if (String(address).endsWith("/work") && !reads++) await read;
      return answer;
    };
  });
  for (const words of [" about", " the price"]) {
    await write(words);
    await page.getByLabel("Title").click();
  }
  save();
  await expect.poll(async () => (await stored(id)).description).toBe("Call Anna about the price");

  // The page has its new data before the panel.
  await app.actions.updateTaskAction(id, { title: "Offers" });
  await poll(page);
  await page.getByText("Offers", { exact: true }).waitFor();
  expect(await text.textContent()).toBe("Call Anna about the price");
  await write(" on Monday");
  await page.evaluate(() => dispatchEvent(new Event("go-on")));
  await page.getByLabel("Title").click();
  await expect.poll(async () => (await stored(id)).description).toBe("Call Anna about the price on Monday");
});

test("a date that was being typed when the planner was updated counts", async () => {
  const { id, link } = await add({ title: "Pay rent" });
  const page = await app.open(link);
  await update(page);
  await field(page, "Due date").click();
  await page.keyboard.type("14 march 2030");
  await page.getByRole("dialog").getByText("Enter").waitFor();
  await page.reload();
  await expect.poll(async () => (await stored(id)).dueDate).toBe("2030-03-14");
});

test("words that were saved as their page went stay out once somebody has taken them out, and hold no tab", async () => {
  const { id, link } = await add({ title: "Pack", description: "Socks" });
  const page = await app.open(link);
  const leaveWith = async (typed: string) => {
    await page.getByLabel("Description").click();
    await press(page, "Control+End");
    await page.keyboard.type(typed);
    await page.goto("/upcoming");
    await expect.poll(async () => (await stored(id)).description).toBe(`Socks${typed}`);
  };
  await page.route("**/api/state", (route) => route.abort());
  await leaveWith(" and shirts");
  await app.actions.updateTaskAction(id, { description: "Socks" });
  await page.goto(link);
  await page.getByLabel("Title").click();
  await page.keyboard.type(" for May");
  await press(page, "Enter");
  await row(page, "Pack for May").waitFor();
  await expect.poll(async () => (await stored(id)).title).toBe("Pack for May");
  expect((await stored(id)).description).toBe("Socks");

  await page.unroute("**/api/state");
  await leaveWith(" and maps");
  await poll(page);
  await page.getByRole("heading", { name: "Upcoming" }).click();
  await expect.poll(() => asksToClose(page)).toBe(false);
});

test("a long description is saved though its tab closes while it is written", async () => {
  const { id, link } = await add({ title: "Write a story", description: "word ".repeat(5_000) });
  const page = await app.open(link);
  await page.getByLabel("Description").click();
  await page.keyboard.type("Once ");
  // On a slow line nothing else outlasts its page.
  await page.evaluate(() => {
    const { fetch } = window;
    window.fetch = (address, options) =>
      options?.keepalive ? fetch(address, options) : new Promise(() => {});
  });
  expect(await asksToClose(page)).toBe(false);
  await expect.poll(async () => (await stored(id)).description).toContain("Once ");
});

test("a new sub-task or Done when item is added on Enter or as its field goes, unless after Escape", async () => {
  const { id, link } = await add({ title: "Pack" });
  const page = await app.open(link);
  const type = async (label: string, text: string) => {
    await page.getByLabel(label).click();
    await page.keyboard.type(text);
  };
  await type("Add label", "later");
  await press(page, "Escape");
  await type("Add a Done when item", "It closes");
  await type("Add sub-task", "Wool ");
  // Its user looks something up.
  await field(page, "Priority").click();
  await page.getByRole("menuitem", { name: "Urgent" }).click();
  await type("Add sub-task", "socks");
  await press(page, "Enter");

  await page.getByRole("link", { name: "Today", exact: true }).click();
  await page.getByRole("heading", { name: "Today" }).waitFor();
  await expect
    .poll(() => stored(id))
    .toMatchObject({
      subtasks: [{ title: "Wool socks" }],
      doneWhen: ["It closes"],
      labels: [],
      priority: 1,
    });
  await page.goBack();
  await type("Add sub-task", "Shirts");
  await page.goForward();
  await expect.poll(async () => (await stored(id)).subtasks).toHaveLength(2);

  // Whoever is in the middle of one when the page loads again goes on with it.
  await page.goto(link);
  await type("Add sub-task", "Maps");
  await beforeLoaded(page, link, async () => {
    await page.getByLabel("Title").waitFor();
    await page.keyboard.type(" of");
  });
  await expect.poll(() => page.getByLabel("Add sub-task").inputValue()).toBe("Maps of");
  await page.unroute("**/*.js");
  await page.reload();
  await expect.poll(() => page.getByLabel("Add sub-task").inputValue()).toBe("Maps of");
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.getAttribute("aria-label")))
    .toBe("Add sub-task");
  await page.keyboard.type(" Spain");
  await press(page, "Enter");
  await expect.poll(async () => (await stored(id)).subtasks).toHaveLength(3);
  await type("Add sub-task", "Coats");
  await page.reload();
  await expect.poll(() => page.getByLabel("Add sub-task").inputValue()).toBe("Coats");
  await page.getByRole("button", { name: "Close details" }).click();
  await expect.poll(async () => (await stored(id)).subtasks).toHaveLength(4);
  await page.goto(link);

  // The page doesn't hear that it was added before it loads again.
  await withoutAnswer(page, "addSubtaskAction");
  await type("Add sub-task", "Keys");
  await press(page, "Enter");
  await page.waitForFunction(() => document.cookie.includes("tn_saved"));
  await page.reload();
  await answersInput(page);
  await page.getByLabel("Add sub-task").press("Enter");
  await type("Add sub-task", "Shoes");
  expect(await asksToClose(page)).toBe(false);
  await expect
    .poll(async () => (await stored(id)).subtasks.map(({ title }) => title))
    .toEqual(["Wool socks", "Shirts", "Maps of Spain", "Coats", "Keys", "Shoes"]);
});

test("what a page asks for again before the first answer is done once", async () => {
  const { id } = await add({ title: "Pack" });
  const headers = { "content-type": "application/json", "x-tavrenly-receipt": "tn_saved_socks" };
  const body = JSON.stringify([id, "Socks"]);
  const ask = () => app.request("/api/actions/addSubtaskAction", { method: "POST", headers, body });
  await Promise.all([ask(), ask()]);
  expect((await stored(id)).subtasks).toHaveLength(1);
});

test("what is typed and pressed while a page still loads counts, once", async () => {
  const { id, link } = await add({ title: "Pack" });
  const page = await app.open("/today");
  await beforeLoaded(page, link, async () => {
    for (const area of ["Work", "Health", "Work"]) await page.getByLabel(`Collapse ${area}`).click();
    await page.getByLabel("Collapse Personal").press("Space");
    await page.getByLabel("Title").press("End");
    await page.keyboard.type(" up");
    await page.getByLabel("Add a Done when item").click();
    await page.keyboard.type("It closes");
    await press(page, "Enter");
    await page.getByLabel("Add sub-task").click();
    for (const thing of ["Socks", "Maps"]) {
      await page.keyboard.type(thing);
      await press(page, "Enter");
    }
    await page.getByRole("button", { name: "New task (C)" }).first().dblclick();
    await page.keyboard.type("Call Eva");
  });
  await expect.poll(() => page.getByLabel("Task title").inputValue()).toBe("Call Eva");
  for (const area of ["Work", "Personal"]) await page.getByLabel(`Expand ${area}`).waitFor();
  await expect
    .poll(() => stored(id))
    .toMatchObject({
      title: "Pack up",
      doneWhen: ["It closes"],
      subtasks: [{ title: "Socks" }, { title: "Maps" }],
    });
});

test("a double click takes one sub-task away, not the next one too", async () => {
  const { link } = await add({ title: "Pack", subtasks: ["Socks", "Shirts", "Maps"] });
  const page = await app.open(link);
  const steps = page.locator(".sub-task");
  await steps.first().hover();
  await steps.first().getByRole("button", { name: "Delete sub-task" }).dblclick({ delay: 300 });
  await expect.poll(() => steps.allTextContents()).toEqual(["Shirts", "Maps"]);
  await steps.first().getByRole("button", { name: "Mark as done" }).click();
  await steps.first().getByRole("button", { name: "Mark as not done" }).waitFor();
  expect(await steps.allTextContents()).toEqual(["Shirts", "Maps"]);
});

test("a menu stays while the list behind it shifts, and a typed date counts unless Escape takes it back", async () => {
  const { id, link } = await add({ title: "Pay rent" });
  const page = await app.open(link);
  const due = field(page, "Due date");
  const type = async (date: string) => {
    await due.click();
    await page.keyboard.type(date);
    await page.getByRole("dialog").getByText("Enter").waitFor();
  };
  await type("14 march 2030");
  await page.locator(".scroll").evaluate((list) => list.dispatchEvent(new Event("scroll")));
  await press(page, "Escape", "Escape");
  await page.getByLabel("Type a date").waitFor({ state: "detached" });
  expect(await due.textContent()).toBe("Add a deadline");

  await type("14 march 2030");
  await page.mouse.click(300, 600);
  await due.getByText("Thu 14 Mar").waitFor();

  await page.getByRole("link", { name: "Upcoming" }).click();
  await page.waitForURL("**/upcoming");
  await page.goBack();
  await type("15 march 2030");
  await page.goForward();
  const stored = async () => (await (await app.request(`/api/tasks/${id}/work`)).json()).task.dueDate;
  await expect.poll(stored).toBe("2030-03-15");
  await page.goBack();
  await type("16 march 2030");
  expect(await asksToClose(page)).toBe(false);
  await expect.poll(stored).toBe("2030-03-16");
});

test("quick changes build on each other while they are still being saved", async () => {
  const { link } = await add({ title: "Buy paint", labels: ["home"] });
  const page = await app.open(link);
  const due = field(page, "Due date");
  let answer = () => {};
  const typed = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route("**/api/actions/*", async (route) => {
    await typed;
    await route.continue();
  });
  await page.getByLabel("Add label").click();
  for (const label of ["Red", " blue "]) {
    await page.keyboard.type(label);
    await press(page, "Enter");
  }
  await page.getByTitle("Remove label").first().click();

  await due.click();
  await page.getByRole("button", { name: "Next week" }).click();
  await page.keyboard.type("14:30");
  await page.mouse.click(300, 600);
  answer();
  await expect.poll(() => due.textContent()).toMatch(/^Mon .*, 14:30/);
  await expect.poll(() => field(page, "Done by").isEnabled()).toBe(true);
  await page.reload();
  expect(await page.getByTitle("Remove label").allTextContents()).toEqual(["red", "blue"]);
  expect(await due.textContent()).toMatch(/^Mon .*, 14:30/);
});
