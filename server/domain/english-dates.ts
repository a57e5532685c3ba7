import type { Component, ParsedComponents } from "chrono-node";
import { Chrono, casual } from "chrono-node/en";
import { mondayOf } from "./dates.ts";

export type FoundDate = {
  index: number;
  /** The words and figures that name it. */
  text: string;
  /** What they leave open is taken from the moment of reading. */
  at: Date;
  /** Whether they name an hour. */
  hasHour: boolean;
  /** Whether they name a day, a weekday, a month or a year. */
  hasDay: boolean;
  /** From its hour to the one it ends at: "10:00-11:30", "from 11 to 1". */
  minutes: number | null;
  /** Whether a sentence rather speaks of a time than sets one: "plan the week", "5 min break", "last friday". */
  isMention: boolean;
};

export const MONTH = "(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)";

function daysAfter(from: Date, days: number) {
  const day = new Date(from.getFullYear(), from.getMonth(), from.getDate() + days);
  return { year: day.getFullYear(), month: day.getMonth() + 1, day: day.getDate() };
}

const parser = casual.clone();
// The last step drops a lone "may". Whether it's the month shows in the typed text, which may be Polish.
parser.refiners.pop();
// They look for a time zone behind an hour, and find one in "10:00 CT scan" and in "19:00 +3 people".
const zoneSteps = [5, 8].map((place) => parser.refiners[place]!);
// It reads these words only after "the", and else takes them for tomorrow.
parser.parsers.push({
  pattern: () => /\b(?:the )?day after tomorrow\b/i,
  extract: ({ refDate }) => daysAfter(refDate, 2),
});
// It reads "thursday next week". In this order, or in more weeks than one, it would take the week or the day alone.
const WEEKDAYS = ["mon", "tue", "wed", "thu", "fri", "sat", "sun"];
const DAY_NAME = "(?<day>mon|tues?|wed(?:nes)?|thu(?:rs)?|fri|sat(?:ur)?|sun)(?:day)?";
const WEEKS_AWAY = "(?:next week|in (?<weeks>\\d{1,2}|two|three) weeks)";
for (const words of [`${WEEKS_AWAY},? (?:on )?${DAY_NAME}`, `${DAY_NAME}[.,]? ${WEEKS_AWAY}`]) {
  const pattern = new RegExp(`\\b${words}\\b`, "i");
  parser.parsers.push({
    pattern: () => pattern,
    extract({ refDate }, { groups = {} }) {
      const { day = "", weeks = "1" } = groups;
      const count = { two: 2, three: 3 }[weeks.toLowerCase()] ?? Number(weeks);
      return daysAfter(mondayOf(refDate), 7 * count + WEEKDAYS.indexOf(day.slice(0, 3).toLowerCase()));
    },
  });
}

const LONE_DAYS = [
  // "Pay rent by the 1st", but not "on the 2nd floor".
  /(?<=^(?:the )?|\b(?:(?:on|by|due) (?:the )?|(?:until|till|before) the ))([1-9]|[12]\d|3[01])(?:st|nd|rd|th)(?=\s*(?:$|[_,.;:!?)])| at \d)/i,
  // Dentist the 5th at 10, dentist fri 13th
  /\b(?:the )?([1-9]|[12]\d|3[01])(?:st|nd|rd|th)(?=,? (?:at \d|\d\d?(?:[:.]\d\d| ?[ap]m)))/i,
  /\b(?:on )?(?:mon|tue|wed|thu|fri|sat|sun)(?:[a-z]*day|rs|r)?[.,]? (?:the )?([1-9]|[12]\d|3[01])(?:st|nd|rd|th)(?=\s*(?:$|[_,.;:!?)])|,? (?:at|with|in|for|\d\d?(?:[:.]\d\d| ?[ap]m)))/i,
  // After a weekday 9 is an hour, unless the hour follows. 25 never is.
  /\b(?:mon|tue|wed|thu|fri|sat|sun)(?:[a-z]*day)?\.?,? ([1-9]|[12]\d|3[01])(?:(?<=2[4-9]|3.)(?=\s*(?:$|[_,.;:!?)]))|(?=,? (?:at \d|\d\d?:\d)))/i,
];
for (const pattern of LONE_DAYS) {
  parser.parsers.push({
    pattern: () => pattern,
    extract({ refDate }, [, figures]) {
      const day = Number(figures);
      for (let month = refDate.getMonth() + (day < refDate.getDate() ? 1 : 0); ; month++) {
        const found = new Date(refDate.getFullYear(), month, day);
        // Not every month has so many.
        if (found.getDate() === day) return daysAfter(found, 0);
      }
    },
  });
}

const DAY_OF_MONTH = `(?<![\\w:.])(?:\\d{1,2}/\\d{1,2}|\\d{1,2} ${MONTH}[a-z]*\\.?|${MONTH}[a-z]*\\.? \\d{1,2}),? `;

// Alone 10-12 could be pages. After a day it can only be hours: "2 february 9-10" isn't the 9th.
const HOURS = new RegExp(
  `(?:(?<=(?:day|tomorrow|mon|tue|wed|thu|fri|sat|sun)\\.? )|(${DAY_OF_MONTH}))(\\d{1,2})-(\\d{1,2})(?![\\w:.-]| ${MONTH})`,
  "i",
);
parser.parsers.push({
  pattern: () => HOURS,
  extract(context, match) {
    const [text, date, from, to] = match;
    if (Number(from) > 23 || Number(to) > 24) return null;
    const day = date && dayParser.parse(date)[0]?.start;
    const known = day ? { day: day.get("day")!, month: day.get("month")! } : {};
    const afternoon = /^[1-5]$/.test(from!) ? 12 : 0;
    const [start, end] = [from, to].map((hour) => ({ ...known, hour: Number(hour) + afternoon }));
    return context.createParsingResult(match.index!, text, start, end);
  },
});

const DAY_WORD = "(?:mon|tue|wed|thu|fri|sat|sun|today|tomorrow)";

// It reads "at 4 tomorrow". In "after 4 tomorrow" and "friday by 4" it would miss the hour. "Around 7" could be in
// either half of the day.
const BY = "(?:by|before|after|until|till|around|about)";
/** The number counts nothing that follows. */
const ALONE = "(?=\\s*(?:$|[_,.;:!?)](?!\\d))| (?:at|in|on|with|for|and|to) (?!\\d))";
const BY_HOUR = `(?:\\b${BY}|@) ([1-59]|1\\d|2[0-3])`;
for (const words of [
  `${BY_HOUR}(?=,? (?:on )?(?:this |next )?(?:${DAY_WORD}|tonight))`,
  `(?<=\\b(?:${DAY_WORD}(?:[a-z]*day)?|tonight)[.,]? )${BY_HOUR}${ALONE}`,
]) {
  const pattern = new RegExp(words, "i");
  parser.parsers.push({ pattern: () => pattern, extract: (_, [, hour]) => ({ hour: Number(hour) }) });
}

// With full stops the day comes first, whatever the parser makes of 5/6. 5.4.27 is a version.
const DOTTED = [
  /(?<![\d.])(\d{1,2})\.(0?[1-9]|1[0-2])\.(\d{4})(?!\d)/,
  /(?<![\d.])(\d{1,2})\.(0[1-9]|(?<=\d\d\.)(?:[1-9]|1[0-2]))\.(\d\d)(?!\.?\d)/,
];
for (const pattern of DOTTED) {
  parser.parsers.unshift({
    pattern: () => pattern,
    extract: (_, [, day, month, year]) => ({
      day: Number(day),
      month: Number(month),
      year: Number(year!.padStart(4, "20")),
    }),
  });
}
// Who says "at 3" means the afternoon. Who means the night says so, or writes 3:00.
const AT_ONE_TO_FIVE = new RegExp(`^(?:at|from|between|@|${BY}) [1-5](?![:.\\d])\\b`, "i");
parser.refiners.unshift({
  refine({ text: line }, results) {
    for (const { index, text, start } of results) {
      const hour = start.get("hour") ?? 0;
      const isOpen = start.isCertain("hour") && !start.isCertain("meridiem");
      const lead = /\bbetween $/i.exec(line.slice(0, index))?.[0] ?? "";
      if (AT_ONE_TO_FIVE.test(lead + text) && hour < 6 && isOpen) {
        start.assign("hour", hour + 12);
      }
    }
    return results;
  },
});

parser.refiners.unshift({
  refine({ text }, results) {
    for (const result of results) {
      // Behind 19:00 a 3 is no hour: "19:00 - 3 people".
      const [, time, from, to] = /^(.*?(\d+):\d\d)\s+[-–]\s*(\d+)$/.exec(result.text) ?? [];
      if (!time || Number(from) <= 12 || Number(to) >= Number(from)) continue;
      result.text = time;
      delete result.end;
    }
    // In "14:00 day trip" it reads "00 day".
    return results.filter(({ index }) => !/\d:$/.test(text.slice(0, index)));
  },
});

const withZones = parser.refiners;
parser.refiners = withZones.filter((step) => !zoneSteps.includes(step));

/** Reads the day that others are counted from. */
const dayParser = parser.clone();
const COUNTED =
  /\b((?:(?:half )?an? |couple of )?(?:\w+ )?(?:minute|hour|day|week|month|year)s?) (from|after|before) (?:the )?(?=\w)/i;
// In "2 weeks from monday" it reads Monday alone, and in "2 weeks after monday" it counts from the Monday that was.
parser.parsers.push({
  pattern: () => COUNTED,
  extract(context, match) {
    const [words, length, direction] = match;
    // "Holiday for 2 weeks from monday" begins on Monday.
    if (/\bfor (?:\w+ )?$/i.test(context.text.slice(0, match.index))) return null;
    const start = match.index! + words.length;
    const [from] = dayParser.parse(context.text.slice(start, start + 40), context.refDate, context.option);
    if (from?.index !== 0 || from.end) return null;
    const there = /before/i.test(direction!) ? "before" : "later";
    const countFrom = (day: Date) => dayParser.parse(`${length} ${there}`, day)[0];
    const day = pointOf(from.start);
    let counted = countFrom(day);
    if (counted?.index !== 0) return null;
    // Typed on Friday, "a day before friday" is next Thursday.
    if (counted.date() < context.refDate && from.start.isCertain("weekday") && !from.start.isCertain("day")) {
      counted = countFrom(new Date(day.getFullYear(), day.getMonth(), day.getDate() + 7))!;
    }
    const at = pointOf(counted.start);
    const hasHour = [from, counted].some(({ start }) => start.isCertain("hour"));
    return context.createParsingResult(match.index!, words + from.text, {
      ...daysAfter(at, 0),
      ...(hasHour && { hour: at.getHours(), minute: at.getMinutes() }),
    });
  },
});

/** Reads time zones too. */
const zonedParser = new Chrono({ parsers: parser.parsers, refiners: withZones });

/** What the parser takes for a date, or lets spoil the date beside it. */
const MISREAD = new RegExp(
  [
    // raise it at 20%, from 3 to 5 px
    "(?:from \\d+ to )?(?<![:\\d])\\d[\\d.,]*\\s?(?:[%€$]|(?:zł|pln|eur|usd|kg|km|cm|mb|gb|px|m?s|sec(?:onds?)?)(?![\\p{L}\\d]))",
    "(?<=\\d )[ap](?=\\.? (?:\\p{L}{2}|\\d)|&)", // o 19:00 a potem kino, 10:00 P&L review, ex 5 p 12
    "(?<=\\b(?:1[3-9]|2\\d)(?::\\d\\d)? )pm\\b", // 15:00 PM sync
    "24/7",
    "[£$€]\\s?\\d[\\d.,]*", // pay Sam £20 on friday
    "\\b(?!20\\d\\d/)\\d{3,}/\\d+", // invoice 125/12 tomorrow
    // 14 february 20 people, friday 20 people
    `(?<=${DAY_OF_MONTH}(?:\\d{4},? )?)\\d{1,2}(?![\\w:.-]| ?[ap]m)`,
    "(?<=(?:day|tomorrow|mon|tue|wed|thu|fri|sat|sun)\\.? )\\d+(?= (?:people|os[óo]b|szt|\\p{L}+ów(?!\\p{L})))",
    "\\b\\d+ a (?=\\d)", // między 10 a 12
    `\\bbetween \\d+ and \\d+\\b(?! ?[ap]m|:| ${MONTH})`,
    // fix issue 12 tomorrow, but at 12 tomorrow
    `(?<=\\p{L} )(?<!(?:at|from|to|by|before|after|until|till|around|about|and|for|on|${MONTH}[a-z]*) )\\d\\d(?= (?:on )?${DAY_WORD})`,
    // release 3.12 on monday
    `(?<!\\b(?:at|from) |[\\d.:-] ?)\\d{1,2}\\.[01][1-46-9](?=,? (?:on )?${DAY_WORD})`,
    "\\bweekdays?\\b", // standup every weekday
    "\\b\\d+ (?!(?:at|on|in|to|from) )[a-z]+ (?:street|road|lane|avenue)\\b", // meet Ana at 10 Baker Street
    '(?<!\\S)(?:"[^"]{1,99}"|[“„][^”]{1,99}”)', // read "The Day After Tomorrow"
    "\\b(?:at|from) \\d+(?: to \\d+)? (?=(?!\\w+day)[a-z]{2,}[^\\Wius]s\\b)", // look at 3 offers
    `(?<!\\b(?:day|week|month|year)s? )\\bfrom(?= \\d+ (?:to \\d+ )?${MONTH})`, // a month, no hour
    "\\b[a-z]+['’]s\\b", // today's notes
    // movie night friday, parents evening 10 march
    `\\b(?:(?<!day )(?:morning|afternoon|evening|night)|(?<!\\bat )\\d+-\\d+)(?= (?:${DAY_WORD}|\\d\\d? ${MONTH}))`,
    "(?![a-z])\\p{L}", // według, which begins with "wed"
  ].join("|"),
  "giu",
);

/** between 2 and 4pm, between 8 and 12 tomorrow, friday between 8 and 12 */
const BETWEEN_HOURS = new RegExp(
  `(?<=\\bbetween \\d\\d?(?::\\d\\d)?(?: ?[ap]m)? )and(?= \\d\\d?(?::\\d\\d| ?[ap]m\\b|,? (?:on )?(?:(?:this |next )?${DAY_WORD}|\\d\\d? ${MONTH}|\\d\\d?/\\d)))|(?<=\\b${DAY_WORD}(?:[a-z]*day)? between \\d\\d? )and(?= \\d\\d?(?!\\d| people))`,
  "gi",
);
/** Of "at 10 march 20" it takes the 10th. */
const HOUR_THEN_MONTH = new RegExp(`(?<=\\bat (?:1?\\d|2[0-3])) (?=${MONTH}[a-z]* \\d\\d?(?![\\d:.]))`, "gi");
/** In "8 mon" it reads eight months. */
const HOUR_THEN_MONDAY = /(?<=\d)(?<!\b(?:in|within|for|next|last|past) \d+) (?=mon\b)/gi;

/** Of "12 march 17.30" it takes the 17 for a year, of "17.30 march 12" the 30 for a day. */
const MONTHS_TIME = new RegExp(
  `(?:(?<=${DAY_OF_MONTH})|(?<![\\d.:])(?=\\d+\\.\\d\\d ${MONTH}[a-z]* \\d))(?:[01]?\\d|2[0-3])\\.[0-5]\\d(?!\\.?\\d)`,
  "gi",
);

const PAST = /^(?:last|past)\b/i;
/** To the parser these are some day within them. */
const PERIOD = /^this (?:week|month|quarter|year)\b/i;
const COUNTED_FROM = /\b(?:in|within|next|later|from|(?:after|before)(?=\s))\b|\+/i;

/**
 * The dates that an English text names in words or figures, taken forward from `now`. People type local times: only
 * where `mayNameZones` does the "EST" of "10:00 EST" count.
 */
export function datesIn(text: string, now: Date, mayNameZones = false): FoundDate[] {
  const readable = text
    .replace(/\b(tue|wed|(?:mon|tues|wednes|thurs|fri|satur|sun)day)s\b/gi, "$1.")
    .replace(BETWEEN_HOURS, "to ")
    .replace(HOUR_THEN_MONTH, ",")
    .replace(MISREAD, (misread) => "_".repeat(misread.length))
    .replace(HOUR_THEN_MONDAY, ",")
    .replace(MONTHS_TIME, (time) => time.replace(".", ":"))
    .replace(/(?<=\d)–(?=\d)/g, "-");
  const read = (from: Date, forwardDate = true) =>
    (mayNameZones ? zonedParser : parser).parse(readable, from, { forwardDate });
  // To the parser a day is over at noon: read from midnight on, today's weekday and date still mean today.
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate());
  const dates = read(midnight);
  // Once for all of them: a pasted page may hold hundreds.
  const past = dates.some(({ text }) => PAST.test(text)) ? read(now, false) : [];
  const hours = dates.some(({ start }) => start.isCertain("hour")) ? read(now) : [];
  return dates
    .map((found) => {
      // The parser reads " noon", and ", friday" behind "etc.".
      const { length } = found.text.replace(/^[\s,]+/, "");
      const index = found.index + found.text.length - length;
      const hasHour = found.start.isCertain("hour");
      // Gym at 7 on mondays
      const isPlural = hasHour && /^s\b/i.test(text.slice(index + length));
      const words = text.slice(index, index + length + Number(isPlural));
      const isPast = PAST.test(words);
      const again = isPast ? past : hasHour ? hours : [];
      const { start, end } = again.find((other) => other.index === found.index) ?? found;
      const hasDay = (["day", "weekday", "month", "year"] as const).some((part) => start.isCertain(part));
      const isRelative = found.tags().has("result/relativeDate");
      // upgrade to 20.11.15
      const isVersion = /^\d+\.\d+\.\d\d$/.test(words) && start.get("year")! < now.getFullYear() - 1;
      const isMention =
        isPast ||
        isVersion ||
        (isRelative ? !COUNTED_FROM.test(words) : !hasHour && !hasDay && !/^this\b/i.test(words));
      return {
        index,
        text: words,
        at:
          isMonthOf(midnight, start) && !/\bnext $/i.test(readable.slice(0, index))
            ? midnight
            : pointOf(start),
        hasHour,
        hasDay,
        minutes: hasHour && end?.isCertain("hour") ? minutesBetween(start, end) : null,
        isMention,
      };
    })
    .filter(({ text, at }) => !PERIOD.test(text) && at.getFullYear() >= 1000 && at.getFullYear() <= 9999)
    .filter(({ index, text: { length } }) => !isPartOfWord(text, index, index + length));
}

/** Who says "in march" in March doesn't mean next year's. */
function isMonthOf(day: Date, parts: ParsedComponents): boolean {
  const others = ["day", "weekday", "year", "hour"] as const;
  return parts.get("month") === day.getMonth() + 1 && !others.some((part) => parts.isCertain(part));
}

/** "From 11 to 1" takes two hours, not fourteen. */
function minutesBetween(start: ParsedComponents, end: ParsedComponents): number | null {
  const minutes = (end.date().getTime() - start.date().getTime()) / 60_000;
  const halfDay = 12 * 60;
  return (end.isCertain("meridiem") ? minutes : (minutes + 2 * halfDay) % halfDay) || null;
}

/** In a link, a file's name or "sun-dried" stands no date. */
function isPartOfWord(text: string, start: number, end: number): boolean {
  return (
    /(?:[\p{L}\p{N}_/\\]|[\p{L}\p{N}][.@-])$/u.test(text.slice(Math.max(0, start - 2), start)) ||
    /^(?:[\p{L}\p{N}_/\\]|[.@-][\p{L}\p{N}])/u.test(text.slice(end, end + 2))
  );
}

/** The parser's own point can slip to another day where summer time begins or ends. */
function pointOf(parts: ParsedComponents): Date {
  if (parts.isCertain("hour") && parts.isCertain("timezoneOffset")) return parts.date();
  const part = (name: Component) => parts.get(name) ?? 0;
  return new Date(part("year"), part("month") - 1, part("day"), part("hour"), part("minute"));
}
