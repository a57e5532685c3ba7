import type { Component, ParsedComponents } from "chrono-node";
import { casual } from "chrono-node/en";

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
  /** From its hour to the one it ends at: "10:00-11:30". */
  minutes: number | null;
  /** Whether a sentence rather speaks of a time than sets one: "plan the week", "5 min break", "last friday". */
  isMention: boolean;
};

const parser = casual.clone();
// The last step drops a lone "may". Whether it's the month shows in the typed text, which may be Polish.
parser.refiners.pop();
// It reads these words only after "the", and else takes them for tomorrow.
parser.parsers.push({
  pattern: () => /\b(?:the )?day after tomorrow\b/i,
  extract({ refDate }) {
    const day = new Date(refDate.getFullYear(), refDate.getMonth(), refDate.getDate() + 2);
    return { year: day.getFullYear(), month: day.getMonth() + 1, day: day.getDate() };
  },
});

/** What the parser takes for a date or a time zone, or lets spoil the date beside it. */
const MISREAD = new RegExp(
  [
    "\\d[\\d.,]*\\s?(?:[%€$]|(?:zł|pln|eur|usd|kg|km|cm|mb|gb|px)(?!\\p{L}))", // raise it at 20%
    "24/7",
    '(?<!\\S)(?:"[^"]{1,99}"|[“„][^”]{1,99}”)', // read "The Day After Tomorrow"
    "\\bat \\d+ (?=[a-z]+s\\b)", // look at 3 offers
    "\\bfrom(?= \\d+ (?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec))", // a month, no hour
    "\\b[a-z]+['’]s\\b", // today's notes
    "\\b(?:morning|afternoon|evening|night)(?= (?:mon|tue|wed|thu|fri|sat|sun|today|tomorrow))", // movie night friday
    "\\b(?:art|bot|cast|cat|east|eat|get|gilt|hat|hay|lint|mart|nut|pet|ret|vet|wat|west|wet|wit)\\b", // at 12 eat
    "(?![a-z])\\p{L}", // według, which begins with "wed"
  ].join("|"),
  "giu",
);

const PAST = /^(?:last|past)\b/i;
/** To the parser these are some day within them. */
const PERIOD = /^this (?:week|month|quarter|year)\b/i;
const COUNTED_FROM = /\b(?:in|within|next|after|later|from|before(?=\s))\b|\+/i;

/** The dates that an English text names in words or figures, taken forward from `now`. */
export function datesIn(text: string, now: Date): FoundDate[] {
  const readable = text.replace(MISREAD, (misread) => "_".repeat(misread.length));
  const read = (from: Date, forwardDate = true) => parser.parse(readable, from, { forwardDate });
  // To the parser a day is over at noon: read from midnight on, today's weekday and date still mean today.
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate());
  const dates = read(now);
  // Once for all of them: a pasted page may hold hundreds.
  const past = dates.some(({ text }) => PAST.test(text)) ? read(now, false) : [];
  const days = dates.some(({ start }) => !start.isCertain("hour")) ? read(midnight) : [];
  return dates
    .map((found) => {
      const { index, text, start, end } = found;
      const hasHour = start.isCertain("hour");
      const hasDay = (["day", "weekday", "month", "year"] as const).some((part) => start.isCertain(part));
      const isPast = PAST.test(text);
      const again = isPast ? past : hasHour ? [] : days;
      const { start: day } = again.find((other) => other.index === index) ?? found;
      const lasts = hasHour && end?.isCertain("hour") ? end.date().getTime() - start.date().getTime() : 0;
      const isRelative = found.tags().has("result/relativeDate");
      const isMention =
        isPast || (isRelative ? !COUNTED_FROM.test(text) : !hasHour && !hasDay && !/^this\b/i.test(text));
      return { index, text, at: pointOf(day), hasHour, hasDay, minutes: lasts / 60_000 || null, isMention };
    })
    .filter(({ text, at }) => !PERIOD.test(text) && at.getFullYear() >= 1000 && at.getFullYear() <= 9999);
}

/** The parser's own point can slip to another day where summer time begins or ends. */
function pointOf(parts: ParsedComponents): Date {
  if (parts.isCertain("hour") && parts.isCertain("timezoneOffset")) return parts.date();
  const part = (name: Component) => parts.get(name) ?? 0;
  return new Date(part("year"), part("month") - 1, part("day"), part("hour"), part("minute"));
}
