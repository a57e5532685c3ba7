import { pl } from "date-fns/locale/pl";
import dates from "./dates.json" with { type: "json" };
import labels from "./labels.json" with { type: "json" };
import { sentenceTranslator } from "./sentences.ts";

/** The Polish text of every English one. */
const texts: ReadonlyMap<string, string> = new Map(Object.entries({ ...labels, ...dates }));

/** For 1, for numbers that end in 2, 3 or 4, and for the rest. */
const nouns = {
  activity: ["wydarzenie", "wydarzenia", "wydarzeń"],
  area: ["obszar", "obszary", "obszarów"],
  hook: ["hook", "hooki", "hooków"],
  plugin: ["wtyczka", "wtyczki", "wtyczek"],
  project: ["projekt", "projekty", "projektów"],
  session: ["sesja", "sesje", "sesji"],
  skill: ["umiejętność", "umiejętności", "umiejętności"],
  task: ["zadanie", "zadania", "zadań"],
  workspace: ["folder roboczy", "foldery robocze", "folderów roboczych"],
} as const;

export type Noun = keyof typeof nouns;

function nounFor(count: number, noun: Noun): string {
  const [one, few, many] = nouns[noun];
  if (count === 1) return one;
  const isTeen = Math.floor(count / 10) % 10 === 1;
  return !isTeen && [2, 3, 4].includes(count % 10) ? few : many;
}

export const polish = { texts, locale: pl, nounFor, sentence: sentenceTranslator(texts) };

export type Polish = typeof polish;
