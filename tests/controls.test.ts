import { join } from "node:path";
import tailwind from "@tailwindcss/postcss";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { createViteServer } from "vitest/node";
import { launchBrowser } from "../tools/browser.ts";

/* The shared controls on a page of their own, in a real browser. */

let server: Awaited<ReturnType<typeof createViteServer>>;
let address: string;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  server = await createViteServer({
    root: join(import.meta.dirname, "controls"),
    configFile: false,
    logLevel: "error",
    define: { "process.env": {} },
    css: { postcss: { plugins: [tailwind()] } },
    server: { host: "127.0.0.1", port: 0, hmr: false, watch: null, fs: { strict: false } },
  });
  await server.listen();
  address = server.resolvedUrls!.local[0]!;
  browser = await launchBrowser();
  page = await browser.newPage({ viewport: { width: 1000, height: 700 }, hasTouch: true });
});

afterAll(async () => {
  await browser?.close();
  await server?.close();
});

beforeEach(async () => {
  await page.goto(address);
  await button("Display").waitFor();
});

const openReport = () => page.goto(`${address}?report`);
const button = (name: string) => page.getByRole("button", { name, exact: true });
const item = (name: string) => page.getByRole("menuitem", { name });
const focused = () =>
  page.evaluate(() => document.activeElement?.textContent || document.activeElement?.ariaLabel);
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

test("Escape and a press beside it close a menu, not the dialog it was opened from", async () => {
  await button("New task").click();
  await page.keyboard.type("Call the insurer");
  const title = page.getByLabel("Title");

  const holdEscape = async () => {
    for (const _ of [1, 2, 3]) await page.keyboard.down("Escape");
    await page.keyboard.up("Escape");
  };
  for (const dismiss of [holdEscape, () => page.mouse.click(20, 650)]) {
    await button("Project").click();
    await item("Garden").waitFor();
    await dismiss();
    await item("Garden").waitFor({ state: "detached" });
    expect(await title.inputValue()).toBe("Call the insurer");
    // The keyboard goes on where it was.
    expect(await focused()).toBe("Project");
  }

  await press("Escape");
  await title.waitFor({ state: "detached" });
  expect(await focused()).toBe("New task");
});

test("a double click opens a dialog and presses nothing in it", async () => {
  await button("New task").dblclick();
  await button("Create").hover();
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await page.keyboard.type("Call the insurer");
  expect(await page.getByLabel("Title").inputValue()).toBe("Call the insurer");
});

test("a press beside a dialog closes it and presses nothing under it", async () => {
  await button("New task").click();
  await page.keyboard.type("Call");
  const { x, y } = (await button("Under").boundingBox())!;
  await page.mouse.dblclick(x + 5, y + 5);
  await page.getByRole("dialog").waitFor({ state: "detached" });

  await button("New task").click();
  await page.touchscreen.tap(x + 5, y + 5);
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await button("Start over").click();
  expect(await page.getByRole("status").count()).toBe(0);
});

test("Tab stays in a dialog and reaches the menus opened from it", async () => {
  await button("New task").click();
  await press("Tab", "Enter");
  const visited = [];
  for (let step = 0; step < 4; step++) {
    visited.push(await focused());
    await press("Tab");
  }
  expect(visited).toEqual(["Project", "Planner", "Garden", "Project"]);

  await press("Escape", "Tab", "Tab");
  expect(await focused()).toBe("Title");
  await press("Shift+Tab");
  expect(await focused()).toBe("Create");
});

test("a popover's button closes it, and a picker in it leaves it open", async () => {
  await button("Display").click();
  await item("Delete…").waitFor();
  await button("Display").click();
  expect(await item("Delete…").count()).toBe(0);

  await button("Display").click();
  await button("Computer").click();
  await page.getByRole("option", { name: "Cassini" }).click();
  await button("Computer").click();
  await press("Escape");
  expect(await page.getByRole("listbox").count()).toBe(0);
  expect(await item("Delete…").isVisible()).toBe(true);

  await page.mouse.move(500, 400);
  await page.mouse.wheel(0, 50);
  await item("Delete…").waitFor({ state: "detached" });
});

test("a question is answered by Enter, but not by one held down since before it", async () => {
  const ask = async () => {
    await button("Display").focus();
    await press("Enter", "Tab", "Tab");
    await page.keyboard.down("Enter");
  };
  const question = page.getByRole("alertdialog");

  await ask();
  await page.keyboard.down("Enter");
  expect(await question.isVisible()).toBe(true);
  await page.keyboard.up("Enter");
  await press("Shift+Tab", "Enter");
  await question.waitFor({ state: "detached" });
  expect(await page.getByRole("status").count()).toBe(0);
  expect(await focused()).toBe("Display");

  await ask();
  await page.keyboard.up("Enter");
  await press("Enter");
  await page.getByText("Deleted", { exact: true }).waitFor();
});

test("a word that must be typed holds the answer back, and a press beside it is a no", async () => {
  await button("Start over").click();
  await page.keyboard.type("delete");
  await page.mouse.click(20, 650);
  await button("Start over").click();
  await page.keyboard.type(" DELET");
  await press("Enter");
  expect(await button("Delete").isDisabled()).toBe(true);
  await page.keyboard.type("E ");
  await press("Enter");
  await page.getByText("Deleted", { exact: true }).waitFor();
});

test("a picker hands over its choices once, at most as many as allowed", async () => {
  await button("Needs").click();
  await page.keyboard.type("dio");
  await press("Enter");
  await page.getByLabel("Search needs").fill("");
  expect(await page.getByRole("option", { name: "Cassini" }).getAttribute("aria-disabled")).toBe("true");
  await page.getByRole("option", { name: "Cassini" }).click({ force: true });
  expect(await page.getByRole("status").count()).toBe(0);
  await button("Display").click();
  expect(await page.getByRole("status").allTextContents()).toEqual(["Needs atlas, dione"]);

  await button("Needs").click();
  await press("Escape");
  expect(await page.getByRole("status").count()).toBe(1);

  await button("Needs").click();
  await page.keyboard.type("ATLAS");
  expect(await page.getByRole("option").allTextContents()).toEqual(["Atlas"]);
  await page.getByLabel("Search needs").fill("a printer");
  expect(await page.getByRole("option").allTextContents()).toEqual(["a printerAdd custom value"]);
});

test("a day and then a time are chosen in one opening, however long the day takes to be saved", async () => {
  const sent = page.locator("#dates");
  const time = page.getByLabel("Time", { exact: true });
  await button("Due date").click();
  await button("Friday 15 March 2030").click();
  await page.keyboard.type("14:30");
  // Another one takes its place, whether or not the user clicks there first.
  await button("Saturday 16 March 2030").click();
  await page.keyboard.type("15:00");
  await button("Sunday 17 March 2030").click();
  await time.click();
  await page.keyboard.type("16:00");
  await page.mouse.click(900, 500);
  await page.getByLabel("Type a date").waitFor({ state: "detached" });
  expect((await sent.textContent())!.split(", ")).toEqual([
    "2030-03-15",
    "2030-03-15T14:30",
    "2030-03-16T14:30",
    "2030-03-16T15:00",
    "2030-03-17T15:00",
    "2030-03-17T16:00",
  ]);
});

test("dates are typed in words or walked through by key, and Escape leaves one step at a time", async () => {
  const line = page.getByLabel("Type a date");
  const time = page.getByLabel("Time", { exact: true });
  await button("Due date").click();
  await line.fill("o 9.15");
  await page.getByRole("button", { name: "Sunday 31 March, 09:15" }).waitFor();
  await press("Escape");
  expect(await line.inputValue()).toBe("");

  await button("Sunday 31 March 2030").focus();
  await press("ArrowRight");
  expect(await focused()).toBe("1");
  await page.getByText("April 2030").waitFor();
  await press("Enter", "ArrowDown", "Escape");
  expect(await time.inputValue()).toBe("");
  await press("Escape");
  expect([await line.count(), await focused()]).toEqual([0, "Due date"]);
  expect(await page.locator("#dates").textContent()).toBe("2030-04-01");

  // What is typed holds for a time that is added, and counts also from beside its line, but not half typed.
  await button("Due date").click();
  await line.fill("14 march 2030");
  await time.click();
  await page.keyboard.type("10:00");
  await press("Enter");
  await button("Due date").click();
  await line.fill("tomorrow 1");
  await page.mouse.click(900, 500);
  await button("Due date").click();
  await line.fill("15 march 2030");
  await button("Next month").click();
  await page.getByText("Mo", { exact: true }).click();
  expect(await line.inputValue()).toBe("15 march 2030");
  await page.mouse.click(900, 500);
  await line.waitFor({ state: "detached" });
  expect((await page.locator("#dates").textContent())!.split(", ").slice(1)).toEqual([
    "2030-03-14",
    "2030-03-14T10:00",
    "2030-03-15",
  ]);
});

test("an unanswered request offers another computer, and older ones stay away once it is dismissed", async () => {
  const start = Date.now();
  await page.reload();
  const publish = (expiresAt: number) =>
    page.evaluate((expiresAt) => {
      const request = (id: string, kind: string, taskId: number) => ({
        ...{ id, kind, taskId, agent: "claude", deviceId: "atlas", deviceName: "Atlas", status: "pending" },
        createdAt: new Date().toISOString(),
        expiresAt: new Date(expiresAt).toISOString(),
      });
      const requests = [request("c", "start", 8), request("b", "start", 7), request("a", "resume", 7)];
      const { publishLaunchState } = window as unknown as Record<string, (of: object) => void>;
      publishLaunchState!({ requests });
    }, expiresAt);
  const chip = page.getByRole("status");

  await publish(start + 600_000);
  expect(await chip.textContent()).toBe("Waiting for Atlas… (offline)");
  expect(await chip.getByRole("button").count()).toBe(0);
  await publish(start);
  expect(await chip.textContent()).toBe("Expired: Atlas didn't answerTry another computer");
  const asked = page.evaluate(
    () =>
      new Promise((resolve) =>
        window.addEventListener("tavrenly:remote-start", (event) => resolve((event as CustomEvent).detail)),
      ),
  );
  await button("Try another computer").click();
  expect(await asked).toMatchObject({ kind: "start", taskId: 7, deviceId: null, avoid: "atlas" });
  await button("Dismiss").click();
  expect(await chip.count()).toBe(0);
});

test("a theme holds in every window, follows the system where asked to, and is told to the desktop", async () => {
  const context = await browser.newContext({ colorScheme: "dark" });
  await context.addInitScript(() => {
    const told: string[] = [];
    Object.assign(window, {
      told,
      tavrenlyDesktop: { setTheme: (...theme: string[]) => told.push(theme.join()) },
    });
  });
  const [first, second] = [await context.newPage(), await context.newPage()];
  await first.goto(address);
  await second.goto(address);
  const shown = (window: Page) => window.locator("html").getAttribute("data-theme");
  const toggle = (to: string) => first.getByRole("button", { name: `Switch to ${to} mode` });

  await second.getByRole("button", { name: "System" }).click();
  await first.getByRole("button", { name: "System", pressed: true }).waitFor();
  await first.emulateMedia({ colorScheme: "light" });
  await toggle("dark").click();
  await toggle("light").waitFor();
  await first.emulateMedia({ colorScheme: "dark" });
  await first.emulateMedia({ colorScheme: "light" });

  expect([await shown(first), await shown(second)]).toEqual(["dark", "dark"]);
  const told = await first.evaluate(() => (window as unknown as { told: string[] }).told);
  expect(told).toEqual(["dark,dark", "dark,system", "light,system", "dark,dark"]);
  await context.close();
});

test("a toast stays for 3.5 seconds, a failure for 6", async () => {
  const context = await browser.newContext();
  await context.clock.install();
  const later = await context.newPage();
  await later.goto(address);
  await later.getByRole("button", { name: "Display" }).waitFor();
  await later.evaluate(() => {
    for (const kind of ["info", "error", "other"]) {
      window.dispatchEvent(new CustomEvent("ombrisk:toast", { detail: { text: kind, kind } }));
    }
  });
  const toasts = later.getByRole("status");
  await toasts.nth(2).waitFor();
  expect(await toasts.allTextContents()).toEqual(["info", "error", "other"]);
  await later.clock.runFor(3_600);
  expect(await toasts.allTextContents()).toEqual(["error"]);
  await later.clock.runFor(2_500);
  expect(await toasts.count()).toBe(0);
  await context.close();
});

test("a report's pictures open over the page, one after another", async () => {
  const wide = '<svg xmlns="http://www.w3.org/2000/svg" width="4000" height="1000" />';
  await page.route("**/api/attachments/*", (route) =>
    route.fulfill({ contentType: "image/svg+xml", body: wide }),
  );
  await openReport();
  await button("The running session in its task").click();
  const viewer = page.getByRole("dialog", { name: "Image viewer" });
  await viewer.getByText("1 / 3").waitFor();
  const width = () => viewer.getByRole("img").evaluate((image) => image.getBoundingClientRect().width);
  await expect.poll(width).toBe(page.viewportSize()!.width - 32);
  await press("ArrowLeft");
  await viewer.getByText("The start menu").waitFor();
  await press("ArrowRight", "ArrowRight");
  await viewer.getByText("2 / 3").waitFor();
  await press("Escape");
  await viewer.waitFor({ state: "detached" });
  expect(await focused()).toContain("The running session");
});

test("a patch is shown as text, whatever is in it, and says when it is cut or elsewhere", async () => {
  await openReport();
  const hostile = "+<img src=x onerror=\"document.title='hit'\">";
  const head = ["diff --git a/x b/x", "--- a/x", "+++ b/x", "@@ -1 +1,2 @@"];
  const patch = [...head, "--- an old comment", hostile, `+${"long ".repeat(180_000)}end`];
  const answers = [{ body: [...patch, ...Array(4994).fill("+")].join("\n") }, { status: 404 }];
  await page.route("**/api/diffs/0123456789abcdef", (route) => route.fulfill(answers.shift()));

  await button("Show the diff").click();
  await page.getByText("Showing the first 5,000 of 5,001 lines.").waitFor();
  await page.getByText(hostile).waitFor();
  const colour = (text: string) =>
    page.getByText(text).evaluate((line) => getComputedStyle(line).backgroundColor);
  expect(await colour("--- an old comment")).not.toBe(await colour("--- a/x"));
  expect(await page.title()).toBe("");

  await button("Hide the diff").click();
  await button("Show the diff").click();
  await page.getByText("The diff itself stays on the computer the session ran on.").waitFor();
});

test("answers to a report's questions keep the numbers of their questions", async () => {
  await openReport();
  const send = button("Send to Claude Code").first();
  await page.getByLabel("Anything else").fill("Thanks ");
  expect(await send.isDisabled()).toBe(true);
  await page.getByLabel("Answer to question 2").fill(" No.\nClose it.");
  await press("Control+Enter");
  expect(await page.getByRole("status").textContent()).toBe(
    "My answers to your questions:\n\n2. Keep the old terminal?\nNo.\nClose it.\n\nThanks",
  );
});

const publish = (...asks: object[]) =>
  page.evaluate((asks) => {
    (window as unknown as { publishLaunchState(state: object): void }).publishLaunchState({ asks });
  }, asks);

test("only a permission that the user could read is given", async () => {
  await openReport();
  const given: unknown[] = [];
  await page.route("**/api/actions/answerAskAction", async (route) => {
    given.push(route.request().postDataJSON());
    await route.fulfill({ json: { ok: true } });
  });
  const ask = { sessionId: "s", kind: "permission", tool: "Bash", here: true, expiresAt: 4e12 };
  const [list, remove] = [
    { ...ask, id: "a", text: "ls" },
    { ...ask, id: "b", text: "rm -r ." },
  ];
  await publish(list);
  await page.getByText("ls", { exact: true }).waitFor();
  await publish(remove, list);
  await button("Allow").click();
  await expect.poll(() => given).toEqual([["a", "allow", ""]]);
  await publish(remove);
  await page.getByText("rm -r .").waitFor();
  // The second press of a double click.
  await button("Allow").dispatchEvent("click", { detail: 2 });
  await button("Refuse").click();
  await expect.poll(() => given.length).toBeGreaterThan(1);
  expect(given.slice(1)).toEqual([["b", "deny", ""]]);
});

test("an agent gets one answer, and what was typed stays until it has it", async () => {
  await openReport();
  const given: unknown[] = [];
  const answers = [{ ok: false, error: "Write your answer." }, { ok: true }];
  await page.route("**/api/actions/answerAskAction", async (route) => {
    given.push(route.request().postDataJSON());
    await route.fulfill({ json: answers[given.length - 1] });
  });
  const ask = { id: "a", sessionId: "s", kind: "question", text: "Blue?", here: true, expiresAt: 4e12 };
  const field = page.getByRole("textbox", { name: "Your answer", exact: true });

  const gone = page.getByText("The agent isn't waiting for this answer any more.");
  await publish(ask);
  await field.fill("Re");
  await publish();
  await gone.waitFor();
  // Where the focus is lost, this would be a command to the page.
  await page.keyboard.type("d");
  await publish({ ...ask, sessionId: "other" }, { ...ask, id: "b" });
  await gone.waitFor({ state: "detached" });
  expect(await field.inputValue()).toBe("Red");
  await press("Tab");
  await button("Send answer").click();
  await page.getByText("Write your answer.").waitFor();
  await button("Send answer").dblclick();
  await field.waitFor({ state: "detached" });
  expect(given).toEqual([
    ["b", "Red", ""],
    ["b", "Red", ""],
  ]);
  await publish({ ...ask, id: "c" });
  await button("Send answer").waitFor();
  expect(await field.inputValue()).toBe("");
});

test("an answer to another computer takes a code, and a wrong one costs nothing of what was typed", async () => {
  await openReport();
  const given: unknown[] = [];
  await page.route("**/api/actions/answerAskAction", async (route) => {
    given.push(route.request().postDataJSON());
    await route.fulfill({ json: given.length < 2 ? { ok: false, needCode: true } : { ok: true } });
  });
  const ask = { id: "a", sessionId: "s", kind: "question", text: "Blue?", here: false, expiresAt: 4e12 };
  const answer = page.getByRole("textbox", { name: "Your answer", exact: true });
  const code = page.getByLabel("Two-factor code");
  await publish({ ...ask, remoteOk: false });
  await page.getByText("Answer it on the computer the session runs on").waitFor();
  expect(await answer.count()).toBe(0);
  await publish({ ...ask, remoteOk: true });
  await answer.fill("Red");
  await code.fill("12 34-5");
  expect(await button("Send answer").isDisabled()).toBe(true);
  await code.fill("12 34-56x7");
  await button("Send answer").click();
  await expect.poll(() => code.inputValue()).toBe("");
  expect(await answer.inputValue()).toBe("Red");
  await code.fill("654321");
  await press("Enter");
  await answer.waitFor({ state: "detached" });
  expect(given).toEqual([
    ["a", "Red", "123456"],
    ["a", "Red", "654321"],
  ]);
});
