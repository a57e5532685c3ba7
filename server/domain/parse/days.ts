import type { Parser, ParsingContext } from "chrono-node";
import { mondayOf } from "../dates.ts";
import { DATE, DAY_NUMBER, MONTH, monthNumber, SMALL_WORD, WEEKDAY, weekdayNumber } from "./words.ts";

// Steps for the date parser, which reads an English text. Those for the hours are in `hours.ts`.

const { raw } = String;

const NTH = `(${DAY_NUMBER})(?:st|nd|rd|th)?`;
const YEAR = raw`(?:,? (20\d\d)(?!\d))?`;
const DAY_AND_MONTH = new RegExp(
  raw`${NTH}(?:(?: ?- ?| (?:to|and|or|&|i|lub|albo) (?:the )?|(?<=from \S+) till )${NTH})? (?:of )?(${MONTH})\b\.?${YEAR}`,
  "i",
);
const MONTH_AND_DAY = new RegExp(
  raw`\b(${MONTH})\b(?:\.? ${NTH}(?: ?- ?${NTH})?(?!\d|[:./]\d))?${YEAR}`,
  "i",
);

const BEHIND_ITS_DAY = new RegExp(raw`(?<![\w.:]|\bat )${NTH} (?:of )?$`, "i");

/** 12 march 2026, 16th of may, from 1 to 7 february, 14 i 15 marca */
export const dayAndMonth: Parser = {
  pattern: () => DAY_AND_MONTH,
  extract(context, match) {
    const [text, day, last, month, year] = match;
    const before = context.text.slice(0, match.index);
    const after = context.text.slice(match.index! + text.length);
    // Dentist at 10 march 20
    const isHour = /\bat $/i.test(before) && /^ \d\d?(?![\d:.])/.test(after);
    return isHour ? null : monthDate(context, match, { month, day, last, year });
  },
};

/** March 20, april 3-5, august */
export const monthAndDay: Parser = {
  pattern: () => MONTH_AND_DAY,
  extract(context, match) {
    const [, month, day, last, year] = match;
    const before = context.text.slice(0, match.index);
    // "Call jan" names none, "half term in feb" and "end of jan" do.
    const isCutShort = !day && /^(?!may)...$/i.test(month!) && !/\b(?:in|end of) $/i.test(before);
    return isCutShort || BEHIND_ITS_DAY.test(before)
      ? null
      : monthDate(context, match, { month, day, last, year });
  },
};

function monthDate(
  context: ParsingContext,
  { index = 0, 0: text }: RegExpMatchArray,
  { month = "", day, last, year }: Record<"month" | "day" | "last" | "year", string | undefined>,
) {
  const before = context.text.slice(0, index);
  const parts = { month: monthNumber(month), ...(year && { year: Number(year) }) };
  const start = context.createParsingComponents(day ? { ...parts, day: Number(day) } : parts);
  // Who says "in march" in March doesn't mean next year's.
  const isThisMonth = parts.month === context.refDate.getMonth() + 1 && !year && !/\bnext $/i.test(before);
  if (!day && !isThisMonth) start.imply("day", 1);
  return context.createParsingResult(index, text, start, last ? { ...parts, day: Number(last) } : undefined);
}

const DOTTED_DATE = /(\d{1,2})\.(0?[1-9]|1[0-2])\.(20\d\d|\d\d)(?!\.?\d)/;

/** 10.04.2027: with full stops the day comes first, whatever the parser makes of 5/6. */
export const dottedDates: Parser = {
  pattern: () => DOTTED_DATE,
  extract({ text }, { index, 1: day = "", 2: month = "", 3: year = "" }) {
    // 5.4.27
    const isVersion = year.length === 2 && day.length === 1 && !month.startsWith("0");
    if (isVersion || /[\d.]$/.test(text.slice(0, index))) return null;
    return { day: Number(day), month: Number(month), year: Number(year.padStart(4, "20")) };
  },
};

const LEAD = raw`(?:(${WEEKDAY})[.,]? |(?:on|by|due|until|till|before) )?(?:the )?`;
const NTH_DAY = new RegExp(
  raw`\b${LEAD}${NTH}( of (?:the|each|every) month)?((?: of)? next month)?(?!\w| (?:of )?${MONTH}\b)`,
  "i",
);
const HOUR_FOLLOWS = /^,? (?:(?:at|@|from|by|before|after|around) \d|\d\d?(?:[:.]\d\d| ?[ap]m))/i;
const NO_NOUN_FOLLOWS = new RegExp(raw`^\s*(?:$|[_,.;:!?)]|(?:${SMALL_WORD}) )`, "i");

/** By the 1st, the 12th at 10, fri 13th, 5th of next month, but not "on the 2nd floor" and "friday 2nd draft" */
export const nthDays: Parser = {
  pattern: () => NTH_DAY,
  extract({ text: line, refDate }, match) {
    const [text, weekday, figures, ofMonth, ofNextMonth] = match;
    const after = line.slice(match.index! + text.length);
    const nextMonth = new Date(refDate.getFullYear(), refDate.getMonth() + 1);
    const day = nextDay(Number(figures), ofNextMonth ? nextMonth : refDate);
    const isAlone = NO_NOUN_FOLLOWS.test(after);
    const isLed = !/^\d/.test(text) || match.index === 0;
    const isThatWeekday = weekday && weekdayNumber(weekday) === (day.getDay() + 6) % 7;
    const isDay = /\d$/.test(text)
      ? // "Fri 9" is an hour, unless another follows. 25 never is.
        weekday && (HOUR_FOLLOWS.test(after) || (Number(figures) > 24 && isAlone))
      : ofMonth || ofNextMonth || isThatWeekday || HOUR_FOLLOWS.test(after) || (isLed && isAlone);
    return isDay ? daysAfter(day, 0) : null;
  },
};

function nextDay(day: number, today: Date): Date {
  for (let month = today.getMonth() + (day < today.getDate() ? 1 : 0); ; month++) {
    const found = new Date(today.getFullYear(), month, day);
    // Not every month has so many.
    if (found.getDate() === day) return found;
  }
}

const WEEKS_AWAY = raw`(?:next week|in (\d{1,2}|two|three) weeks)`;
const DAY_AND_WEEK = new RegExp(
  raw`\b(?:${WEEKS_AWAY},? (?:on )?(${WEEKDAY})|(${WEEKDAY})[.,]? ${WEEKS_AWAY})\b`,
  "i",
);

/** Next week thursday, friday in two weeks: the parser would take the week or the day alone. */
export const weekdaysAway: Parser = {
  pattern: () => DAY_AND_WEEK,
  extract({ refDate }, [, weeksBefore, dayBehind, dayBefore, weeksBehind]) {
    const weeks = (weeksBefore ?? weeksBehind ?? "1").toLowerCase();
    const day = weekdayNumber((dayBehind ?? dayBefore)!);
    return daysAfter(mondayOf(refDate), 7 * ({ two: 2, three: 3 }[weeks] ?? Number(weeks)) + day);
  },
};

const WEEK_AFTER = new RegExp(
  raw`\b(?<!\b(?:once|twice|times|days|hours|take|for(?! a week on)|\d+ ?[hkx]) )(?:in )?a week (?:(today|tomorrow)|(?:on )?(${WEEKDAY}))\b|\b(${WEEKDAY}) week\b`,
  "i",
);

/** A week on tuesday, a week tomorrow, friday week, but not "3x a week monday" and "friday week review" */
export const weekAfterDays: Parser = {
  pattern: () => WEEK_AFTER,
  extract({ text: line, refDate }, { index = 0, 0: text, 1: near, 2: dayBehind, 3: dayBefore }) {
    if (dayBefore && !NO_NOUN_FOLLOWS.test(line.slice(index + text.length))) return null;
    if (near) return daysAfter(refDate, /today/i.test(near) ? 7 : 8);
    const days = weekdayNumber((dayBehind ?? dayBefore)!) - ((refDate.getDay() + 6) % 7);
    return daysAfter(refDate, 7 + ((days + 7) % 7));
  },
};

/** Today, unless it only tells how late on another day: "by eod friday", "friday by the end of the day". */
const END_OF_DAY = raw`(?<!\b${DATE},? (?:(?:by|till) (?:the )?)?)(eod|end of (?:the )?day)(?! (?:on )?${DATE})`;
const OTHER_DAYS = new RegExp(
  raw`\b(?:${END_OF_DAY}|(?:the )?(day after )(?:tomorrow|tmrw?)|tom+or+ow)\b`,
  "i",
);

/** The parser reads "day after tomorrow" only with "the", and knows no "eod" and no "tommorow". */
export const otherDays: Parser = {
  pattern: () => OTHER_DAYS,
  extract: ({ refDate }, [, endOfDay, dayAfter]) => daysAfter(refDate, endOfDay ? 0 : dayAfter ? 2 : 1),
};

export function daysAfter(from: Date, days: number) {
  const day = new Date(from.getFullYear(), from.getMonth(), from.getDate() + days);
  return { year: day.getFullYear(), month: day.getMonth() + 1, day: day.getDate() };
}
