import { ANY_MONTH, WORD_END } from "./words.ts";

const { raw } = String;

// A typed line can repeat each week. Other repeats stay in its title, with the day and the hour beside them.

export const WEEKLY = new RegExp(
  raw`(?<!\S)(?:every week|weekly|each week|co tydzień|co tydzien)${WORD_END}`,
  "giu",
);

/** The days of "every tuesday" and "we wtorki". */
export const EVERY_WEEK =
  /(?:mon|tues|wednes|thurs|fri|satur|sun)days|^(?:(?:every|each|co|(?:we? )?ka[żz]d\p{L}+) |(?:we? )?(?:poniedzia[łl]k|wtork|czwartk|pi[ąa]tk)i|we? (?:[śs]rod|sobot)y)/iu;

const PERIODS = [
  "(?:minute|hour|day|morning|afternoon|evening|night|week(?:day|end)?|fortnight|month|quarter|year)s?",
  raw`minut\p{L}*|godzin\p{L}*|dzie[ńn]|dni[ae]?|ran[oa]|wiecz[oó]r|noc|weekend|tygodni\p{L}*|miesi[ąa]c\p{L}*|kwarta[łl]|roku?|lata?`,
].join("|");
const OTHER_REPEAT = new RegExp(
  raw`(?<![\p{L}\p{N}])(?:${[
    // Every other day, każdego miesiąca, co 2 tygodnie, every 15th
    raw`(?:every|each|co|ka[żz]d\p{L}+) (?:(?!next|this)[\p{L}\d]+ )?(?:${PERIODS}|${ANY_MONTH}|\d+th)`,
    "(?:on |at )?week(?:day|night|end)s|daily|(?:bi-?|semi-?)?(?:weekly|monthly)|quarterly|yearly|annually|fortnightly",
    raw`codziennie|co(?:tygodniowo|miesi[ęe]cznie|rocznie)|(?:w )?(?:weekendy|dni (?:robocze|powszednie))`,
  ].join("|")})${WORD_END}`,
  "giu",
);

/** Whether a piece of the line stands in or beside a repeat that can't be stored. */
export const isPartOfRepeat = (line: string, { index, text }: { index: number; text: string }) =>
  [...line.matchAll(OTHER_REPEAT)].some(
    (repeat) => repeat.index <= index + text.length + 1 && index <= repeat.index + repeat[0].length + 1,
  );
