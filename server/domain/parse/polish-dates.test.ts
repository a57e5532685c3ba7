import { expect, test } from "vitest";
import { normalizePolishDates } from "./polish-dates.ts";

test("Polish dates are read in English, and lead back to what was typed", () => {
  const cases: [polish: string, english: string][] = [
    ["za 1 dzień, za 3 MIESIĄCE", "in 1 days, in 3 months"],
    ["we wtorek o godzinie 9.15", "tuesday at 9:15"],
    ["w przyszły piątek, następny tydzień", "next friday, next week"],
    ["w przyszłym tygodniu", "next week"],
    ["poniedziałek pon poniedziałkowy", "monday mon poniedziałkowy"],
    ["o 100 zł, ojutro, jutro2", "o 100 zł, ojutro, jutro2"],
  ];
  for (const [polish, english] of cases) expect(normalizePolishDates(polish).text).toBe(english);

  const { sourceRange } = normalizePolishDates("Plan: jutro o 9, ok"); // Plan: tomorrow at 9, ok
  expect(sourceRange(8, 3)).toEqual({ index: 6, text: "jutro" });
  expect(sourceRange(0, 9)).toEqual({ index: 0, text: "Plan: jutro" });
  expect(sourceRange(19, 4)).toEqual({ index: 15, text: ", ok" });
});
