import { expect, test } from "vitest";
import { cut, oneLine, sameText, strings, withChanges, withListChanges } from "./text.ts";

test("a cut never leaves half an emoji, nor a NUL", () => {
  const cases: [text: string, max: number, kept: string][] = [
    ["Plan", 4, "Plan"],
    ["Planner", 4, "Plan"],
    ["ab😀", 4, "ab😀"],
    ["ab😀", 3, "ab"],
    ["ab🇵🇱 yes", 4, "ab"],
    ["ab👩‍💻 yes", 5, "ab"],
    ["a\0b\0cd", 3, "abc"],
  ];
  for (const [text, max, kept] of cases) expect(cut(text, max)).toBe(kept);
});

test("any value becomes one line", () => {
  expect(oneLine(" a\tb\0\u0085 c\u00a0\n\ufeff ", 10)).toBe("a b c");
  expect(oneLine("one two", 4)).toBe("one ");
  expect(oneLine(12, 10)).toBe("");
  expect(strings(["a", 1, null, "b"])).toEqual(["a", "b"]);
  expect(strings("a")).toEqual([]);
  expect([sameText(" It\u00a0 works ", "it Works"), sameText("It works", "Itworks")]).toEqual([true, false]);
});

test("what changed elsewhere joins the text being written, except in the same lines", () => {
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
    ["", "Old\nLines", "Old\nLines\nMore", "More"],
    ["A!\nb\nC!\nd", "a\nb\nc\nd", "a\nb, done\nc\nd, done", "A!\nb, done\nC!\nd, done"],
    ["a\nb\nc!", "a\nb\nc", "found\na\nB\nC\nd", "found\na\nB\nc!\nd"],
  ];
  for (const [typed, from, stored, text] of cases) expect(withChanges(typed, from, stored)).toBe(text);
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
