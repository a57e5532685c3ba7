import { expect, test } from "vitest";
import { cut, oneLine, sameText, shownName, strings } from "./text.ts";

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

test("a program's own name can't change how what follows it reads", () => {
  expect(shownName(" \u202eClaude\t Code\u0007 ")).toBe("Claude Code");
  expect([shownName("a".repeat(150)).length, shownName(null)]).toEqual([100, ""]);
});
