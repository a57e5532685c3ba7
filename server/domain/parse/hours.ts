import type { Parser } from "chrono-node";
import { DATE, DAY, MONEY_BEFORE, MONTH, SMALL_WORD } from "./words.ts";

// The text that arrives here is English. In what was left in Polish an accented letter is an underscore.

const { raw } = String;

const HALF_DAY = 12 * 60;
const WHOLE_DAY = 2 * HALF_DAY;

/** 9pm, 9 a.m., but not the PM of "15:00 PM sync" */
const HALF = raw`(?<!(?<![:.])(?:1[3-9]|2\d)(?:[:.]\d\d)?) ?([ap])\.?m\b\.?`;
/** 9, 9:30, 9.30, 5 o'clock */
const TIME = raw`(\d{1,2})(?:[:.]([0-5]\d))?(?:${HALF}| o['’]?clock)?`;
const LEAD = raw`\b(?:at|from|by|before|after|until|till|around|about|toward|beyond|between)|@`;
/** 9-11, 9 to 11, from 9 till 11, between 9 and 11, but not "19:00 - 3 people" and "chapter 3 till 17:00" */
const TO = raw`(?:-| - (?!\d+ [a-z])| to | (?:till|until) (?<=(?:from \S+|:\d\d|[ap]m|${DAY} \d+) \w+ )|(?<=between \S+(?: [ap]m)?) and )`;
/** 12 march, but "10:30 march for climate" */
const OF_MONTH = raw`(?<![:.]\d\d|m) ${MONTH}\b(?! \d)`;
const HOURS = new RegExp(raw`(?:(${LEAD}) )?${TIME}(?:${TO}${TIME})?(?![\w/:%]|[.,-]\d|${OF_MONTH})`, "i");

const A_DATE = new RegExp(raw`\b${DATE}(?!\w)`, "i");
const DATE_BEFORE = new RegExp(raw`(?<![\w/]|\bfrom )${DATE}[.,:)]*(?: -)? $`, "i");
const DATE_AFTER = new RegExp(raw`^,? ?(?:on )?(?:the )?(?:this |next )?${DATE}(?!\w)`, "i");

/** Tonight, friday evening, in the morning: the half that an hour beside it belongs to. */
const PART_OF_DAY = raw`\b(tonight|(?:${DATE}|this|in the|every|each) (?:morning|afternoon|evening|night))\b`;
const PART_BEFORE = new RegExp(PART_OF_DAY, "i");
const BEHIND_PART = new RegExp(`${PART_OF_DAY} $`, "i");
const PART_AFTER = new RegExp(raw`^ (?:on )?${PART_OF_DAY}`, "i");

/** Wake up at 5, pobudka 5:30, wstać w sobotę o 4 */
const WAKING = new RegExp(
  raw`\b(?:wake(?: \w+)? up|get up|alarm|budzik|pobudk\w|wsta\w+)(?: (?:on )?${DATE})? $`,
  "i",
);

/** Whoever writes this goes by the 24-hour clock. */
const TO_24 = /\b(?:1[3-9]|2\d):\d\d\b/;

/** The number before these counts them: "at 3 offers", "na 12 osób", "o 10 błędach", "po 20 złotych". */
const THINGS = raw`people|os|osoby|miejsc|nocy|dni|stron|lat|sztuk|szt|rozmiary|\w+(?:_w|_b|[ay]ch)`;
const SEVERAL = new RegExp(raw`^ (?:${THINGS}|(?!\w+day)[a-z]{2,}[^\Wius]s)\b`, "i");
/** A small number counts any noun: "po 2 ciastka". */
const NOUN = new RegExp(raw`^ (?!(?:${SMALL_WORD})\b)[a-z]`, "i");

const MONEY = new RegExp(`${MONEY_BEFORE}$`, "iu");

/** Beside one of these a doubtful number is none: "a table for 6 friday 19:30". */
const SURE_HOUR = /\d:\d\d|\d ?[ap]m\b|\bat \d/i;

/** Letters on either side of a number that tell what it is. A pasted page may hold hundreds of numbers. */
const NEAR = 80;

/** Reads hours in the place of the parser's own step, to which "fix issue 12 tomorrow" names one. */
export const hours: Parser = {
  pattern: () => HOURS,
  extract(context, match) {
    const [text, lead, hour, minute, half, toHour, toMinute, toHalf] = match;
    const index = match.index!;
    const before = context.text.slice(Math.max(0, index - NEAR), index);
    const after = context.text.slice(index + text.length, index + text.length + NEAR);
    if (/[\w/:.,+-]$/.test(before) || !isHour(match, before, after)) return null;

    let start = minutesOf(hour, minute, half);
    const end = minutesOf(toHour, toMinute, toHalf);
    // At 24, but not "fri 24"
    const isMidnight = start === WHOLE_DAY && (minute || lead);
    if ((start >= WHOLE_DAY && !isMidnight) || end > WHOLE_DAY) return null;
    // 2-4pm
    if (toHalf && !half && start + HALF_DAY < end) start += HALF_DAY;
    // 11-1 takes two hours, 6pm-11 five, 19-7 twelve.
    const isSure = (half && toHalf) || Math.max(Number(hour), Number(toHour)) > 12;
    const length = (end - start + WHOLE_DAY) % (isSure ? WHOLE_DAY : HALF_DAY);
    const isOpen = !half && start < HALF_DAY && end <= HALF_DAY;
    // Today at 8, said at nine
    const isOver = /\btoday\b/i.test(before + after) && start < minutesOf(context.refDate.getHours());
    const part = (PART_BEFORE.exec(before) ?? PART_AFTER.exec(after))?.[1];
    // Tonight at 12, friday night at 1
    const isAfterMidnight = /night$/i.test(part ?? "") && (hour === "12" || Number(hour) < 4);
    if (isAfterMidnight) start %= HALF_DAY;
    else if (isOpen && isAfternoon(match, before, part, isOver)) start += HALF_DAY;
    const until = toHour ? partsOf(start + length) : undefined;
    return context.createParsingResult(index, text, partsOf(start), until);
  },
};

/** Whether a number is an hour shows in the words around it. */
function isHour([text, lead = "", hour, minute, , toHour]: RegExpMatchArray, before: string, after: string) {
  // 9:30, 9pm
  if (/:|m\b|clock/i.test(text.slice(lead.length))) return true;
  // Lunch 12-1: pages don't go backwards.
  if (Number(hour) > 8 && Number(toHour) < Number(hour)) return true;

  const isBehindDate = DATE_BEFORE.test(before);
  const isBeforeDate = DATE_AFTER.test(after);
  const isAt = (toHour ? /^from \d/i : /^(?:(?:at|@|around|after|before) \d|beyond 1[3-9])/i).test(text);
  // Friday at 3 kids party
  if (isBehindDate && isAt) return true;
  const counts = SEVERAL.test(after) || (!isAt && Number(hour) < 5 && NOUN.test(after));
  if (counts && !isBeforeDate && !(isBehindDate && toHour)) return false;
  if (isAt) return true;
  if (SURE_HOUR.test(`${before}_${after}`)) return false;

  const isBehindAnyDate = A_DATE.test(before);
  // Saturday workshop 9-16 at school
  if (isBehindAnyDate && /^(?:[7-9]|1[0-2])$/.test(hour!) && Number(toHour) > 12) return true;
  if (/^\s*(?:$|[,;!?)])/.test(after)) {
    const isAfternoon = Number(hour) > 12;
    // Lekcja 18-19, but not "questions 18-19"
    if (isAfternoon && Number(toHour) > Number(hour) && !/s $/i.test(before)) return true;
    // Friday babysitter 9-13, w sobotę targi od 9, w sobotę kino na 20
    const isLed = /^from$/i.test(lead) || (/^toward$/i.test(lead) && isAfternoon);
    if (isBehindAnyDate && (toHour || isLed)) return true;
    // Haircut sat 11, dinner tonight 9
    if ((isBehindDate && /^\d\d$/.test(text) && !MONEY.test(before)) || BEHIND_PART.test(before)) return true;
  }
  // By 12 tomorrow, friday 9.30, sat 8-12, but not "upgrade 14 to 16 tomorrow"
  return !!(lead || minute || toHour) && (isBehindDate || (isBeforeDate && !/ to /i.test(text)));
}

/** Whether an hour up to 12 is one of the afternoon. */
function isAfternoon(
  [, lead = "", hour = "", minute, , toHour]: RegExpMatchArray,
  before: string,
  part: string | undefined,
  isOver: boolean,
) {
  // Party sat 22:00 - sun 4:00
  if (minute && TO_24.test(before)) return false;
  // Friday evening dinner at 8, at 5 tomorrow morning
  if (part) return !/morning$/i.test(part);
  if (WAKING.test(before)) return false;
  if (isOver && !minute && (lead || toHour)) return true;
  // "At 3", "2-4", "3:15" and "by 6" mean the afternoon. Who means the night writes 03:00 or 3am.
  return !hour.startsWith("0") && Number(hour) < (!minute && /^(?:by|after)$/i.test(lead) ? 7 : 6);
}

/** Half past 12, at quarter to 5 */
export const spokenHours: Parser = {
  pattern: () => /\b(?:at )?(half|quarter) (past|to) (\d\d?)\b/i,
  extract(_, [, part = "", side = "", hour]) {
    const minutes = /half/i.test(part) ? 30 : 15;
    const at = minutesOf(hour) + (/past/i.test(side) ? minutes : -minutes);
    return partsOf(at < minutesOf(7) ? at + HALF_DAY : at);
  },
};

function minutesOf(hour: string | number = 0, minute = "0", half = ""): number {
  const minutes = Number(hour) * 60 + Number(minute);
  return half ? (minutes % HALF_DAY) + (/p/i.test(half) ? HALF_DAY : 0) : minutes;
}

function partsOf(minutes: number) {
  const hour = Math.floor(minutes / 60) % 24;
  return { hour, minute: minutes % 60, meridiem: Number(hour >= 12) };
}
