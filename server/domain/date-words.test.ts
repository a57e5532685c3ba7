/*
 * Checks the wording and tone of due dates against one fixed moment, a Thursday afternoon. Each
 * row gives the chip's text, the tone and the long form in English, then the long form in Polish.
 * Unreadable and absent dates are tried at the end.
 */
import { expect, test } from "vitest";
import { dueInfo, fmtDay } from "./date-words.ts";
import { parseLocal } from "./dates.ts";

test("a due date says how far away it is, in both languages", () => {
  // The 40 seconds must not matter: 16:35 is 125 whole minutes away, so "2h 5m".
  const now = parseLocal("2026-03-05T14:30:40");
  // Rows sit on both sides of each switch. At 14:30 the time has passed but the tone stays
  // "today", and 14:29 is overdue. Two days ahead is "soon", three is "later", and from seven the
  // weekday leaves the chip.
  const cases: [due: string, text: string, tone: string, long: string, inPolish: string][] = [
    ["2026-03-03", "2d overdue", "overdue", "Tue 3 Mar · 2 days late", "wt. 3 mar · 2 dni po terminie"],
    ["2026-03-04T15:00", "Yesterday", "overdue", "Wed 4 Mar · 1 day late", "śr. 4 mar · 1 dzień po terminie"],
    ["2026-03-05", "Today", "today", "Today · by end of day", "Dzisiaj · do końca dnia"],
    ["2026-03-05T16:35", "16:35", "today", "Today, 16:35 · in 2h 5m", "Dzisiaj, 16:35 · za 2 godz. 5 min"],
    ["2026-03-05T14:30", "14:30", "today", "Today, 14:30 · passed", "Dzisiaj, 14:30 · termin minął"],
    ["2026-03-05T14:29", "14:29", "overdue", "Today, 14:29 · passed", "Dzisiaj, 14:29 · termin minął"],
    [
      "2026-03-06T09:00",
      "Tomorrow, 09:00",
      "soon",
      "Fri 6 Mar, 09:00 · in 1 day",
      "pt. 6 mar, 09:00 · za 1 dzień",
    ],
    ["2026-03-07", "Sat 7", "soon", "Sat 7 Mar · in 2 days", "sob. 7 mar · za 2 dni"],
    [
      "2026-03-08T08:00",
      "Sun 8, 08:00",
      "later",
      "Sun 8 Mar, 08:00 · in 3 days",
      "niedz. 8 mar, 08:00 · za 3 dni",
    ],
    ["2026-03-12", "12 Mar", "later", "Thu 12 Mar · in 7 days", "czw. 12 mar · za 7 dni"],
  ];
  for (const [due, text, tone, long, inPolish] of cases) {
    // The second argument names the due date in a failure, since the whole table shares this line.
    expect(dueInfo(due, now), due).toEqual({ text, tone, long });
    expect(dueInfo(due, now, "pl")?.long).toBe(inPolish);
  }
  expect(dueInfo("2026-03-03", now, "pl")?.text).toBe("2 dni po terminie");
  expect(dueInfo("2026-03-04", now, "pl")?.text).toBe("Wczoraj");
  expect([dueInfo(null, now), dueInfo("soon", now), fmtDay("soon")]).toEqual([null, null, "?"]);
  expect([fmtDay("2026-01-05"), fmtDay("2026-01-05", "pl")]).toEqual(["Mon, 5 Jan", "pon., 5 sty"]);
});
