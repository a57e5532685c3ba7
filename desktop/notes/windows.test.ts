/*
 * Puts note windows through opening, arranging, dragging, hiding and closing on a desktop record
 * from the test helpers, with the clock under the tests' control. The tests open notes, call
 * `settle` to let fades and arrangements finish, and then read the bounds, opacity or messages of
 * the windows. Where one advances just 40 or 100 milliseconds, it looks at a step that is still
 * under way. Expected places are exact pixels, so they depend on the areas in `MAIN` and `SECOND`
 * and on the layout's gaps.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { overlaps } from "../../server/domain/note-workspace.ts";
import { desktopRecord, MAIN, noteOf, openNote, SECOND, stampOf } from "./desktop.testing.ts";
import { followDisplays } from "./displays.ts";
import { hearReport } from "./note-window.ts";
import { inside, scheduleArrange } from "./places.ts";
import {
  closeNote,
  hideAll,
  keepScope,
  notesState,
  recolourNotes,
  showNote,
  toggleAll,
  updateVersions,
} from "./windows.ts";

beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 2, 2, 12) }));
afterEach(() => void vi.useRealTimers());

/**
 * Two seconds outlast the fades and arrangements that these tests start, including timers set by
 * other timers on the way.
 */
const settle = () => vi.advanceTimersByTime(2000);

test("notes fill a display from its corner until it has no room", () => {
  const { desktop } = desktopRecord({ areas: [MAIN, SECOND] });
  const results = Array.from({ length: 14 }, (_, index) => openNote(desktop, index + 1, { display: "2" }));
  settle();
  // Indexes 0 to 11 succeed, so twelve notes fit and the thirteenth is the first to be refused.
  expect(results.map(({ status }) => status).indexOf("failed")).toBe(12);
  expect(results[12]!.note).toBe(
    "This display has no room for another readable note. Ask the user to close a note or choose another display.",
  );
  expect(results[0]!.window.bounds).toEqual({ x: -340, y: 136, width: 324, height: 224 });
  expect(results.slice(0, 12).every(({ window }) => window.visible && window.opacity === 1)).toBe(true);

  // Asked for again it is the same note; of another task with its number it is a new one.
  expect(openNote(desktop, 3, { display: "2" }).note).toBe(
    "Task note shown and arranged on the selected display.",
  );
  const first = noteOf(desktop, 1).window;
  // The display is full, yet this succeeds: the note under the same key isn't counted among the
  // others, so 11 + 1 cells are asked for. The other creation stamp makes it a new window, and it
  // keeps the old one's place in the map.
  showNote(desktop, { id: 1, createdAt: stampOf(59) }, "local", "2");
  settle();
  expect([first.isDestroyed(), [...desktop.notes.open.keys()][0]]).toEqual([true, "local:1"]);

  // In turn: a number below 1, a stamp of the wrong shape, a scope that is neither `local` nor a
  // UUID, and a display that isn't there. The first three fail before the display is looked up, so
  // they share one message.
  const refused = [
    showNote(desktop, { id: 0, createdAt: stampOf(1) }, "local", "1"),
    showNote(desktop, { id: 1, createdAt: "today" }, "local", "1"),
    showNote(desktop, { id: 1, createdAt: stampOf(1) }, "../local", "1"),
    showNote(desktop, { id: 1, createdAt: stampOf(1) }, "local", "3"),
  ];
  expect(refused.map(({ note }) => note)).toEqual([
    ...Array(3).fill("Invalid task note."),
    "That display is no longer connected. Ask the user to choose a display again.",
  ]);
});

test("where the user puts notes, they stand after the next start", () => {
  const { desktop } = desktopRecord();
  const places = [
    { x: 301, y: 422 },
    { x: 907, y: 33 },
  ];
  for (const id of [1, 2]) openNote(desktop, id);
  settle();
  for (const id of [1, 2]) openNote(desktop, id).window.drag(places[id - 1]!);
  settle();
  expect(openNote(desktop, 1).window.bounds).toMatchObject(places[0]!);

  // Something was about to arrange them when the app quit.
  scheduleArrange(desktop, "local", "1");
  desktop.quitting = true;
  // Loops over a copy, so windows that leave the map while closing don't disturb it.
  for (const { window } of [...desktop.notes.open.values()]) window.close();
  settle();
  const { windowState } = desktop.files;
  // The window state file is all that passes to the second record, so the places found below must
  // have been saved there.
  const next = desktopRecord({ windowState }).desktop;
  const windows = [1, 2].map((id) => openNote(next, id).window);
  settle();
  expect(windows.map(({ bounds }) => bounds)).toMatchObject(places);

  // What changes a task's title leaves them there, what changes its place doesn't.
  hearReport(next, noteOf(next, 1), { title: "Another", status: "todo", priority: 0 });
  settle();
  expect(windows[1]!.bounds).toMatchObject(places[1]!);
  hearReport(next, noteOf(next, 1), { title: "Another", status: "todo", priority: 1 });
  settle();
  // Both cards are back in the grid. Its columns are 1544 - 1172 = 372 pixels apart, a medium
  // card's 360 plus a gap of 12.
  expect(windows.map(({ bounds }) => bounds.x)).toEqual([1544, 1172]);
  expect(windows[0]!.heard("onTaskNoteStyle")).toEqual({ size: "medium", emphasis: "strong" });
});

test("new notes keep off those that the user put somewhere", () => {
  const { desktop } = desktopRecord();
  const open = (from: number, to: number) =>
    Array.from({ length: to - from + 1 }, (_, index) => openNote(desktop, from + index).window);
  const placed = open(1, 3);
  settle();
  // These three don't touch each other: the first ends at y = 100 + 280 = 380, and the second
  // starts at 390. An overlap found later therefore involves a new card.
  const places = [
    { x: 1100, y: 100 },
    { x: 1400, y: 390 },
    { x: 20, y: 700 },
  ];
  for (const [index, window] of placed.entries()) window.drag(places[index]!);
  settle();
  const windows = [...placed, ...open(4, 9)];
  settle();
  expect(placed.map(({ bounds }) => bounds)).toMatchObject(places);
  const covered = windows.filter((one) =>
    windows.some((other) => other !== one && overlaps(one.bounds, other.bounds)),
  );
  expect(covered).toEqual([]);
});

test("a card in the user's hand is in full sight and stays there", () => {
  const { desktop } = desktopRecord();
  const [first, second] = [1, 2].map((id) => openNote(desktop, id).window);
  // The move begins before anything has settled, while the card may still be fading in. Its
  // opacity must be full at once, without a timer running.
  first!.emit("will-move");
  first!.setBounds({ x: 700, y: 500 });
  expect(first!.opacity).toBe(1);
  // The first reports arrange the display meanwhile.
  settle();
  first!.drag({ x: 720 });
  settle();
  expect(first!.bounds).toMatchObject({ x: 720, y: 500 });
  expect(second!.bounds.x).toBe(1172);

  // Hidden and shown before it has settled, it is there again.
  first!.drag({ x: 740 });
  hideAll(desktop);
  vi.advanceTimersByTime(100);
  toggleAll(desktop);
  settle();
  expect(first!).toMatchObject({ visible: true, opacity: 1, bounds: { x: 740 } });
});

test("a card that was closed doesn't come back with the others", () => {
  const { desktop, planner } = desktopRecord();
  const [first, ...others] = [1, 2, 3].map((id) => openNote(desktop, id).window);
  settle();
  closeNote(desktop, noteOf(desktop, 1));
  // The closing card may still be fading here, but it no longer counts.
  expect(hideAll(desktop)).toEqual({ count: 2, visible: false });
  vi.advanceTimersByTime(100);
  expect(toggleAll(desktop)).toEqual({ count: 2, visible: true });
  settle();
  // `visible && opacity` gives the opacity of a visible window and `false` for a hidden one, so 1
  // means shown in full.
  expect([first!.destroyed, ...others.map(({ visible, opacity }) => visible && opacity)]).toEqual([
    true,
    1,
    1,
  ]);
  expect(others[0]!.bounds.x).toBe(1544);

  // Asked for while it goes, it stays.
  closeNote(desktop, noteOf(desktop, 2));
  vi.advanceTimersByTime(100);
  // This clears `closing` and reveals the card before the end of the fade can close its window.
  openNote(desktop, 2);
  settle();
  expect(others[0]).toMatchObject({ destroyed: false, visible: true, opacity: 1 });

  hideAll(desktop, true);
  expect(others.map(({ visible }) => visible)).toEqual([false, false]);
  keepScope(desktop, null);
  expect(notesState(desktop)).toEqual({ count: 0, visible: false });
  settle();
  // The last message from `hideAll` still said 2, so this one must have been sent after the notes
  // went.
  expect(planner.heard("onTaskNotesChanged")).toEqual({ count: 0, visible: false });
});

test("a new theme runs over the notes, and versions reach those of the same task", () => {
  const { desktop, system } = desktopRecord();
  const windows = [1, 2, 3].map((id) => openNote(desktop, id).window);
  settle();
  const themes = () => windows.map((window) => window.heard("onTaskNoteTheme"));
  desktop.theme = "light";
  recolourNotes(desktop);
  vi.advanceTimersByTime(40);
  // The wave has reached two of the three after 40 milliseconds, and the last one by 80.
  expect(themes().filter(Boolean)).toHaveLength(2);
  vi.advanceTimersByTime(40);
  expect(themes()).toEqual(Array(3).fill({ theme: "light", duration: 240 }));
  system.reducedMotion = true;
  recolourNotes(desktop);
  expect(themes()).toEqual(Array(3).fill({ theme: "light", duration: 0 }));

  const version = "0f".repeat(32);
  // Task 1 matches throughout. Task 2 comes with another stamp than its open note has, and task
  // 3's version isn't one that `isNoteVersion` accepts, so neither page hears anything.
  updateVersions(desktop, "local", [
    { id: 1, createdAt: stampOf(1), version },
    { id: 2, createdAt: stampOf(9), version },
    { id: 3, createdAt: stampOf(3), version: "new" },
  ]);
  expect(windows.map((window) => window.heard("onTaskNoteVersion"))).toEqual([version, undefined, undefined]);
});

test("a card that was pushed over the edge comes back, and stays where it is then", () => {
  const { desktop } = desktopRecord();
  const [first] = [1, 2].map((id) => openNote(desktop, id).window);
  settle();
  first!.drag({ x: -7, y: 900 });
  settle();
  // Each side moves just as far as it must: x goes from -7 to 0, and the bottom edge from 900 +
  // 280 = 1180 up to 760 + 280 = 1040.
  const place = { x: 0, y: 760, width: 360, height: 280 };
  expect(first!.bounds).toEqual(place);
  // A restoring arrangement puts cards back where they were left. That must be the corrected
  // place, not the one they were dropped at.
  scheduleArrange(desktop, "local", "1", { restore: true });
  settle();
  expect(first!.bounds).toEqual(place);
});

test.each([
  ["are smaller", SECOND],
  ["lie over each other", { ...SECOND, width: 1280, height: 672 }],
])("notes that don't fit on the display that is left %s there, but none is out of sight", (_, area) => {
  const { desktop, displays } = desktopRecord({ areas: [area, MAIN] });
  followDisplays(desktop);
  const open = (from: number, count: number, display: string) =>
    Array.from({ length: count }, (_, index) => openNote(desktop, from + index, { display }).window);
  // Twelve notes on the display that stays and 24 on the one that goes, so all 36 have to share
  // one area.
  const windows = [...open(1, 12, "1"), ...open(13, 24, "2")];
  settle();
  const before = windows.map(({ bounds }) => bounds);
  const main = displays.pop()!;
  const screen = desktop.shell.screen as unknown as NodeJS.EventEmitter;
  screen.emit("display-removed");
  settle();
  // Cards may overlap here, but 36 different corners mean that none lies exactly on another.
  const corners = new Set(windows.map(({ bounds }) => `${bounds.x} ${bounds.y}`));
  expect(corners.size).toBe(36);
  for (const { bounds, heard } of windows) {
    // `inside` brings bounds into the area, so getting the same bounds back means that the card
    // was within it already.
    expect(inside(area, bounds)).toEqual(bounds);
    expect(heard("onTaskNoteStyle")).toMatchObject({ size: "xs" });
  }
  displays.push(main);
  screen.emit("display-added");
  settle();
  // Had the crowded places been kept as the cards' own, they wouldn't return to these.
  expect(windows.map(({ bounds }) => bounds)).toEqual(before);
  expect(windows[0]!.heard("onTaskNoteStyle")).toMatchObject({ size: "medium" });
});

test("a display that is unplugged leaves its notes in sight, and has them again later", () => {
  const { desktop, displays } = desktopRecord({ areas: [MAIN, SECOND] });
  followDisplays(desktop);
  const { window } = openNote(desktop, 1, { display: "2" });
  settle();
  window.drag({ x: -1300, y: 400 });
  settle();
  const second = displays.pop()!;
  const screen = desktop.shell.screen as unknown as NodeJS.EventEmitter;
  screen.emit("display-removed");
  settle();
  // With its display gone, the note takes the first cell of the one that is left.
  expect(window.bounds).toMatchObject({ x: 1544, y: 16 });
  displays.push(second);
  screen.emit("display-added");
  settle();
  expect(window.bounds).toMatchObject({ x: -1300, y: 400 });
});
