import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { todayStr } from "../server/domain/dates.ts";
import { layoutSettings } from "../server/domain/note-workspace.ts";
import type { NoteWorkspace } from "../server/domain/types.ts";
import type { DesktopBridge, NoteLayoutChange } from "../ui/shell/bridge.ts";
import { type App, startApp } from "./app.ts";

/* What the pages do for task notes, in a browser whose desktop app is played by the test. */

let app: App;
beforeAll(async () => {
  app = await startApp({ seed: "empty" });
});

type Operation = keyof DesktopBridge;
type Played = { hear: Record<string, (value: unknown) => void>; answer: (...call: unknown[]) => unknown };

/** A page whose desktop answers these calls. What the page listens to is told with `tell`. */
async function openWith(path: string, answers: Partial<Record<Operation, (...given: never[]) => unknown>>) {
  const page = await app.open(path);
  await page.exposeFunction("answer", (name: Operation, given: never[]) => answers[name]!(...given));
  await page.addInitScript((calls) => {
    const played = globalThis as unknown as Played;
    played.hear = {};
    const listen = (name: string) => (listener: (value: unknown) => void) => {
      played.hear[name] = listener;
      return () => {};
    };
    const events = ["NotesChanged", "NoteDisplayRequest", "NoteStyle", "NoteTheme", "NoteVersion"];
    globalThis.tavrenlyDesktop = Object.fromEntries([
      ...events.map((event) => [`onTask${event}`, listen(`onTask${event}`)]),
      ...calls.map((name) => [name, (...given: unknown[]) => played.answer(name, given)]),
    ]);
  }, Object.keys(answers));
  await page.reload();
  return page;
}

const tell = (page: Page, name: Operation, value: unknown) =>
  page.evaluate(([name, value]) => (globalThis as unknown as Played).hear[name]!(value), [
    name,
    value,
  ] as const);

const exchange = async (body?: object) => {
  const headers = { "x-tavrenly-ui": app.key };
  const address = `${app.url}/api/desktop/task-notes`;
  const request = body && { method: "POST", body: JSON.stringify({ scope: "local", results: [], ...body }) };
  return (await fetch(address, { headers, ...request })).json();
};

const screen = {
  ...{ id: "1", label: "Desk", x: 0, y: 0, width: 1920, height: 1040, primary: true },
  ...{ capacity: 24, openCount: 2 },
};

test("a note follows its task without asking for the whole plan, marks it done and reopens it", async () => {
  await app.actions.createTaskAction({ title: "Paint", repeat: "day", dueDate: "2026-03-02" });
  const note = (await exchange()).tasks.at(-1);
  const reports: object[] = [];
  const page = await openWith(
    `/floating/task/${note.id}?${new URLSearchParams({ scope: "local", createdAt: note.createdAt })}`,
    { reportTaskNote: (report: object) => reports.push(report), showFloatingTask: () => true },
  );
  const asked: string[] = [];
  page.on("request", (request) => asked.push(new URL(request.url()).pathname));
  await expect.poll(() => reports).toMatchObject([{ title: "Paint", priority: 0, reducedMotion: true }]);

  await app.actions.updateTaskAction(note.id, { title: "Paint the door", status: "canceled" });
  const told = { displays: [screen], defaultDisplay: null, updatedAt: new Date().toISOString() };
  const [{ version }] = (await exchange({ displays: told, notes: [note] })).versions;
  await tell(page, "onTaskNoteVersion", version);
  await page.getByRole("heading", { name: "Paint the door" }).waitFor();
  expect(await page.title()).toContain("Paint the door — Tavrenly");

  await page.getByRole("button", { name: "Reopen task" }).click();
  await page.getByText("Todo").waitFor();
  await page.getByRole("button", { name: "Mark as done" }).click();
  await page.getByText("comes back as").waitFor();
  await page.getByRole("button", { name: "Reopen task" }).waitFor();
  expect(asked).not.toContain("/api/state");

  await app.actions.deleteTaskAction(note.id);
  await page.getByRole("button", { name: "Reopen task" }).click();
  await page.getByText("This task is no longer available.").waitFor();
});

test("a note's deadline passes while nothing else changes", async () => {
  await app.actions.createTaskAction({ title: "Paint", dueDate: todayStr() });
  const { id, createdAt } = (await exchange()).tasks.at(-1);
  let reports = 0;
  const page = await openWith(`/floating/task/${id}?${new URLSearchParams({ scope: "local", createdAt })}`, {
    reportTaskNote: () => {
      reports += 1;
    },
  });
  await expect.poll(() => reports).toBeGreaterThan(0);
  await page.clock.install();
  reports = 0;
  await page.reload();
  // From its first report on, the page follows the time.
  await expect.poll(() => reports).toBeGreaterThan(0);
  await page.getByText("Today").waitFor();
  await page.clock.fastForward("24:00:00");
  await page.getByText("Yesterday").waitFor();
});

test("a note turns to another theme in a wave of its own colours", async () => {
  await app.actions.createTaskAction({ title: "Paint" });
  const { id, createdAt } = (await exchange()).tasks.at(-1);
  const page = await openWith(`/floating/task/${id}?${new URLSearchParams({ scope: "local", createdAt })}`, {
    reportTaskNote: () => {},
  });
  await page.emulateMedia({ reducedMotion: "no-preference" });
  const button = page.getByRole("button", { name: "Close note" });
  await button.waitFor();
  await tell(page, "onTaskNoteStyle", { size: "xs", emphasis: "quiet" });
  await button.waitFor({ state: "hidden" });
  await tell(page, "onTaskNoteStyle", { size: "small", emphasis: "quiet" });

  const colors = () => button.evaluate((element) => getComputedStyle(element).color);
  const dark = await colors();
  // What the animations end with, read before they do: the button has a transition of its own.
  const ends = await page.evaluate(() => {
    (globalThis as unknown as Played).hear.onTaskNoteTheme!({ theme: "light", duration: 240 });
    const element = document.querySelector("[aria-label='Close note']")!;
    const [animation] = element.getAnimations();
    return (animation!.effect as KeyframeEffect).getKeyframes().map(({ color }) => color);
  });
  await expect.poll(colors).toBe(ends[1]);
  expect(ends[0]).toBe(dark);
  expect(ends[1]).not.toBe(dark);
});

/** Two spaces side by side, with a desktop that takes every change. */
function played() {
  const space = { name: "Work", count: 1, y: 0, width: 0.5, height: 1 };
  const display = {
    ...screen,
    settings: layoutSettings({ group: "area" }),
    presets: [],
    groups: [
      { ...space, key: "area:work", x: 0 },
      { ...space, key: "area:home", x: 0.5, name: "Home" },
    ],
    compact: false,
    notes: [],
  };
  const workspace: NoteWorkspace = { scope: "local", defaultDisplay: null, displays: [display] };
  const changes: NoteLayoutChange[] = [];
  return {
    changes,
    taskNoteLayout: () => ({ ok: true, workspace }),
    setTaskNoteLayout(change: NoteLayoutChange) {
      changes.push(change);
      if ("settings" in change) Object.assign(display.settings, change.settings);
      return { ok: true, workspace };
    },
  };
}

test("a screen's layout changes at once, in the user's order, and is as before when the desktop refuses", async () => {
  const { changes, taskNoteLayout, setTaskNoteLayout } = played();
  const first = Promise.withResolvers<void>();
  const page = await openWith("/today", {
    taskNoteLayout,
    async setTaskNoteLayout(change: NoteLayoutChange) {
      if (changes.length === 2) return { ok: false, error: "That display is no longer connected." };
      const answer = structuredClone(setTaskNoteLayout(change));
      if (changes.length === 1) await first.promise;
      return answer;
    },
  });
  await page.getByRole("button", { name: "Task note layout" }).click();
  const size = (name: string) => page.getByRole("button", { name: `${name} task notes`, exact: true });
  const chosen = (name: string) => page.getByRole("button", { name: `${name} task notes`, pressed: true });
  await chosen("Medium").waitFor();
  await size("Small").click();
  await size("Large").click();
  await chosen("Large").waitFor();
  expect(changes).toEqual([{ displayId: "1", settings: { size: "small" } }]);
  first.resolve();
  await expect.poll(() => changes).toHaveLength(2);
  await chosen("Large").waitFor();

  await size("Small").click();
  await page.getByRole("alert").getByText("no longer connected").waitFor();
  await chosen("Large").waitFor();
});

test("notes that a screen has no room for come once a change there makes it", async () => {
  const asked: NoteLayoutChange[] = [];
  const { taskNoteLayout } = played();
  const { workspace } = taskNoteLayout();
  workspace.displays.push({ ...workspace.displays[0]!, id: "2" });
  const page = await openWith("/today", {
    taskNoteLayout,
    setTaskNoteLayout: (change: NoteLayoutChange) =>
      asked.push(change) === 1 ? { ok: false, error: "No room." } : { ok: true, workspace },
  });
  await page.getByRole("button", { name: "Task note layout" }).click();
  await page.getByLabel("Task note screen").selectOption("2");
  await page.getByText("No room.").waitFor();
  await page.getByRole("button", { name: "Extra small task notes" }).click();
  const move = { displayId: "2", move: true };
  await expect.poll(() => asked).toEqual([move, { displayId: "2", settings: { size: "xs" } }, move]);
});

test("a space is resized with its neighbour, and one that lies over another isn't sent", async () => {
  const { changes, ...desktop } = played();
  const page = await openWith("/today", desktop);
  await page.getByRole("button", { name: "Task note layout" }).click();
  await page.getByRole("button", { name: "Arrange spaces" }).click();
  const work = page.getByRole("button", { name: "Move Work" });
  await work.press("Shift+ArrowRight");
  await expect.poll(() => changes).toHaveLength(1);
  const regions = {
    "area:work": { x: 0, y: 0, width: 0.51, height: 1 },
    "area:home": { x: 0.51, y: 0, width: 0.49, height: 1 },
  };
  expect(changes).toEqual([{ displayId: "1", settings: { regions } }]);

  const { x, y } = (await work.boundingBox())!;
  const drag = async () => {
    await page.mouse.move(x + 100, y + 100);
    await page.mouse.down();
    await page.mouse.move(x + 200, y + 100, { steps: 3 });
  };
  const overlap = page.getByText("Overlaps another space.").first();
  await drag();
  await overlap.waitFor();
  await page.keyboard.press("Escape");
  await overlap.waitFor({ state: "hidden" });
  await page.mouse.up();
  await drag();
  await page.mouse.up();
  await overlap.waitFor();
  await page.getByLabel("Width percent").fill("40");
  await page.mouse.click(5, 400);
  await page.locator("[aria-label='Task note layout']:focus").waitFor();
  await expect.poll(() => changes).toHaveLength(2);
  expect(changes[1]).toMatchObject({ settings: { regions: { "area:work": { width: 0.4 } } } });
});

test("the desktop's question for a screen stays until the desktop has its answer", async () => {
  const answers: unknown[][] = [];
  const page = await openWith("/today", {
    taskNotesState: () => ({ count: 0, visible: false }),
    toggleTaskNotes: () => ({
      count: 0,
      visible: false,
      ok: true,
      message: "You have no open tasks to show.",
    }),
    chooseTaskNoteDisplay: (...answer: unknown[]) => answers.push(answer) > 1,
  });
  await page.getByRole("button", { name: "Show task notes" }).click();
  await page.getByText("You have no open tasks to show.").waitFor();
  await page.locator("[aria-label='Show task notes']:focus").waitFor();

  const left = { ...screen, id: "2", x: -1366, primary: false, capacity: 12 };
  const request = { requestId: "a", count: 14, displays: [screen, left], defaultDisplay: "3" };
  await tell(page, "onTaskNoteDisplayRequest", request);
  await page.getByText("Your saved screen is disconnected.").waitFor();
  await page.getByRole("button", { name: "Use screen 2" }).click();
  const warning = "This screen fits 12 readable notes. The remaining tasks will stay in the planner.";
  await page.getByText(warning).waitFor();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: "Show notes" }).click();
  await page.getByText("Couldn't select this screen.").waitFor();
  await page.getByLabel("Remember this screen").check();
  await dialog.getByRole("button", { name: "Show notes" }).click();
  await expect
    .poll(() => answers)
    .toEqual([
      ["a", { displayId: "2", remember: false }],
      ["a", { displayId: "2", remember: true }],
    ]);
  await tell(page, "onTaskNoteDisplayRequest", null);
  await dialog.waitFor({ state: "hidden" });
});
