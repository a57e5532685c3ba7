/*
 * Pins down how dates and times are read, counted and written as local time. Stamps are compared
 * as text, so a shifted hour shows at once. Several cases sit on clock changes, midnight or the
 * turn of a year, where adding fixed 24-hour days would go wrong.
 */
import { expect, test } from "vitest";
import {
  addDaysStr,
  dayDiff,
  fmtSpan,
  hhmm,
  momentOf,
  mondayOf,
  parseLocal,
  parseTime,
  timeOf,
  toDateStr,
  toDateTimeStr,
  toStamp,
} from "./dates.ts";

test("texts are read as local time, without a zone", () => {
  // A zone at the end is dropped, not converted. Values beyond the calendar roll over: 30 February
  // 2026 becomes 2 March, and 24:00 the next midnight.
  const cases = {
    "2026-03-05": "2026-03-05T00:00:00",
    "2026-03-05T": "2026-03-05T00:00:00",
    "2026-03-05T14": "2026-03-05T14:00:00",
    "2026-03-05T14:30:45.5": "2026-03-05T14:30:45",
    "2026-03-05T14:30:00Z": "2026-03-05T14:30:00",
    "2026-03-05T14:30:00+01:00": "2026-03-05T14:30:00",
    "2026-02-30": "2026-03-02T00:00:00",
    "2026-12-31T24:00": "2027-01-01T00:00:00",
  };
  for (const [text, stamp] of Object.entries(cases)) expect(toStamp(parseLocal(text)), text).toBe(stamp);
  expect(toDateTimeStr(parseLocal("2026-03-05T14:30:59"))).toBe("2026-03-05T14:30");
  expect([timeOf("2026-03-05T14:30:59"), timeOf("2026-03-05"), timeOf(null)]).toEqual(["14:30", null, null]);
});

test("days are calendar days, also where summer time starts and ends", () => {
  expect(dayDiff("2026-03-28", "2026-03-30")).toBe(2);
  // Just over a day lies between these moments, yet two midnights are crossed, so the answer is
  // -2.
  expect(dayDiff("2026-10-26T00:00", "2026-10-24T23:59")).toBe(-2);
  expect(dayDiff("2026-03-05T23:59", "2026-03-06T00:01")).toBe(1);
  expect(addDaysStr("2026-03-28", 2)).toBe("2026-03-30");
  expect(addDaysStr("2026-10-24", 2)).toBe("2026-10-26");
  // The time of day is dropped from the result.
  expect(addDaysStr("2026-01-31T10:00", -31)).toBe("2025-12-31");
  // 29 March 2026 is a Sunday, which belongs to the week begun six days earlier. A Monday stays
  // where it is.
  expect(toStamp(mondayOf(parseLocal("2026-03-29T15:00")))).toBe("2026-03-23T00:00:00");
  expect(toDateStr(mondayOf(parseLocal("2026-03-02T15:00")))).toBe("2026-03-02");
});

test("a stamp of the hour that comes twice is the one nearer to now", () => {
  const utc = (time: string) => Date.parse(`2026-10-25T${time}Z`);
  // The expected values need a local zone that goes from UTC+2 to UTC+1 that night, so 02:30
  // happens at both 00:30 and 01:30 UTC.
  const moment = (time: string, now: string) => new Date(momentOf(`2026-10-25T${time}`, utc(now)));
  expect(moment("02:30", "00:31")).toEqual(new Date(utc("00:30")));
  expect(moment("02:30", "01:31")).toEqual(new Date(utc("01:30")));
  // 02:50 is either 00:50 or 01:50 UTC. From 01:10 these are 20 and 40 minutes away, so the
  // earlier one wins.
  expect(moment("02:50", "01:10")).toEqual(new Date(utc("00:50")));
  // 03:00 comes once, so a distant `now` changes nothing.
  expect(moment("03:00", "05:00")).toEqual(new Date(utc("02:00")));
});

test("a typed time of day is read in its usual forms", () => {
  // Minutes need two digits, so "7.5" is refused, as is "14h" with none. With am or pm the hour
  // must be 1 to 12, which rules out "13 pm" and "0 am".
  const cases: Record<string, string | null> = {
    "9": "09:00",
    "930": "09:30",
    "0930": "09:30",
    "14.30": "14:30",
    "14h30": "14:30",
    " 9 P.M. ": "21:00",
    "9p": "21:00",
    "12am": "00:00",
    "12 pm": "12:00",
    "1:05 p.m": "13:05",
    "14h": null,
    "7.5": null,
    "24": null,
    "12:60": null,
    "13 pm": null,
    "0 am": null,
    "9 pmx": null,
    "": null,
  };
  for (const [typed, time] of Object.entries(cases)) expect(parseTime(typed), typed).toBe(time);
  // Minutes past midnight don't wrap: 1500 stays "25:00".
  expect([0, 1439, 1440, 1500].map(hhmm)).toEqual(["00:00", "23:59", "24:00", "25:00"]);
});

test("a length of time rounds to the unit that people would say", () => {
  // Rounding comes before the choice of unit: 59,500 ms is 60 seconds and so "1 min". 5,430,000 ms
  // is 90.5 minutes, rounded up to 91.
  const cases = {
    0: "1 s",
    59499: "59 s",
    59500: "1 min",
    2700000: "45 min",
    3600000: "1 h",
    5430000: "1 h 31 min",
  };
  for (const [ms, words] of Object.entries(cases)) expect(fmtSpan(Number(ms))).toBe(words);
});
