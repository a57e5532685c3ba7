/*
 * Pins down how sentenceTranslator handles English sentences whose values are already filled in.
 * Each test brings a small table of its own, so the result depends on how those few entries
 * compete. The tests cover the choice of a template and its values, fixed hints after an answer,
 * and texts that must come back unchanged.
 */
import { expect, test } from "vitest";
import { sentenceTranslator } from "./sentences.ts";

/**
 * Passes no day reader and no own names, so a value that looks like a name stays as it is.
 */
const inPolish = (texts: Record<string, string>) => sentenceTranslator(new Map(Object.entries(texts)));

test("a finished sentence is translated by the longest text that gives it", () => {
  const translate = inPolish({
    "Go to {0}": "Idź do: {0}",
    "{0} to {1}": "{0} – {1}",
    "{0} in {1}": "{0} w: {1}",
    "{0} overdue from {1}": "Zaległe z {1}: {0}",
    "Can't use {0}: {1}": "Nie można użyć {0}: {1}",
    "Can't use {0}: {1} Change it {2}.": "Nie można użyć {0}: {1} Zmień to {2}.",
    "Use an absolute path, like {0}.": "Podaj pełną ścieżkę, na przykład {0}.",
    "That folder doesn't exist.": "Ten folder nie istnieje.",
    "in its details": "w jego szczegółach",
    "Sent {0}": "Wysłano {0}",
    Work: "Praca",
    "Sent {1}": "Później",
  });
  // "Go to A to B" fits two templates, and "{0} to {1}" wins with 10 characters against 9,
  // placeholders counted. Its first value is as short as possible, which gives "Go" and "A to B".
  // "Sent {0}" and "Sent {1}" are equally long, so the one that comes first in the table is used.
  const cases = {
    "A in B in C": "A w: B in C",
    "Go to A to B": "Go – A to B",
    "3 overdue from Home\nand garden": "Zaległe z Home\nand garden: 3",
    "Can't use C:\\a: That folder doesn't exist.": "Nie można użyć C:\\a: Ten folder nie istnieje.",
    "Can't use a: That folder doesn't exist. Change it in its details.":
      "Nie można użyć a: Ten folder nie istnieje. Zmień to w jego szczegółach.",
    "Can't use a: Use an absolute path, like /b.": "Nie można użyć a: Podaj pełną ścieżkę, na przykład /b.",
    "Sent $& {0}": "Wysłano $& {0}",
    "sent it": "sent it",
    "Sent Work": "Wysłano Work",
    // What stands in a sentence is somebody's own words, unless it is a whole sentence of the planner.
    "Sent Sent Go to Rome": "Wysłano Sent Go to Rome",
  };
  for (const [sentence, translated] of Object.entries(cases)) expect(translate(sentence)).toBe(translated);
});

test("hints after an answer are translated with it", () => {
  const translate = inPolish({
    "Started {0} in a new terminal": "Uruchomiono {0} w nowym terminalu",
    "Started {0}": "Uruchomiono {0}",
    "It asks whether you trust the folder.": "Zapyta, czy ufasz folderowi.",
    "Then it goes on. Wait for it.": "Potem pracuje dalej. Poczekaj.",
  });
  // The full stop after "terminal" belongs to neither text. Without it the longer template fits,
  // with 26 fixed characters against 8, so it is taken off and put back after the translation.
  expect(translate("Started A-1 in a new terminal. It asks whether you trust the folder.")).toBe(
    "Uruchomiono A-1 w nowym terminalu. Zapyta, czy ufasz folderowi.",
  );
  // The hint search goes from the left and so finds the two-sentence entry as a whole. What stands
  // before it ends in a hint again and goes through the same steps.
  expect(translate("Started A-1. It asks whether you trust the folder. Then it goes on. Wait for it.")).toBe(
    "Uruchomiono A-1. Zapyta, czy ufasz folderowi. Potem pracuje dalej. Poczekaj.",
  );
});

test("what is Polish already, or was never the planner's, stays", () => {
  const translate = inPolish({
    "{0} to {1}": "{0} – {1}",
    "{0} h": "{0} godz.",
    "{0} in {1}": "{0} w: {1}",
    "Is it {0}?": "Czy to {0}?",
    "Plan {0}": "Plan: {0}",
    "Check it": "Sprawdź to zadanie",
  });
  // "Czy to zadanie?" fits "{0} to {1}" with 4 fixed characters, but the Polish "Czy to {0}?" fits
  // with 8, so it stays. In the last two texts 4 fixed characters are less than a quarter of the
  // length, too little to recognise a template by.
  const texts = [
    "Czy to zadanie?",
    "Sprawdź to zadanie",
    "Plan: to do",
    "Zmieniono to zadanie w projekcie Dom",
    "The repository could not be found in any of the folders",
  ];
  for (const text of texts) expect(translate(text)).toBe(text);
});
