import { expect, test } from "vitest";
import { createTranslator, languageOf } from "./translate.ts";

const english = createTranslator("en");
const polish = createTranslator("pl");

test("texts are looked up as they stand and take their values unread", () => {
  expect([english("Today"), polish("Today"), polish("TODAY"), polish("Today ")]).toEqual([
    "Today",
    "Dzisiaj",
    "TODAY",
    "Today ",
  ]);
  expect(polish(polish("Today"))).toBe("Dzisiaj");
  expect(polish("s")).toBe("");
  expect(english("{0} of {1}", ["$& {1}", 2])).toBe("$& {1} of 2");
  expect(polish("Can't use the folder {0}: {1}", ["$& {1}", "x"])).toBe("Nie można użyć folderu $& {1}: x");
  expect(polish("constructor")).toBe("constructor");
});

test("the planner's finished sentences are Polish with their days and long paths", () => {
  const cases = {
    "WRK-1 comes back as WRK-2 on Wed, 30 Dec": "WRK-1 wróci jako WRK-2 w dniu śr., 30 gru",
    "Can't use C:\\Users\\anna\\Documents\\projects\\website: That folder doesn't exist.":
      "Nie można użyć C:\\Users\\anna\\Documents\\projects\\website: Ten folder nie istnieje.",
    "The Claude app isn't installed on this computer.":
      "Aplikacja Claude: tego programu nie ma na tym komputerze.",
    "A-1 needs supabase, Figma and Gmail, which Codex doesn't have on this computer. Desk has everything it needs.":
      "A-1 wymaga narzędzi, których Codex nie ma na tym komputerze: supabase, Figma i Gmail. Ma je wszystkie Desk.",
  };
  for (const [sentence, inPolish] of Object.entries(cases)) expect(polish.generated(sentence)).toBe(inPolish);
});

test("a counted noun takes the form of its number", () => {
  expect([0, 1, 3, 1000].map((count) => english.count(count, "activity"))).toEqual([
    "0 activities",
    "1 activity",
    "3 activities",
    "1000 activities",
  ]);
  expect([0, 1, 3, 5, 12, 22, 112, 1004].map((count) => polish.count(count, "task"))).toEqual([
    "0 zadań",
    "1 zadanie",
    "3 zadania",
    "5 zadań",
    "12 zadań",
    "22 zadania",
    "112 zadań",
    "1004 zadania",
  ]);
});

test("dates are written in the reader's language", () => {
  const point = new Date(2026, 2, 5, 9, 5);
  const cases: [pattern: string, inEnglish: string, inPolish: string][] = [
    ["EEE d MMM 'at' HH:mm", "Thu 5 Mar at 09:05", "czw. 5 mar o 09:05"],
    ["EEEE, d MMMM yyyy", "Thursday, 5 March 2026", "czwartek, 5 marca 2026"],
    ["MMMM yyyy", "March 2026", "marzec 2026"],
    ["MMMM", "March", "marzec"],
  ];
  for (const [pattern, inEnglish, inPolish] of cases) {
    expect([english.date(point, pattern), polish.date(point.toISOString(), pattern)]).toEqual([
      inEnglish,
      inPolish,
    ]);
  }
});

test("only the exact cookie value gives Polish", () => {
  expect(["pl", "PL", "pl-PL", "", undefined].map(languageOf)).toEqual(["pl", "en", "en", "en", "en"]);
});
