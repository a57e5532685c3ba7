import { parseTime, toDateStr, toDateTimeStr } from "./dates.ts";
import { datesIn, type FoundDate, MONTH } from "./english-dates.ts";
import { inEnglish, normalizePolishDates } from "./polish-dates.ts";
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

const PRIORITY_WORDS: Readonly<Record<string, Priority>> = {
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
const DURATION = token(
  `(?:for|przez|na) (\\d+(?:[.,]\\d+)?)\\s*(?:(${HOURS})(?:\\s*(\\d+)\\s*(?:${MINUTES}))?|${MINUTES})${WORD_END}`,
);
const WEEKLY = token("(?:every week|weekly|each week|co tydzień|co tydzien)(?![\\p{L}\\p{N}])");

/** The days of "every tuesday" and "we wtorki". */
const EVERY_WEEK =
  /(?:mon|tues|wednes|thurs|fri|satur|sun)days|^(?:(?:every|each|co|(?:we? )?ka[żz]d\p{L}+) |(?:we? )?(?:poniedzia[łl]k|wtork|czwartk|pi[ąa]tk)i|we? (?:[śs]rod|sobot)y)/iu;

/** The longer a text, the longer each of its words takes to read: of a pasted page only the beginning is read. */
const LONGEST_LINE = 1000;
const LONGEST_DATE = 100;

/**
 * Takes a typed line apart: "Write report tomorrow !high #work @site for 90 min". A word after "@" that is no
 * project stays in the title: "lunch with @anna". So do pieces of the kinds that the user has taken back, such as
 * the date in "buy sun cream".
 */
export function parseQuickAdd(
  line: string,
  now = new Date(),
  isProject = (_word: string) => true,
  takenBack: readonly QuickAddToken["kind"][] = [],
): QuickAddResult {
  const typed = line.length > LONGEST_LINE ? line.slice(0, line.lastIndexOf(" ", LONGEST_LINE) + 1) : line;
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
  const weekly = !takenBack.includes("repeat") && find("repeat", WEEKLY).length > 0;

  // Blotted out, "#jutro" names no day and "for 2 hours" no hour.
  const readable = tokens.reduce(
    (text, { index, text: { length } }) =>
      text.slice(0, index) + "_".repeat(length) + text.slice(index + length),
    typed,
  );
  const dates = takenBack.includes("date")
    ? []
    : findDates(readable, now).filter((found) => !found.isMention);
  const { parts, day, hour } = joined(dates);
  const places = parts.map((found) => withLeadIn(found, typed, readable));
  for (const { text, index } of places) tokens.push({ kind: "date", text, index });
  tokens.sort((a, b) => a.index - b.index);

  return {
    title: titleOf(line, tokens),
    date: day ? toDateStr(day.at) + (hour ? toDateTimeStr(hour.at).slice(10) : "") : null,
    hasTime: hour !== undefined,
    timeOnly: hour !== undefined && !day?.hasDay,
    priority: priority ? PRIORITY_WORDS[priority.toLowerCase()]! : null,
    labels,
    projectQuery: project?.toLowerCase() ?? null,
    durationMin: duration ? minutesIn(duration) : (hour?.minutes ?? null),
    weekly: weekly || places.some(({ text }) => EVERY_WEEK.test(text)),
    tokens,
  };
}

/** The day and its hour may stand apart: "Friday standup at 9:30". */
function joined(dates: readonly FoundDate[]) {
  const [date] = dates;
  const other =
    date?.hasDay !== date?.hasHour &&
    dates.find(({ hasDay, hasHour }) => hasDay === date?.hasHour && hasHour === date?.hasDay);
  const parts = [date, other].filter((found) => !!found);
  return {
    parts,
    day: parts.find(({ hasDay }) => hasDay) ?? date,
    hour: parts.find(({ hasHour }) => hasHour),
  };
}

const WEEKDAY = "(?:mon|tue|wed|thu|fri|sat|sun)";
const OVER_THE = "(?:by|before|until|till|for|from|on|over|at) the";
const LONE_MONTH = new RegExp(`^${MONTH}[a-z]*$`, "i");
/** "Log in tomorrow" keeps its "in". */
const LEAD_IN = new RegExp(
  `^(?:${[
    "(?:by|due|for|from|to|until|till|before|@) (?!the )",
    "(?:by|due|on|until|till|before) the (?:end|\\d)",
    `${OVER_THE} weekend`,
    "(?:dnia|w dniu|do|na|od|po|przed|około|ok\\.|koło|termin) \\d",
    `on (?:\\d|${MONTH})`,
    "(?:after|around|about|between) \\d",
    "at (?:noon|mid)",
    `in ${MONTH}`,
    `(?:every|each) ${WEEKDAY}`,
    "na weekend",
  ].join("|")})`,
  "i",
);
const POLISH_LEAD_IN = new RegExp(`^(?:(?:dnia|w dniu|do|na|od|po|pod|przed|termin) |co ${WEEKDAY})`, "i");

/** What follows on these words is no noun: "a table for friday at Luigi's", "by friday the invoice". */
const NO_NOUN =
  /^ (?:a|an|the|my|our|your|his|her|their|this|these|and|or|then|but|if|when|because|so|as|to|at|in|on|by|with|via|about|before|after|until|till|for|from) /i;

/**
 * The date with the word that leads to it: "Submit the report by friday" is titled "Submit the report". "Cook for
 * saturday guests" keeps its "for", which leads to the guests as well. In `readable` the other tokens are no words.
 */
function withLeadIn({ index, text }: FoundDate, typed: string, readable: string) {
  const english = normalizePolishDates(text).text;
  const before = typed.slice(0, index);
  const after = readable.slice(index + text.length);
  const leadIn = /(?<![^\s(]|\bto )(?:w dniu|\p{L}+(?:\.| the)?|@)\s+$/u.exec(before)?.[0] ?? "";
  const leadsOn =
    /^(?:for|from|to)\b/i.test(leadIn) &&
    leadIn.length < before.length &&
    /^ [\p{L}\p{N}]/u.test(after) &&
    !NO_NOUN.test(`${after} `);
  const leads = !leadsOn && (english === text ? LEAD_IN : POLISH_LEAD_IN).test(`${leadIn.trim()} ${english}`);
  const start = leads ? index - leadIn.length : index;
  return { text: typed.slice(start, index + text.length), index: start };
}

/** What the tokens leave of the line, without the punctuation that only led to them: "Friday: call mom". */
function titleOf(typed: string, tokens: readonly QuickAddToken[]): string {
  return (
    tokens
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
      .replace(/\s(?=[,.]+(?:\s|$))/g, "")
      .trim()
  );
}

function minutesIn([, number = "", hours, minutes = "0"]: RegExpExecArray): number {
  return Math.round(Number(number.replace(",", ".")) * (hours ? 60 : 1)) + Number(minutes);
}

export type TypedDate = {
  day: string;
  /** Null when no hour was typed. */
  time: string | null;
  /** Whether a day, a weekday, a month or a year was typed. */
  dayGiven: boolean;
};

/** Reads what was typed into a date field. */
export function parseWhen(entered: string, now = new Date()): TypedDate | null {
  if (entered.length > LONGEST_DATE) return null;
  const { day, hour } = joined(findDates(entered, now, true));
  if (!day) return null;
  // The 9 of "fri 9" could be anything in a sentence. Here it's an hour, or the day itself.
  const besides = entered.replace(day.text, "");
  const isItself = Number(besides) === day.at.getDate();
  const time = hour ? toDateTimeStr(hour.at).slice(11) : isItself ? null : parseTime(besides);
  return { day: toDateStr(day.at), time, dayGiven: day.hasDay };
}

/** In a sentence 24.12 could be a version or a price. */
const LONE_DAY = /^(\s*)(\d{1,2})\.(0?[1-9]|1[0-2])(?=\.?(?:\s|$))/;

/** The dates of an English or Polish text, with their place in it. */
function findDates(typed: string, now: Date, isAlone = false): FoundDate[] {
  const { text, sourceRange } = normalizePolishDates(typed);
  return datesIn(isAlone ? text.replace(LONE_DAY, "$1$3/$2") : text, now)
    .map((found) => ({ ...found, ...sourceRange(found.index, found.text.length) }))
    .filter(({ index, text }) => !isOtherWord(text, typed.slice(0, index), typed.slice(index + text.length)));
}

/** Words that are no date behind others. */
const NO_DATES: [behind: RegExp, words: RegExp][] = [
  // Another day than the one that would be read.
  [
    /(?:\b(?:every|each) (?:other|second)|\bco drug\p{L}+|początku|połowie|\b(?:beginning|middle) of) $/iu,
    /./,
  ],
  [
    /(?<!\p{L})(?:first|second|third|fourth|(?:pierwsz|drug|trzec|ostatni)\p{L}*) $/iu,
    new RegExp(`^${WEEKDAY}[a-z]*$`, "i"),
  ],
  // What the task is about: "raport z marca", "ask if friday works", "plan next week", "enjoy the weekend".
  [/(?<!\S)(?:z|ze|if|whether|czy) $/i, /./],
  [/(?<!\S)(?:o|about) $/i, /^\p{L}/u],
  [/(?<!\S)(?:nr\.?|no\.|numer|number) $/i, /^\d/],
  // Faktura VAT 3/12/2026. In "pay invoice 3/12" it is the day to pay.
  [
    /(?<!\p{L})(?:fv|faktur\p{L}*|proform\p{L}*|korekt\p{L}*|rachun\p{L}*|um[oó]w(?:[aąeęy]|ie)|zam[oó]wieni\p{L}*|zleceni\p{L}*|ofert\p{L}*)(?: vat| fv)? $/iu,
    /^\d+\/\d/,
  ],
  // ul. 3 Maja 12, ul. Długa 5/7
  [/(?<!\p{L})(?:(?:ul|al|pl|os)\.|ulic\p{L}+) (?:\p{L}+ ){0,3}$/iu, /^\d+(?: \p{L}+|\/\d+)$/u],
  [/^\s*(?:plan|zaplanować) $/i, /week|tydzień/i],
  [new RegExp(`\\bthe $(?<!\\b${OVER_THE} )`, "i"), /^weekend$/i],
];

/** Words that name a day or a month elsewhere: "the today view", "raport cz. 2", "you may call", "faktura za luty". */
function isOtherWord(word: string, before: string, after: string): boolean {
  const describes = /^ \p{L}/u.test(after);
  if (NO_DATES.some(([behind, words]) => behind.test(before) && words.test(inEnglish(word)))) return true;
  if (/^\S+$/.test(word) && /\bthe $/i.test(before) && describes) return true;
  if (/^(?:cz|pt)\.$/i.test(word)) return /^ ?(?:\d|[IVX]+\b|["„“])/.test(after);
  // 3/2026 is an invoice more often than a month.
  const isNumber = /^\d+\/\d{4}$/.test(word);
  if (!(isMonth(word) || isNumber) || !(before + after).trim()) return false;
  if (/(?<!\S)(?:for|of|za(?: miesiąc)?|(?:pierwsz|drug|trzec|ostatni)\p{L}* \p{L}+) $/iu.test(before))
    return true;
  return (
    (/^may$/i.test(word) || isNumber || describes) &&
    !/(?<!\S)(?:in|by|until|till|before|do|na|w) $/i.test(before)
  );
}

const isMonth = (word: string) => LONE_MONTH.test(inEnglish(word));
