import { dateOnly, parseTime, toDateStr, toDateTimeStr } from "./dates.ts";
import { dateOf, datesIn, type FoundDate } from "./parse/english-dates.ts";
import { unglued } from "./parse/glued-words.ts";
import { withoutNoDates } from "./parse/no-dates.ts";
import { normalizePolishDates } from "./parse/polish-dates.ts";
import { EVERY_WEEK, isPartOfRepeat, WEEKLY } from "./parse/repeats.ts";
import { anyOf, HALVES, MONTH, SMALL_WORD, WEEKDAY } from "./parse/words.ts";
import type { Priority } from "./types.ts";

// How a date is found, in `parse/`: `glued-words.ts` parts "sat11am", `no-dates.ts` blots out what only looks like a
// date, `polish-dates.ts` writes what is Polish in English, and `english-dates.ts` reads that, with steps from `days.ts`
// and `hours.ts`. Their words are in `words.ts`. `npm run lines` shows what a change does to many everyday lines.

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

const { raw } = String;

const HOURS = raw`godz\.|godziny|godzina|godzin|godz|hours|hour|hrs|hr|h|g`;
const MINUTES = "minutes|minute|minuty|minuta|minut|mins|min|m";
const token = (pattern: string) => new RegExp(raw`(?<!\S)${pattern}`, "giu");
const WORD_END = raw`(?![\p{L}\p{N}_])`;

const PRIORITY = token(`!(${Object.keys(PRIORITY_WORDS).join("|")})${WORD_END}`);
const LABEL = token(raw`#([\p{L}\p{M}\p{N}_-]+)`);
const PROJECT = token(raw`@([\p{L}\p{M}\p{N}_-]+)`);
const DURATION = token(
  raw`(?:for|przez|na) (\d+(?:[.,]\d+)?)\s*(?:(${HOURS})(?:\s*(\d+)\s*(?:${MINUTES}))?|${MINUTES})${WORD_END}`,
);

/** The longer a text, the longer each of its words takes to read: of a pasted page only the beginning is read. */
const LONGEST_LINE = 1000;
/** Dates take the longest, and only the first one counts. */
const LONGEST_DATED = 500;
const LONGEST_DATE = 100;

/**
 * Takes a typed line apart: "Write report tomorrow !high #work @site for 90 min". A word after "@" that is no
 * project stays in the title: "lunch with @anna". So do pieces of the kinds that the user has taken back, such as
 * the date in "watch friday night lights".
 */
export function parseQuickAdd(
  line: string,
  now = new Date(),
  isProject = (_word: string) => true,
  takenBack: readonly QuickAddToken["kind"][] = [],
): QuickAddResult {
  // What is pasted from a page often has its short words tied to the next: "w\u00a0piątek".
  const { text: typed, placeOf } = unglued(beginningOf(line, LONGEST_LINE).replace(/\s/g, " "));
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

  // Blotted out, "#jutro" names no day, "for 2 hours" no hour and "sun cream" no Sunday.
  const dated = beginningOf(typed, LONGEST_DATED);
  const readable = withoutNoDates(
    dated,
    tokens.filter(({ index }) => index < dated.length),
  );
  const dates = takenBack.includes("date")
    ? []
    : findDates(readable, now).filter(({ isMention }) => !isMention);
  const { places, day, hour, isOneDay } = joined(dates, typed);
  const found = places.map((place) => {
    const piece = withLeadIn(place, typed, readable);
    return { kind: "date", ...piece, text: hour ? piece.text : piece.text.replace(PART_OF_DAY, "") } as const;
  });
  // Only one day can be stored: the title keeps "mon & thu 7pm" and "every weekday at 8" as they were typed.
  if (isOneDay && !found.some((piece) => isPartOfRepeat(readable, piece))) tokens.push(...found);
  const pieces = tokens
    .sort((a, b) => a.index - b.index)
    .map(({ kind, text, index }) => {
      const start = placeOf(index);
      return { kind, text: line.slice(start, placeOf(index + text.length)), index: start };
    });

  return {
    title: titleOf(line, pieces),
    date: day ? dateOf(day, hour, now) : null,
    hasTime: hour !== undefined,
    timeOnly: hour !== undefined && !day?.hasDay,
    priority: priority ? PRIORITY_WORDS[priority.toLowerCase()]! : null,
    labels,
    projectQuery: project?.toLowerCase() ?? null,
    durationMin: duration ? minutesIn(duration) : (hour?.minutes ?? null),
    weekly: weekly || found.some(({ text }) => EVERY_WEEK.test(text)),
    tokens: pieces,
  };
}

const beginningOf = (text: string, longest: number) =>
  text.length > longest ? text.slice(0, text.lastIndexOf(" ", longest) + 1) : text;

/** The day and its hour may stand apart: "Friday standup at 9:30". */
function joined(dates: readonly FoundDate[], line: string) {
  const row = daysInRow(dates, line);
  const lacking = (["hasDay", "hasHour"] as const).filter((what) => !row.some((found) => found[what]));
  const other =
    lacking.length === 1 && dates.find((found) => found[lacking[0]!] && found.hasDay !== found.hasHour);
  const parts = other ? [...row, other] : row;
  return {
    places: (other ? [row, [other]] : [row]).flatMap(([first, ...others]) => {
      const last = others.at(-1) ?? first;
      return first && last
        ? { index: first.index, text: line.slice(first.index, last.index + last.text.length) }
        : [];
    }),
    day: parts.find(({ hasDay }) => hasDay) ?? parts[0],
    hour: parts.find(({ hasHour }) => hasHour),
    isOneDay: isOneDay(row.flatMap(({ days }) => days)),
  };
}

/** "12 march, thursday" is one, "5.03 i 12.03" and "3-7 august" are several. */
function isOneDay(days: FoundDate["days"]): boolean {
  const dates = days.filter(({ isWeekday }) => !isWeekday);
  const differ = (names: readonly unknown[]) => new Set(names).size > 1;
  return !differ(days.map(({ at }) => at.getDay())) && !differ(dates.map(({ at }) => toDateStr(at)));
}

/** "Mon & thu 7pm" is one piece of the line: the first day, and the hour of all. */
function daysInRow([date, ...others]: readonly FoundDate[], line: string): FoundDate[] {
  const days = date ? [date] : [];
  for (const next of others) {
    const last = days.at(-1)!;
    const between = line.slice(last.index + last.text.length, next.index);
    const isInRow = /^ ?(?:[,/&+]|-?>|→)? ?(?:(?:and|or|i|oraz|lub|albo) )?(?:(?:every|co) )?$/i.test(
      between,
    );
    // Tomorrow 10:30 march for climate
    const isOther = last.hasHour && (next.hasHour || !between.trim());
    if (!isInRow || isOther) break;
    days.push(next);
  }
  return days;
}

/** The words before a date that only lead to it. "Log in tomorrow" keeps its "in", "count the till at 8" its "till". */
const LEAD_IN = new RegExp(
  `^(?:due )?(?:${[
    "(?:by|due|for|from|to|until|till|before|no later than|@) (?!the |at )", // due friday
    raw`(?:by|due|before|until|till|for|from|on|over|at) the (?:weekend|end|\d)`, // by the end of march
    raw`on (?:\d|${MONTH}|${WEEKDAY})`, // on may 12
    "in the (?:morning|afternoon|evening)", // in the evening at 8
    raw`in ${MONTH}\b(?! \d\d?(?!\d))`, // in march
    `(?:every|each|co) ${WEEKDAY}`, // co wtorek
    "(?:around|dnia|w dniu|do|na|od|ok|oko[łl]o|ko[łl]o|po|pod|przed) ", // pod koniec marca
  ].join("|")})`,
  "i",
);

/** "Call Anna tomorrow morning" has no hour: the title keeps its "morning". */
const PART_OF_DAY = new RegExp(
  `(?<=^(?!this ).+) (?:in the |po |w |nad |przed )?(?:morning|afternoon|evening|night|${anyOf(HALVES)})$`,
  "iu",
);

/** "A table for friday at Luigi's", "by friday the invoice" */
const NO_NOUN = new RegExp(`^ (?:${SMALL_WORD}) `, "i");

/**
 * The date with the word that leads to it: "Submit the report by friday" is titled "Submit the report". "Cook for
 * saturday guests" keeps its "for", which leads to the guests as well. In `readable` the other tokens are no words.
 */
function withLeadIn({ index, text }: Pick<FoundDate, "index" | "text">, typed: string, readable: string) {
  const english = normalizePolishDates(text).text;
  const before = typed.slice(0, index);
  const after = readable.slice(index + text.length);
  const leadIn =
    /(?<![^\s(]|& (?=co )|\b(?:to|the|ko[ńn]ca) )(?:(?:w dniu|no later than|(?:due )?\p{L}+(?: the)?)\s+|@\s*)$/iu.exec(
      before,
    )?.[0] ?? "";
  const leadsOn =
    /^(?:for|from|to)\b/i.test(leadIn) &&
    leadIn.length < before.length &&
    /^ [\p{L}\p{N}]/u.test(after) &&
    !NO_NOUN.test(`${after} `);
  const leads = !leadsOn && LEAD_IN.test(`${leadIn.trim()} ${english}`);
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
        if (!/^\s*(?:[,.!?:;)]|$)/.test(after)) return before + after;
        return (
          before
            .trimEnd()
            .replace(/[,:;]$|\s[–—-]$/, "")
            .trimEnd() + after
        );
      }, typed)
      .replace(/\s{2,}/g, " ")
      // A full stop that begins a word stays with that: ".env".
      .replace(/\s(?=,|\.+(?:\s|$))/g, "")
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
  const { text } = unglued(entered);
  const { day, hour } = joined(findDates(text, now, true), text);
  if (!day) return null;
  // The planner writes Tuesday the 10th as "Tue 10". In "fri 9" the 9 is an hour, which in a sentence it needn't be.
  const [, name, figures] = /^(\p{L}+\.?) (1?\d|2[0-3])$/u.exec(entered) ?? [];
  const isItself = day.isWeekday && Number(figures) === day.at.getDate();
  if (figures && !isItself && !/\d/.test(day.text)) return parseWhen(`${name} at ${figures}`, now);
  const typedTime = hour ? toDateTimeStr(hour.at).slice(11) : parseTime(entered.replace(day.text, ""));
  const time = isItself ? null : typedTime;
  return { day: dateOnly(dateOf(day, hour, now)), time, dayGiven: day.hasDay };
}

/** In a sentence 9.3 could be a version or a price. */
const LONE_DAY = /^(\s*)(\d{1,2})\.([1-9])(?=\.?(?:\s|$))/;

/** The dates of an English or Polish text, with their place in it. */
function findDates(typed: string, now: Date, isAlone = false): FoundDate[] {
  const { text, sourceRange } = normalizePolishDates(typed);
  return datesIn(isAlone ? text.replace(LONE_DAY, "$1$3/$2") : text, now).map((found) => ({
    ...found,
    ...sourceRange(found.index, found.text.length),
  }));
}
