/*
 * Checks which reports of displays are accepted, how long a report stays fresh, and which display
 * a note ends up on. Two builders supply a valid display and a valid report, so each case spells
 * out just the value it changes. The last test runs a table of choices in which an id and a
 * question to the user are compared the same way.
 */
import { expect, test, vi } from "vitest";
import type { DisplayInfo, NoteDisplay } from "../domain/types.ts";
import { chooseNoteDisplay, noteDisplaysFresh, noteDisplaysOf } from "./note-displays.ts";

const display = (id: string, change: Partial<NoteDisplay> = {}): NoteDisplay => ({
  id,
  label: "Left",
  x: -1920,
  y: 0,
  width: 1920,
  height: 1040,
  primary: false,
  capacity: 12,
  openCount: 0,
  ...change,
});

const info = (defaultDisplay: string | null, ...displays: NoteDisplay[]): DisplayInfo => ({
  displays,
  defaultDisplay,
  updatedAt: "2026-03-05T10:00:00+01:00",
});

test("only what a desktop app may say of its displays is taken", () => {
  const good = info(null, display("-1"), display("1".repeat(20)));
  // The schema drops a key it doesn't know instead of refusing the report, so the extra one must
  // be missing from the result.
  expect(noteDisplaysOf({ ...good, secret: 1 })).toEqual(good);
  const many = Array.from({ length: 17 }, (_, at) => display(String(at)));
  // Each list breaks one rule in a report that is otherwise valid, several by a single step: 17
  // displays where 16 fit, a width of 32,769 where 32,768 is the top.
  const wrong: NoteDisplay[][] = [
    [],
    many,
    [display("1.5")],
    [display("1".repeat(21))],
    ...["", "Two\nlines", "x".repeat(101)].map((label) => [display("1", { label })]),
    ...[0, 32_769, 1.5].map((width) => [display("1", { width })]),
    [display("1", { capacity: 20_001 })],
  ];
  for (const displays of wrong) expect(noteDisplaysOf(info(null, ...displays))).toBeNull();
  expect(noteDisplaysOf({ ...good, updatedAt: "now" })).toBeNull();
});

test("displays count for a minute and a half", () => {
  const reported = { ...info(null, display("1")), updatedAt: new Date(1_000_000).toISOString() };
  const now = vi.spyOn(Date, "now");
  const freshAt = (seconds: number) => {
    now.mockReturnValue(1_000_000 + seconds * 1000);
    return noteDisplaysFresh(reported);
  };
  // The distance in time counts without its sign, so a report 89 seconds ahead of the clock is
  // fresh too. At 90 seconds the limit itself is already too old.
  expect([-89, 89, 90].map(freshAt)).toEqual([true, true, false]);
  expect(noteDisplaysFresh({ ...reported, updatedAt: "" })).toBe(false);
  now.mockRestore();
});

test("a note goes to the display that the user chose, and an agent asks where that isn't clear", () => {
  const one = display("1");
  const two = display("2");
  // In order: the report, the display named, the answer on remembering, and the id or the start of
  // the question expected.
  const cases: [DisplayInfo, string | undefined, boolean | undefined, string][] = [
    [info(null, one), undefined, undefined, "1"],
    [info("2", one, two), undefined, undefined, "2"],
    [info("2", one, two), "1", false, "1"],
    [info(null, one), "2", true, "That display is no longer connected."],
    [info(null, one), "1", undefined, "Ask the user whether to remember this display"],
    [info(null, one), undefined, true, "Name the display"],
    [info("2", one), undefined, undefined, "The remembered display is disconnected."],
    [info(null, one, two), undefined, undefined, "Ask the user which display to use"],
  ];
  // Turns a thrown question into a returned text, so one assertion serves both outcomes.
  const choice = (...given: Parameters<typeof chooseNoteDisplay>) => {
    try {
      return chooseNoteDisplay(...given);
    } catch (question) {
      return (question as Error).message;
    }
  };
  for (const [displays, named, remember, expected] of cases) {
    expect(choice(displays, named, remember)).toMatch(new RegExp(`^${expected}`));
  }
});
