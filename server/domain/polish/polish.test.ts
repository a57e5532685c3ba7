/*
 * Holds the translation tables of this folder against their English texts. The JSON files are read
 * once as plain lines, and both tests go over that one list. The first compares each pair with the
 * map from index.ts and with the rules in faultOf; the second looks for texts that stand twice and
 * for Polish texts that would change if translated again. Both compare a list of messages with an
 * empty one, so a failure names file and line.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { polish } from "./index.ts";

type Entry = { place: string; english: string; inPolish: string };

const entries: Entry[] = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith(".json"))
  .flatMap((file) =>
    readFileSync(join(import.meta.dirname, file), "utf8")
      .split("\n")
      .flatMap((line, at) => {
        // The parser would keep only the last of two entries for one text.
        const entry = /^\s*("(?:[^"\\]|\\.)*"): ("(?:[^"\\]|\\.)*"),?$/.exec(line);
        // Braces and blank lines end here, and so does a pair written in another layout. The size
        // check in the first test notices such a pair, because the map has it and this list
        // doesn't.
        if (!entry) return [];
        return {
          place: `${file}:${at + 1}`,
          english: JSON.parse(entry[1]!),
          inPolish: JSON.parse(entry[2]!),
        };
      }),
  );

const numbersIn = (text: string) =>
  [...text.matchAll(/\{(\d+)\}/g)].map((placeholder) => Number(placeholder[1]));

/** What the text ends with that its other half has to end with as well. */
const endOf = (text: string) => /(?:[.?!…]| )*$/.exec(text)![0];

function faultOf({ english, inPolish }: Entry): string | null {
  if (!polish.texts.has(english)) return "add the file to index.ts";
  const numbers = numbersIn(english);
  // "{0} of {1}" passes; "{1} of {0}" and a repeated "{0} or {0}" fail, as each number has to
  // equal its position.
  if (numbers.some((number, at) => number !== at)) return "its placeholders don't count up from {0}";
  const translated = numbersIn(inPolish);
  if (translated.some((number) => !numbers.includes(number))) return "Polish has a placeholder of its own";
  // In English a placeholder right after a word carries the plural ending, which Polish has no use for.
  const lost = numbers.filter(
    (number) => !translated.includes(number) && !/\p{L}$/u.test(english.split(`{${number}}`)[0]!),
  );
  // In "{0} task{1}" Polish may drop {1}, which follows a letter, but not {0}.
  if (lost.length > 0) return `Polish leaves out {${lost[0]}}`;

  if (english === "s" || endOf(english) === endOf(inPolish)) return null;
  // An abbreviated unit brings a full stop that English lacks: "{0} h" and "{0} godz." fit each
  // other.
  const isUnit = /(godz|min|mies|tyg|sek|tys|r)\.$/.test(inPolish) && !/[.?!…]$/.test(english);
  const isCount = /\(\{\d\}\)$/.test(inPolish);
  const isHeading = /: ?$/.test(inPolish);
  return isUnit || isCount || isHeading ? null : "it ends otherwise in Polish";
}

test("every Polish text fits its English one", () => {
  expect(new Set(entries.map(({ english }) => english)).size).toBeGreaterThanOrEqual(polish.texts.size);
  const faults = entries.map((entry) => ({ ...entry, fault: faultOf(entry) })).filter(({ fault }) => fault);
  expect(faults.map(({ place, english, fault }) => `${place} ${JSON.stringify(english)}: ${fault}`)).toEqual(
    [],
  );
});

test("a text stands in one place, and a Polish text means the same when it is translated again", () => {
  // Grouped from the lines, since in the map a later entry for a text has already replaced the
  // earlier one.
  const places = Map.groupBy(entries, ({ english }) => english);
  const twice = [...places].filter(([, found]) => found.length > 1);
  expect(
    twice.map(([text, found]) => `${JSON.stringify(text)}: ${found.map(({ place }) => place).join(", ")}`),
  ).toEqual([]);
  // The sentence translator looks for a whole entry before it asks whether a text is Polish, so a
  // Polish text that is also a key would be replaced by that key's translation.
  const changed = entries.filter(({ inPolish }) => (polish.texts.get(inPolish) ?? inPolish) !== inPolish);
  expect(
    changed.map(({ place, inPolish }) => `${place} ${JSON.stringify(inPolish)} is an English text too`),
  ).toEqual([]);
});
