import { expect, test } from "vitest";
import { editsBetween, withChanges, withLineChanges, withListChanges } from "./text-changes.ts";

test("what changed elsewhere joins the text being written, except in the same words", () => {
  const cases: [typed: string, from: string, stored: string, text: string][] = [
    [
      "Call Anna first\nSteps",
      "Call\nSteps",
      "Call\nSteps\n\nFound: 3",
      "Call Anna first\nSteps\n\nFound: 3",
    ],
    ["Call\nSteps\nMine", "Call\nSteps", "Intro\nCall\nSteps", "Intro\nCall\nSteps\nMine"],
    ["Mine", "", "Found: 3", "Mine\nFound: 3"],
    ["Mine", "Old", "Other", "Mine"],
    ["Old", "Old", "Other", "Other"],
    ["Old\nMine", "Old", "Old\nMine", "Old\nMine"],
    ["Old\nMine", "Old", "Old\nMine\nFound: 3", "Old\nMine\nFound: 3"],
    ["Old\nMine\nMore", "Old\nMine", "Old\nMine", "Old\nMine\nMore"],
    ["Mine, and more", "Mine", "Mine", "Mine, and more"],
    ["First\nMine", "Mine", "Mine", "First\nMine"],
    ["Mine\nOld", "Old", "First\nMine\nThen\nOld", "First\nMine\nThen\nOld"],
    ["\nMine\nMore\n\nOld", "Old", "1\n2\nOld 3", "\nMine\nMore\n\n1\n2\nOld 3"],
    ["From 2013 and loud", "From 2003", "From 2003\nFound: 3", "From 2013 and loud\nFound: 3"],
    ["Old\n", "Old", "Old\n", "Old\n"],
    ["Old\n", "Old", "Old\nFound: 3", "Old\n\nFound: 3"],
    ["Mine", "Old", "Mine, found: 3", "Mine, found: 3"],
    ["Call Anna", "Call Ann", "Call Ann", "Call Anna"],
    ["Old, mine", "Old", "First\nOld\nLast", "First\nOld, mine\nLast"],
    ["", "Old\nLines", "Old\nLines\nMore", "More"],
    ["A!\nb\nC!\nd", "a\nb\nc\nd", "a\nb, done\nc\nd, done", "A!\nb, done\nC!\nd, done"],
    ["a\nb\nc!", "a\nb\nc", "found\na\nB\nC\nd", "found\na\nB\nc!\nC\nd"],
    [
      "Mail the form. Mine",
      "Send the form.",
      "Send the form today. Theirs",
      "Mail the form today. Mine Theirs",
    ],
    ["Open at 17:00", "Open at 16:00", "Open at 16:30", "Open at 17:00"],
    ["Call Anna\nor Ben", "Call Anna or Ben", "Call Anna or Ben at noon", "Call Anna\nor Ben at noon"],
    ["Old\nCall Anna first", "Old\nCall Anna", "Please Call Anna", "Please Call Anna first"],
    ["Pay the big bill", "Pay the bill", "It was paid in May", "Pay the big bill\nIt was paid in May"],
    ["Write to her\nMore", "Call Anna\nMore", "Call 555 Anna\nMore", "Write to her\n555\nMore"],
    ["Paint\nDon't buy", "Paint\nbuy", "Paint\n- white\nbuy", "Paint\n- white\nDon't buy"],
  ];
  const long = (word: string) => Array(100).fill(`${word} `.repeat(10)).join("\n");
  cases.push([`Mine\n${long("old")}`, `My\n${long("old")}`, `Your\n${long("new")}`, `Mine\n${long("new")}`]);
  for (const [typed, from, stored, text] of cases) {
    expect(withChanges(typed, from, stored)).toBe(text);
  }
});

test("joining a book that differs throughout holds nobody up for long", { timeout: 30_000 }, () => {
  const book = (word: string) => `${`same ${word} `.repeat(5)}\n`.repeat(10_000);
  expect(withChanges(book("mine"), book("old"), book("their"))).toBe(book("mine"));
});

test("a title stays a single line, and is the typed one where another has taken its place", () => {
  expect(withLineChanges("Call Anna at noon", "Call Anna", "Please call Anna")).toBe(
    "Please call Anna at noon",
  );
  expect(withLineChanges("Call Anna at noon", "Call Anna", "Buy milk")).toBe("Call Anna at noon");
  expect(withLineChanges("", "Call Anna", "Call Anna today")).toBe("");
});

test("a list changed on both sides has both changes", () => {
  const from = ["home", "urgent"];
  expect(withListChanges(["home", "urgent", "mine"], from, ["urgent", "agent"])).toEqual([
    "urgent",
    "mine",
    "agent",
  ]);
  expect(withListChanges(["home"], from, from)).toEqual(["home"]);
});

test("between two versions of a text only what differs is replaced", () => {
  const after = (old: string, next: string) =>
    editsBetween(old, next).reduceRight(
      (text, { from, to, insert }) => text.slice(0, from) + insert + text.slice(to),
      old,
    );
  const versions = ["", "\n", "a", "a\nb\nc", "found\na\nb!\nc\nlast", "b\n\nc\n", "c"];
  for (const old of versions) for (const next of versions) expect(after(old, next)).toBe(next);
  expect(editsBetween("a\nb\nc", "found\na\nb!\nc\nlast")).toEqual([
    { from: 0, to: 0, insert: "found\n" },
    { from: 3, to: 3, insert: "!" },
    { from: 5, to: 5, insert: "\nlast" },
  ]);
  expect(editsBetween("a b\nc", "first a b last\nc")).toEqual([
    { from: 0, to: 0, insert: "first " },
    { from: 3, to: 3, insert: " last" },
  ]);

  // A book that was written anew around the line with the cursor.
  const book = (word: string) => `${`${word} `.repeat(10)}\n`.repeat(2_000);
  const [old, next] = [`${book("old")}Mine\n${book("old")}`, `${book("new")}Mine\n${book("new")}`];
  expect(after(old, next)).toBe(next);
  const place = old.indexOf("Mine");
  expect(editsBetween(old, next).filter(({ from, to }) => from < place + 4 && place < to)).toEqual([]);
});
