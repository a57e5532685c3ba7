import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { desktopRecord, MAIN, noteOf, openNote, SECOND, stampOf } from "./desktop.testing.ts";
import { configure, moveNote, workspace } from "./operations.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const settle = () => vi.advanceTimersByTime(2000);

function openDesktop() {
  const record = desktopRecord({ areas: [MAIN, SECOND] });
  const { desktop } = record;
  const facts = (projectName: string) => ({ facts: { projectId: projectName, projectName } });
  const windows = [1, 2, 3].map((id) => openNote(desktop, id, facts(id === 3 ? "Boat" : "Attic")).window);
  settle();
  const change = (input: object) => configure(desktop, "local", { displayId: "1", ...input });
  const main = () => workspace(desktop, "local").displays.find(({ id }) => id === "1")!;
  return { ...record, windows, change, main };
}

test("the planner sees each display with its spaces and cards", () => {
  const { desktop, change, main } = openDesktop();
  expect(change({ settings: { group: "project" } })).toMatchObject({ ok: true });
  const { displays, defaultDisplay } = workspace(desktop, "local");
  expect(defaultDisplay).toBeNull();
  expect(displays.map(({ id, x, primary, openCount }) => [id, x, primary, openCount])).toEqual([
    ["2", -1366, false, 0],
    ["1", 0, true, 3],
  ]);
  expect(displays[0]).toMatchObject({ capacity: 12, groups: [], notes: [], compact: false });
  expect(main().groups.map(({ name, count, x }) => [name, count, x])).toEqual([
    ["Attic", 2, 0],
    ["Boat", 1, 1280 / 1920],
  ]);
  settle();
  expect(main().notes.map(({ title, groupKey, x }) => [title, groupKey, x * 1920])).toEqual([
    ["Task 1", "project:Attic", 16],
    ["Task 2", "project:Attic", 388],
    ["Task 3", "project:Boat", 1544],
  ]);
});

test("a change arranges the cards anew, unless it is only about their look", () => {
  const { windows, change, desktop } = openDesktop();
  const ref = `1:${stampOf(1)}`;
  const bounds = { x: 0.5, y: 0.5, width: 0.2, height: 0.3 };
  expect(moveNote(desktop, "local", { displayId: "1", ref, bounds })).toMatchObject({ ok: true });
  settle();
  const place = { x: 960, y: 520, width: 384, height: 312 };
  expect(windows[0]!.bounds).toEqual(place);
  change({ settings: { animation: "none", emphasis: false } });
  settle();
  expect(windows[0]!.bounds).toEqual(place);
  change({ settings: { size: "xs" } });
  expect(windows[0]!.bounds).toEqual({ x: 1624, y: 16, width: 280, height: 88 });

  expect(moveNote(desktop, "local", { displayId: "2", ref, bounds })).toEqual({
    ok: false,
    error: "This note is no longer on that display.",
  });
  const small = { ...bounds, width: 0.1 };
  expect(moveNote(desktop, "local", { displayId: "1", ref, bounds: small })).toEqual({
    ok: false,
    error: "Cards need at least 220 × 72 pixels.",
  });

  expect(configure(desktop, "local", { displayId: "2", move: true })).toMatchObject({
    workspace: { defaultDisplay: "2" },
  });
  settle();
  expect([noteOf(desktop, 1).displayId, windows[2]!.bounds.x < 0]).toEqual(["2", true]);
});

test("what can't be done changes nothing", () => {
  const { change, main } = openDesktop();
  const before = main();
  const region = { x: 0, y: 0, width: 0.1, height: 0.1 };
  expect(change({ settings: { regions: { all: region } } })).toEqual({
    ok: false,
    error: "The spaces overlap or are too small for these cards. Enlarge them or reset the spaces.",
  });
  expect(change({ displayId: "7" })).toEqual({ ok: false, error: "That display is no longer connected." });
  for (const preset of [
    { action: "save", name: "  " },
    { action: "save", name: "a\nb" },
    { action: "burn", name: "a" },
    null,
  ]) {
    expect(change({ preset })).toMatchObject({ error: "Enter a preset name of up to 60 characters." });
  }
  expect(main()).toEqual(before);
});

test("a preset brings back all settings, and twenty can be kept", () => {
  const { change, main } = openDesktop();
  const names = () => main().presets.map(({ name }) => name);
  change({ settings: { group: "project", size: "large" } });
  for (let number = 1; number <= 20; number++) change({ preset: { action: "save", name: `Desk ${number}` } });
  expect(change({ preset: { action: "save", name: "Sofa" } })).toMatchObject({
    error: "Delete a preset before saving another (up to 20).",
  });
  change({ settings: { size: "small" } });
  change({ preset: { action: "save", name: " Desk 1 " } });
  expect([names().length, names().at(-1)]).toEqual([20, "Desk 1"]);
  change({ preset: { action: "load", name: "Desk 2" } });
  expect(main().settings).toMatchObject({ group: "project", size: "large" });
  change({ preset: { action: "delete", name: "Desk 2" } });
  expect(names()).toHaveLength(19);
  expect(change({ preset: { action: "load", name: "Desk 2" } })).toMatchObject({
    error: "That preset no longer exists.",
  });
});
