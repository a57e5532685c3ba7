import { parseTime, toDateStr, toDateTimeStr } from "./dates.ts";
import { datesIn, type FoundDate } from "./english-dates.ts";
import type { Priority } from "./types.ts";

export type QuickAddToken = {
  kind: "priority" | "label" | "project" | "duration" | "repeat" | "date";
  /** As typed, at this position of the line. */
  text: string;
  index: number;
};

export type QuickAddResult = {
  /** What is left of the line without its tokens. */
  title: string;
  /** A date, or a date-time when an hour was typed. */
  date: string | null;
  hasTime: boolean;
  /** An hour was typed and no day. */
  timeOnly: boolean;
  priority: Priority | null;
  labels: string[];
  projectQuery: string | null;
  durationMin: number | null;
  weekly: boolean;
  tokens: QuickAddToken[];
};

export const PRIORITY_WORDS: Readonly<Record<string, Priority>> = {
  urgent: 1,
  pilny: 1,
  pilne: 1,
  "1": 1,
  high: 2,
  wysoki: 2,
  "2": 2,
  medium: 3,
  med: 3,
  średni: 3,
  sredni: 3,
  "3": 3,
  low: 4,
  niski: 4,
  "4": 4,
};

const HOURS = "godz\\.|godziny|godzina|godzin|godz|hours|hour|hrs|hr|h|g";
const MINUTES = "minutes|minute|minuty|minuta|minut|mins|min|m";
const token = (pattern: string) => new RegExp(`(?<!\\S)${pattern}`, "giu");
const WORD_END = "(?![\\p{L}\\p{N}_])";

const PRIORITY = token(`!(${Object.keys(PRIORITY_WORDS).join("|")})${WORD_END}`);
const LABEL = token("#([\\p{L}\\p{M}\\p{N}_-]+)");
const PROJECT = token("@([\\p{L}\\p{M}\\p{N}_-]+)");
const DURATION = token(`(?:for|przez|na) (\\d+(?:[.,]\\d+)?)\\s*(?:(${HOURS})|${MINUTES})${WORD_END}`);
const WEEKLY = token("(?:every week|weekly|each week|co tydzień|co tydzien)(?![\\p{L}\\p{N}])");

/**
 * Takes a typed line apart: "Write report tomorrow !high #work @site for 90 min". A word after "@" that is no
 * project stays in the title: "lunch with @anna". So does a date that isn't meant as one: "buy sun cream".
 */
export function parseQuickAdd(
  typed: string,
  now = new Date(),
  isProject = (_word: string) => true,
  hasDate = true,
): QuickAddResult {
  const tokens: QuickAddToken[] = [];
  const find = (kind: QuickAddToken["kind"], pattern: RegExp) =>
    [...typed.matchAll(pattern)]
      .filter((match) => kind !== "project" || isProject(match[1]!.toLowerCase()))
      .map((match) => {
        tokens.push({ kind, text: match[0], index: match.index });
        return match;
      });
  const priority = find("priority", PRIORITY).at(-1)?.[1];
  const labels = find("label", LABEL).map((match) => match[1]!.toLowerCase());
  const project = find("project", PROJECT).at(-1)?.[1];
  const duration = find("duration", DURATION).at(-1);
  const weekly = find("repeat", WEEKLY).length > 0;

  // Blotted out, "#jutro" names no day and "for 2 hours" no hour.
  const readable = tokens.reduce(
    (text, { index, text: { length } }) =>
      text.slice(0, index) + "_".repeat(length) + text.slice(index + length),
    typed,
  );
  const dates = hasDate ? findDates(readable, now).filter((found) => !found.isMention) : [];
  const [date] = dates;
  // The day and its hour may stand apart: "Friday standup at 9:30".
  const other =
    date?.hasDay !== date?.hasHour &&
    dates.find(({ hasDay, hasHour }) => hasDay === date?.hasHour && hasHour === date?.hasDay);
  const parts = [date, other].filter((found) => !!found);
  const day = parts.find(({ hasDay }) => hasDay) ?? date;
  const hour = parts.find(({ hasHour }) => hasHour);
  const places = parts.map((found) => withLeadIn(found, typed));
  for (const { text, index } of places) tokens.push({ kind: "date", text, index });
  tokens.sort((a, b) => a.index - b.index);

  return {
    title: titleOf(typed, tokens),
    date: day ? toDateStr(day.at) + (hour ? toDateTimeStr(hour.at).slice(10) : "") : null,
    hasTime: hour !== undefined,
    timeOnly: hour !== undefined && !day?.hasDay,
    priority: priority ? PRIORITY_WORDS[priority.toLowerCase()]! : null,
    labels,
    projectQuery: project?.toLowerCase() ?? null,
    durationMin: duration ? minutesIn(duration[1]!, duration[2] !== undefined) : (hour?.minutes ?? null),
    weekly: weekly || places.some(({ text }) => /^(?:every|each|co) /i.test(text)),
    tokens,
  };
}

const WEEKDAY = "(?:mon|tue|wed|thu|fri|sat|sun)";
const MONTH = "(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)";
/** "Log in tomorrow" keeps its "in". */
const LEAD_IN = new RegExp(
  `^(?:(?:by|due|for|from|until|till|before|@) |on \\d|at (?:noon|mid)|in ${MONTH}|(?:every|each) ${WEEKDAY})`,
  "i",
);
const POLISH_LEAD_IN = new RegExp(`^(?:(?:do|na) |co ${WEEKDAY})`, "i");

/** The date with the word that leads to it: "Submit the report by friday" is titled "Submit the report". */
function withLeadIn({ index, text }: FoundDate, typed: string) {
  const english = normalizePolishDates(text).text;
  const leadIn = /(?<!\S)(?:\p{L}+|@)\s+$/u.exec(typed.slice(0, index))?.[0] ?? "";
  const leads = (english === text ? LEAD_IN : POLISH_LEAD_IN).test(`${leadIn.trim()} ${english}`);
  const start = leads ? index - leadIn.length : index;
  return { text: typed.slice(start, index + text.length), index: start };
}

/** What the tokens leave of the line, without the punctuation that only led to them: "Friday: call mom". */
function titleOf(typed: string, tokens: readonly QuickAddToken[]): string {
  return (
    tokens
      .filter((token) => !describes(token, typed, tokens))
      .reduceRight((text, { index, text: { length } }) => {
        const before = text.slice(0, index);
        const after = text.slice(index + length);
        if (!before.trim()) return after.replace(/^\s*[,:;–—-]+\s+/, "");
        if (before.endsWith("(") && after.startsWith(")")) return before.slice(0, -1) + after.slice(1);
        if (!/^\s*(?:[,.!?:;]|$)/.test(after)) return before + after;
        return (
          before
            .trimEnd()
            .replace(/[,:;]$|\s[–—-]$/, "")
            .trimEnd() + after
        );
      }, typed)
      .replace(/\s{2,}/g, " ")
      // A full stop belongs to the word before it, unless it begins one: ".env".
      .replace(/\s+(?=[,.]+(?:\s|$))/g, "")
      .trim()
  );
}

/** A "weekly review" is called that, whether it repeats or not. */
function describes({ text, index }: QuickAddToken, typed: string, tokens: readonly QuickAddToken[]): boolean {
  const next = index + text.length + 1;
  return (
    /^weekly$/i.test(text) &&
    /^\s\p{L}/u.test(typed.slice(next - 1)) &&
    !tokens.some((token) => token.index === next)
  );
}

function minutesIn(number: string, isHours: boolean): number {
  return Math.round(Number(number.replace(",", ".")) * (isHours ? 60 : 1));
}

export type TypedDate = {
  day: string;
  /** Null when no hour was typed. */
  time: string | null;
  /** Whether a day, a weekday, a month or a year was typed. */
  dayGiven: boolean;
};

/** Reads what was typed into a date field. */
export function parseWhen(typed: string, now = new Date()): TypedDate | null {
  const [date] = findDates(typed, now);
  if (!date) return null;
  const [day = "", time = ""] = toDateTimeStr(date.at).split("T");
  // The 9 of "fri 9" could be anything in a sentence. Here it can only be an hour.
  const besides = () => parseTime(typed.replace(date.text, ""));
  return { day, time: date.hasHour ? time : besides(), dayGiven: date.hasDay };
}

/** The dates of an English or Polish text, with their place in it. */
function findDates(typed: string, now: Date): FoundDate[] {
  const { text, sourceRange } = normalizePolishDates(typed);
  return datesIn(text, now)
    .map((found) => ({ ...found, ...sourceRange(found.index, found.text.length) }))
    .filter(({ index, text }) => !isVerb(text, index, typed));
}

/** "You may call" names no month; "in may" does, and so does Polish "maj". */
function isVerb(word: string, index: number, typed: string): boolean {
  return word.toLowerCase() === "may" && typed.trim() !== word && !/\bin\s+$/i.test(typed.slice(0, index));
}

export const POLISH_DATE_WORDS: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries({
    "in 2 days": "pojutrze",
    today: "dzisiaj dziś dzis",
    tomorrow: "jutro",
    yesterday: "wczoraj",
    monday: "poniedziałek poniedzialek poniedziałku",
    mon: "pon pn",
    tuesday: "wtorek wtorku",
    tue: "wt",
    wednesday: "środa środę środy sroda srode",
    wed: "śr",
    thursday: "czwartek czwartku",
    thu: "czw cz",
    friday: "piątek piatek piątku",
    fri: "pt",
    saturday: "sobota sobotę sobote soboty",
    sat: "sob",
    sunday: "niedziela niedzielę niedziele niedzieli",
    sun: "nd",
    january: "stycznia styczeń",
    february: "lutego luty",
    march: "marca marzec",
    april: "kwietnia kwiecień",
    may: "maja maj",
    june: "czerwca czerwiec",
    july: "lipca lipiec",
    august: "sierpnia sierpień",
    september: "września wrzesnia wrzesień",
    october: "października pazdziernika październik",
    november: "listopada listopad",
    december: "grudnia grudzień",
  }).flatMap(([english, polish]) => polish.split(" ").map((word) => [word, english])),
);

const longestFirst = (words: string[]) => words.sort((a, b) => b.length - a.length).join("|");

const UNITS: [english: string, polish: string][] = [
  ["minutes", "minut minuty minutę"],
  ["hours", "godzin godziny godzinę"],
  ["days", "dni dzień dzien"],
  ["weeks", "tygodni tygodnie tygodnia tydzień tydzien"],
  ["months", "miesiąc miesiące miesiący miesięcy miesiac miesiace miesiacy miesiecy"],
];
const POLISH_UNITS = Object.fromEntries(
  UNITS.flatMap(([english, polish]) => polish.split(" ").map((word) => [word, english])),
);
const NEXT = "(?:nast[ęe]pn|przysz[łl])(?:ym|y|a|ą)";
const DATE_WORD = longestFirst([...Object.keys(POLISH_DATE_WORDS), "weekend"]);

const POLISH_PHRASE = new RegExp(
  `(?<![\\p{L}\\d])(?:${[
    `za (?<count>\\d+) (?<unit>${longestFirst(Object.keys(POLISH_UNITS))})`,
    `we? (?<inDay>${DATE_WORD})`,
    `(?:we? )?${NEXT} (?<next>tydzień|tydzien|tygodniu|${DATE_WORD})`,
    `o (?:godzinie )?(?<time>\\d{1,2}(?:[:.]\\d{2})?)`,
    `(?<word>${DATE_WORD})`,
  ].join("|")})(?![\\p{L}\\d])`,
  "giu",
);

export type NormalizedText = {
  text: string;
  /** The typed piece that a stretch of the rewritten text came from. */
  sourceRange: (position: number, length: number) => { index: number; text: string };
};

/** Writes the Polish dates of a text in English, which is what the date parser reads. */
export function normalizePolishDates(typed: string): NormalizedText {
  let text = "";
  const starts: number[] = [];
  const ends: number[] = [];
  const keep = (to: number) => {
    for (let at = ends.at(-1) ?? 0; at < to; at++) {
      text += typed[at];
      starts.push(at);
      ends.push(at + 1);
    }
  };
  for (const phrase of typed.matchAll(POLISH_PHRASE)) {
    keep(phrase.index);
    const english = inEnglish(phrase.groups!);
    text += english;
    for (const _ of english) {
      starts.push(phrase.index);
      ends.push(phrase.index + phrase[0].length);
    }
  }
  keep(typed.length);
  return {
    text,
    sourceRange(position, length) {
      const index = starts[position] ?? position;
      return { index, text: typed.slice(index, ends[position + length - 1] ?? index + length) };
    },
  };
}

function inEnglish({ count, unit, next, time, inDay, word }: Record<string, string | undefined>): string {
  if (unit) return `in ${count} ${POLISH_UNITS[unit.toLowerCase()]}`;
  if (time) return `at ${time.replace(".", ":")}`;
  if (next) return `next ${/^tyg|^tyd/i.test(next) ? "week" : englishOf(next)}`;
  return englishOf(inDay ?? word ?? "");
}

const englishOf = (word: string) => POLISH_DATE_WORDS[word.toLowerCase()] ?? word;
