import { expect, test } from "vitest";
import { withChanges } from "./kept-text.ts";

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
    ["", "Old\nLines", "Old\nLines\nMore", "More"],
  ];
  for (const [typed, from, stored, text] of cases) expect(withChanges(typed, from, stored)).toBe(text);
});
