import type {
  Component,
  ParsedComponents,
  ParsedResult,
  Parser,
  ParsingComponents,
  Refiner,
} from "chrono-node";
import { Chrono, casual } from "chrono-node/en";
import { addDaysStr, toDateStr, toDateTimeStr } from "../dates.ts";
import {
  dayAndMonth,
  daysAfter,
  dottedDates,
  monthAndDay,
  nthDays,
  otherDays,
  weekAfterDays,
  weekdaysAway,
} from "./days.ts";
import { hours, spokenHours } from "./hours.ts";
import { DAY } from "./words.ts";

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
  /** Whether they name no day but a weekday, which comes again. */
  isWeekday: boolean;
  /** The day that they name, or the first and the last: "3-7 august", "mon-fri 9:15", but not "8pm to midnight". */
  days: { at: Date; isWeekday: boolean }[];
  /** From its hour to the one it ends at: "10:00-11:30", "from 11 to 1". */
  minutes: number | null;
  /** Whether a sentence rather speaks of a time than sets one: "plan the week", "5 min break", "last friday". */
  isMention: boolean;
};

const namesIn = (line: string, parsers: Parser[], refiners: Refiner[] = []) =>
  new Chrono({ parsers, refiners })
    .parse(line)
    .map(({ text }) => text)
    .join();
// The parser's own steps are told by what they do: their places can shift with an update, and in the browser their
// classes have other names.
const changes = (line: string) => (step: Refiner) =>
  namesIn(line, casual.parsers, [step]) !== namesIn(line, casual.parsers);

/** Friday to monday. Of "12 march - thursday" the parser's own step makes last year's 12 March. */
const dayRanges: Refiner = {
  refine({ text }, results) {
    const ranges: typeof results = [];
    for (const next of results) {
      const first = ranges.at(-1);
      const between = first ? text.slice(first.index + first.text.length, next.index) : "";
      const isRange = /^ ?(?:to|till|until|through|-) ?$/i.test(between);
      if (first && isRange && isDay(first.start) && !first.end && isDay(next.start)) {
        first.text += between + next.text;
        const isOneSpan = first.start.isCertain("hour");
        first.end = next.end ?? next.start;
        // No activity lasts from friday 18:00 to monday 9:00.
        const isTooLong = isOneSpan && !isWithinDay(first.start, first.end);
        if (isTooLong) (first.end as ParsingComponents).delete("hour");
        // Monday to friday at 9:15
        if (!isOneSpan && next.start.isCertain("hour")) copyTime(next.start, first.start);
      } else ranges.push(next);
    }
    return ranges;
  },
};
/** Not "twice a day till sunday" */
const isDay = (parts: ParsedComponents) =>
  !isRelative(parts) && (parts.isCertain("day") || parts.isCertain("weekday"));
const isWeekday = (start: ParsedComponents) => start.isCertain("weekday") && !start.isCertain("day");
const DAY_LONG = 24 * 60;
/** Weekdays and hours come again each `cycle`: on its own, the end can be read as the one before the start. */
function minutesBetween(start: ParsedComponents, end: ParsedComponents, cycle: number): number {
  const minutes = (end.date().getTime() - start.date().getTime()) / 60_000;
  return minutes > 0 ? minutes : (minutes % cycle) + cycle;
}
/** On call sat 20:00 - sun 8:00 */
const isWithinDay = (start: ParsedComponents, end: ParsedComponents) =>
  end.isCertain("hour") && minutesBetween(start, end, 7 * DAY_LONG) <= DAY_LONG;
function copyTime(from: ParsedComponents, to: ParsedComponents) {
  for (const part of ["hour", "minute", "meridiem"] as const) {
    (to as ParsingComponents).assign(part, from.get(part) ?? 0);
  }
}
const isRelative = (parts: ParsedComponents) => parts.tags().has("result/relativeDate");
/** In 30 min */
const isCountedInHours = ({ start }: ParsedResult) => start.tags().has("result/relativeDateAndTime");

/** A month from 31 January is the end of February. The parser counts on, to 3 March. */
const monthEnds: Refiner = {
  refine({ refDate }, results) {
    for (const { start } of results) {
      const isSameDay = start.isCertain("day") || start.get("day") === refDate.getDate();
      if (!isRelative(start) || isSameDay) continue;
      const end = new Date(start.get("year")!, start.get("month")! - 1, 0);
      start.assign("month", end.getMonth() + 1).imply("day", end.getDate());
    }
    return results;
  },
};

const parser = new Chrono({
  parsers: [
    hours,
    spokenHours,
    dayAndMonth,
    monthAndDay,
    dottedDates,
    nthDays,
    weekdaysAway,
    weekAfterDays,
    otherDays,
    // Its steps for months and hours take any number beside them: "14 february 20 people", "fix issue 12 tomorrow".
    ...casual.parsers.filter((step) => !namesIn("12 march 12 at 9", [step])),
  ],
  refiners: [
    // In "14:00 day trip" it reads "00 day".
    { refine: ({ text }, results) => results.filter(({ index }) => !/\d:$/.test(text.slice(0, index))) },
    // It drops a lone "may". Whether that is the month shows in the typed text, which may be Polish.
    ...casual.refiners.filter((step) => !changes("you may call")(step) && !changes("friday to monday")(step)),
    dayRanges,
    monthEnds,
  ],
});
const withZones = parser.refiners;
// It looks for a time zone behind an hour, and finds one in "10:00 CT scan" and in "19:00 +3 people".
parser.refiners = withZones.filter((step) => !changes("10:00 EST")(step) && !changes("10:00 +0300")(step));

/** Reads the day that others are counted from. */
const dayParser = parser.clone();
const COUNTED =
  /\b((?:(?:half )?an? |couple of )?(?:\w+ )?(?:minute|hour|day|week|month|year)s?) (from|after|before) (?:the )?(?=\w)/i;
// In "2 weeks from monday" it reads Monday alone, and in "2 weeks after monday" it counts from the Monday that was.
parser.parsers.push({
  pattern: () => COUNTED,
  extract(context, match) {
    const [words, length, direction] = match;
    // "Holiday for 2 weeks from monday" and "pills every 2 days from monday" begin on Monday, and "Gran day after
    // tomorrow" has no "an day".
    if (/(?:\w|\b(?:for|every|co) (?:\w+ )?)$/i.test(context.text.slice(0, match.index))) return null;
    const start = match.index! + words.length;
    const [from] = dayParser.parse(context.text.slice(start, start + 40), context.refDate, context.option);
    if (from?.index !== 0 || from.end) return null;
    const there = /before/i.test(direction!) ? "before" : "later";
    const countFrom = (day: Date) => dayParser.parse(`${length} ${there}`, day)[0];
    const day = pointOf(from.start);
    let counted = countFrom(day);
    if (counted?.index !== 0) return null;
    // Typed on Friday, "a day before friday" is next Thursday.
    if (counted.date() < context.refDate && isWeekday(from.start)) {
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

/** Where summer time begins the parser skips the missing hour twice. From here it counts minutes and hours right. */
const ORDINARY_DAY = new Date(2000, 0, 1);

const PAST = /^(?:last|past)\b/i;
/** To the parser these are some day within them. */
const PERIOD = /^(?:this (?:week|month|quarter|year)\b|the day$)/i;
const COUNTED_FROM = /\b(?:in|within|next|later|from|(?:after|before)(?=\s))\b|\+/i;

/**
 * The dates that an English text names in words or figures, taken forward from `now`. People type local times: only
 * where `mayNameZones` does the "EST" of "10:00 EST" count.
 */
export function datesIn(text: string, now: Date, mayNameZones = false): FoundDate[] {
  // What is put in the place of something has its length: the dates keep their places.
  const readable = text
    // It knows no "mondays".
    .replace(/\b(tue|wed|(?:mon|tues|wednes|thurs|fri|satur|sun)day)s\b/gi, "$1.")
    // Lunch noon to 3, party 8pm till midnight
    .replace(/\b12 noon\b/gi, "12:00pm")
    .replace(/\bnoon\b/gi, "12pm")
    .replace(/\bmidnight\b/gi, "12:00 am")
    // Według begins with "wed".
    .replace(/(?![a-z])\p{L}/giu, "_")
    // Lunch 12.30. Other figures with a full stop are rather prices and versions.
    .replace(/(?<![\w.,:+-])([7-9]|1\d|2[0-3])\.(?=(?:00|15|30|45)(?![\w.]))/g, "$1:")
    // In "8 mon" it reads eight months.
    .replace(/(?<=\d) (?=mon\b)/gi, ",")
    .replace(/(?<=\d)–(?=\d)/g, "-");
  const read = (from: Date, forwardDate = true) =>
    (mayNameZones ? zonedParser : parser).parse(readable, from, { forwardDate });
  // To the parser a day is over at noon: read from midnight on, today's weekday and date still mean today.
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate());
  const dates = read(midnight);
  // Once for all of them: a pasted page may hold hundreds.
  const past = dates.some(({ text }) => PAST.test(text)) ? read(now, false) : [];
  const fromNow = dates.some(({ start }) => start.isCertain("hour")) ? read(now) : [];
  const counted = dates.some(isCountedInHours) ? read(ORDINARY_DAY) : [];
  return dates
    .map((found) => {
      const { index, words } = placeOf(found, text);
      const hasHour = found.start.isCertain("hour");
      const isPast = PAST.test(words);
      // On a Friday "friday at midnight" isn't over.
      const isAhead = isDay(found.start) && NEXT_DAY.test(words);
      const again = isPast ? past : hasHour && !isAhead ? fromNow : [];
      const { start, end } = again.find((other) => other.index === found.index) ?? found;
      const later = isCountedInHours(found) && counted.find((other) => other.index === found.index);
      const hasDay = (["day", "weekday", "month", "year"] as const).some((part) => start.isCertain(part));
      const lastsDays = end && isDay(end) && !(hasHour && isWithinDay(start, end));
      // Find the march 2020 dataset
      const isBygone = start.isCertain("year") && start.get("year")! < now.getFullYear();
      const isMention =
        isPast ||
        isBygone ||
        (isRelative(start) ? !COUNTED_FROM.test(words) : !hasHour && !hasDay && !/^this\b/i.test(words));
      return {
        index,
        text: words,
        at: later
          ? new Date(now.getTime() + later.date().getTime() - ORDINARY_DAY.getTime())
          : pointOf(start),
        hasHour,
        hasDay,
        isWeekday: isWeekday(start),
        days: (hasDay ? [start, lastsDays ? end : []].flat() : []).map((parts) => ({
          at: pointOf(parts),
          isWeekday: isWeekday(parts),
        })),
        minutes:
          hasHour && end?.isCertain("hour") ? minutesBetween(start, end, DAY_LONG) % DAY_LONG || null : null,
        isMention,
      };
    })
    .filter(({ text, at }) => !PERIOD.test(text) && at.getFullYear() >= 1000 && at.getFullYear() <= 9999)
    .filter(({ index, text: { length } }) => !isPartOfWord(text, index, index + length));
}

/** Small hours behind these belong to the day after the one that is named. */
const NEXT_DAY = /midnight|p[óo][łl]noc| night|24[:.]00|(?:at|by|before|until|till|o|przed) 24\b/i;

/** The date that a day makes, or with an hour the date-time. They may stand apart. */
export function dateOf(day: FoundDate, hour: FoundDate | undefined, now: Date): string {
  const date = toDateStr(day.at);
  if (!hour) return date;
  const time = toDateTimeStr(hour.at).slice(10);
  const isOver = date === toDateStr(now) && date + time < toDateTimeStr(now);
  // Typed on a Friday at noon, "friday standup at 9:30" is on the next one.
  const weekday = isOver && day.isWeekday ? 7 : 0;
  return addDaysStr(date, isOfNextDay(day, hour, isOver) ? 1 : weekday) + time;
}

/** "Friday at midnight" and "friday night at 1" are on Saturday. Said at midnight, "tonight at 1" is on the same day. */
function isOfNextDay(day: FoundDate, hour: FoundDate, isOver: boolean): boolean {
  if (!day.hasDay || hour.at.getHours() > 5) return false;
  const words = `${day.text} ${hour.text}`;
  return NEXT_DAY.test(words) || (isOver && /tonight|nocy/i.test(words));
}

const ENDS_IN_DAY = new RegExp(`${DAY}$`, "i");

/** The parser reads " noon" and "friday)", and leaves out the "s" of "on mondays" and the evening behind "at 7 tomorrow". */
function placeOf({ index, text: read, start }: ParsedResult, text: string) {
  const found = read.replace(/[\s,)]+$/, "");
  const words = found.replace(/^[\s,(]+/, "");
  const from = index + found.length - words.length;
  const after = text.slice(from + words.length);
  // Gym on mondays, choir fridays, but not "saturdays party"
  const plural = start.isCertain("hour") || /^on /i.test(words) ? /^s\b/i : /^s\b(?! (?!and )\p{L})/iu;
  const half = ENDS_IN_DAY.test(words)
    ? /^ (?:in the )?(?:morning|afternoon|evening|night)\b/i
    : /^ in the (?:morning|afternoon|evening)\b/i;
  const [ending = ""] = plural.exec(after) ?? half.exec(after) ?? [];
  return { index: from, words: text.slice(from, from + words.length + ending.length) };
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
