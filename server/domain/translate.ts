import { format } from "date-fns/format";
import { enUS } from "date-fns/locale/en-US";
import { polish as atHand } from "#polish";
import type { Noun, Polish } from "./polish/index.ts";
import { fill } from "./polish/sentences.ts";
import type { Language } from "./types.ts";

export const LANGUAGE_COOKIE = "tn_language";

export const languageOf = (cookie: string | null | undefined): Language => (cookie === "pl" ? "pl" : "en");

/** A point in time: an instant, its milliseconds or an ISO text with date and time. */
export type Point = Date | number | string;

export type Translator = {
  /** The text in the reader's language with the values put into its placeholders, `{0}` and up. */
  (text: string, values?: readonly (string | number)[]): string;
  readonly language: Language;
  /** The number, a space and the noun in the form that the number asks for. */
  count(count: number, noun: Noun): string;
  /** For a finished English sentence from elsewhere: an action's answer, a session event. Others stay. */
  generated(sentence: string): string;
  /** `formatDate` in the reader's language. */
  date(point: Point, pattern: string): string;
};

let polish: Polish | null = atHand;

/** Pages hand Polish in before they draw anything in it; the server always has it. */
export function learnPolish(loaded: Polish): void {
  polish = loaded;
}

export const knowsPolish = () => polish !== null;

const inEnglish = translator("en");
const inPolish = translator("pl");

/** Always the same translator for a language, so effects and memos may depend on it. */
export const createTranslator = (language: Language): Translator =>
  language === "pl" ? inPolish : inEnglish;

function translator(language: Language): Translator {
  const known = () => (language === "pl" ? polish : null);
  const t = (text: string, values?: readonly (string | number)[]) => {
    const shown = known()?.texts.get(text) ?? text;
    return values ? fill(shown, values) : shown;
  };
  return Object.assign(t, {
    language,
    count: (count: number, noun: Noun) =>
      `${count} ${known()?.nounFor(count, noun) ?? englishNoun(count, noun)}`,
    generated: (sentence: string) => known()?.sentence(sentence) ?? sentence,
    date: (point: Point, pattern: string) => formatDate(point, pattern, language),
  });
}

/** The names as running text: "a, b and c". */
export const listOf = (names: readonly string[], t: Translator): string =>
  names.length < 2 ? names.join("") : t("{0} and {1}", [names.slice(0, -1).join(", "), names.at(-1)!]);

function englishNoun(count: number, noun: Noun): string {
  if (count === 1) return noun;
  return noun === "activity" ? "activities" : `${noun}s`;
}

/** The point's local date and time, written by a pattern of the date library. */
export function formatDate(point: Point, pattern: string, language: Language = "en"): string {
  // One damaged date in the plan would keep every page from opening that shows it.
  if (Number.isNaN(new Date(point).getTime())) return "?";
  if (language !== "pl" || !polish) return format(point, pattern, { locale: enUS });
  // Polish names a month in another form when no day stands before it.
  const polishPattern = pattern.includes("d")
    ? pattern.replace("'at'", "'o'")
    : pattern.replace("MMMM", "LLLL");
  return format(point, polishPattern, { locale: polish.locale });
}
