import {
  anyOf,
  BARE_TIME,
  COUNTS,
  DAY_NUMBER,
  DAY as ENGLISH_DAY,
  WEEKDAY as ENGLISH_WEEKDAY,
  GUARDED_WEEKDAYS,
  HALVES,
  HOUR_WORDS,
  inEnglish,
  LEADS,
  MISSPELT_DAYS,
  ONES,
  PERIODS,
  POLISH_DAY,
  POLISH_MONTH,
  POLISH_MONTHS,
  POLISH_WEEKDAYS,
  UNITS,
  WORD_END,
} from "./words.ts";

const { raw } = String;

/** The full stop of a word that is cut short: "za 2 tyg. o 10". */
const STOP = raw`(?:(?<=min|godz|tyg|tydz|mies|po[łl]|wiecz)\.)?`;
const DATE_WORD = `(?:${POLISH_DAY}|${anyOf(POLISH_MONTHS)})`;
const WEEKDAY = raw`(?:we? )?(?:${anyOf(POLISH_WEEKDAYS, GUARDED_WEEKDAYS)}|${ENGLISH_WEEKDAY})\.?`;
const DAY = `(?:${WEEKDAY}|${POLISH_DAY}|${ENGLISH_DAY})`;
const WEEKDAY_BEHIND = raw`(?:,? ${WEEKDAY}${WORD_END}| \(${WEEKDAY}\))?`;

/** 27.03 */
const DAY_AND_MONTH = raw`\d{1,2}\.(?:0[1-9]|1[0-2])(?!\.?\d| ?[-–]\d)(?:\.(?=,?\s|$))?`;
/** Beside a day 18.05 and 18.10 are rather hours. */
const MAYBE_HOUR = raw`(?:1?\d|2[0-3])\.(?:05|10)(?!\.?\d)`;
/** 15-go, 5-ego */
const NTH = "-?(?:e|te)?go";
const YEAR_END = raw` ?r(?:\.|oku)?`;
const YEAR = raw` \d{4}(?:${YEAR_END})?(?! (?:zł|pln))`;

/** Siódmej, dwudziestej pierwszej */
const HOUR_WORD = `(?:dwudziest(?:ej|ą|a) )?(?:${anyOf(HOUR_WORDS)})`;
const TIME = raw`(?:(?:[01]?\d|2[0-4])(?:[:.,][0-5]\d)?(?!\d)|${HOUR_WORD})`;
/** 17-tej, 17-tą, 9ej */
const NTH_HOUR = "-?(?:(?:t|st|sz|gi|ci)?ej|t[ąa])";
const LEAD = raw`(?:${anyOf(LEADS)})\.?`;
const AT = raw`(?:o |g\. ?|g (?=\d\d?:)|(?:[ow] |${LEAD} )?godz(?:\. ?| |in\p{L}+ ))`;
/** Of the day. */
const HALF = `(?:po |w |z |nad |przed )?(?:${anyOf(HALVES)})${STOP}`;

const PERIOD = `(?:${anyOf(PERIODS)})${STOP}`;

/** What is paid or told "za miesiąc" is for that month, not in a month. */
const NOT_FOR = raw`(?<!(?:płac|płat|cen|stawk|faktur|rachun|czynsz|abonament|składk|raport|rozlicz)\p{L}* )`;

/** Whoever writes this goes by the 24-hour clock: 5:15 is early in the morning. */
const ANY_POLISH = raw`(?:[ąćęłńóśźż]|(?<!\p{L})(?:${DATE_WORD}|dla|na|od|po|przed|ze?)${WORD_END})`;

/** Polish phrases and how English says them. Of two that fit the first is taken. Looking back is slow, so it comes second. */
const PHRASES: [polish: string, english: (phrase: string) => string][] = [
  // Za 2 tygodnie, za miesiąc
  [raw`za (?:\d+(?:[.,]5)? ?|(?:${anyOf(COUNTS)}) )(?:${anyOf(UNITS)})${STOP}`, inSoMany],
  [
    raw`(?=za )${NOT_FOR}za (?:${anyOf(ONES)})${STOP}(?! (?:\d+(?![\d:])|${DATE_WORD}))`,
    (phrase) => inEnglish(lastWord(phrase), ONES),
  ],

  // 7 stycznia 2027 r. (czwartek), w piątek 8-go, 15.04.2026 r.
  [
    raw`(?<!\d:)\d{1,2}(?:\.|(?:\.|${NTH})? )${POLISH_MONTH}(?:(?<= \p{L}{3})\.)?(?:${YEAR})?${WEEKDAY_BEHIND}`,
    dayOfMonth,
  ],
  [
    `(?:${WEEKDAY},? )?${DAY_NUMBER}(?:${NTH}${WEEKDAY_BEHIND}|(?= ka[żz]dego miesi[ąa]ca))`,
    (phrase) => `on the ${clock(phrase)}th of the month`,
  ],
  [raw`\d{1,2}\.\d{1,2}\.(?:\d\d){1,2}${YEAR_END}`, (phrase) => phrase.replace(/ ?r.*/i, "")],
  // 1-7.02, od 12 do 15.04, 10.08 - 20.08
  [raw`(?<![.:])\d{1,2}(?:\.\d\d)?\.?(?: ?[-–] ?|(?<=(?<!\p{L})od \S+) do )${DAY_AND_MONTH}`, daysToDay],
  // Pt 18.05, 18.10 jutro, autobus 7.10
  [
    `(?=\\d)(?<=(?:${DAY}|${DAY_AND_MONTH}|poci[ąa]g|train|bus),? )${MAYBE_HOUR}|${MAYBE_HOUR}(?=,? ${DAY}${WORD_END})`,
    clock,
  ],
  // 27.03, w piątek 15.01, 15.01 (pt), pt (15.01), 8.1. 9:00
  [
    raw`(?:${WEEKDAY},? (?!${MAYBE_HOUR}))?(?<!\bat )${DAY_AND_MONTH}${WEEKDAY_BEHIND}|${WEEKDAY} \(${DAY_AND_MONTH}\)`,
    monthFirst,
  ],
  [raw`\d{1,2}\.[1-9](?:\.?,?(?= (?:o|godz\.?) \d)|\.,?(?= \d{1,2}[:.]\d))`, monthFirst],

  // W każdą środę, w ten piątek, we wtorki, w maju, sr. 9.30
  [raw`(?:(?:we? )?(?:ka[żz]d\p{L}+ )?|we? (?:ten|t[eęaąo]|najbli[żz]sz\p{L}+) )${DATE_WORD}`, lastInEnglish],
  [`we? (?:${anyOf(GUARDED_WEEKDAYS)})`, lastInEnglish],
  // Pon, sr, pt
  [`(?=${anyOf(GUARDED_WEEKDAYS)})(?<=${WEEKDAY}(?:,| i| /)? )(?:${anyOf(GUARDED_WEEKDAYS)})`, lastInEnglish],
  // Wtorki i czwartki 18:30
  [
    raw`(?:${anyOf(GUARDED_WEEKDAYS)})(?=(?:(?:,| i| /)? ${WEEKDAY})*\.?,? (?:${AT}\d|\d{1,2}(?:[:.-]\d|$)))`,
    lastInEnglish,
  ],
  // W przyszłym tygodniu, nast. piątek, do końca marca
  [
    raw`(?:we? )?(?:(?:nast[ęe]pn|przysz[łl])(?:ego|ej|ym|y|a|ą)|nast\.?) (?:${PERIOD}|${DATE_WORD})`,
    (phrase) => `next ${lastInEnglish(phrase)}`,
  ],
  [raw`ko(?:niec|[ńn]ca) (?:${PERIOD}|${DATE_WORD})`, (phrase) => `end of ${lastInEnglish(phrase)}`],

  // Od 7 do 9 rano, 6-8 wieczorem
  [
    `(?:(?:od|mi[ęe]dzy) )?${TIME}(?:-| do | a )${TIME} ${HALF}`,
    (phrase) => {
      const [, first = "", last = ""] = /^(.+?)(?:-| do | a )(.+)$/i.exec(phrase)!;
      return `from ${clock(first)} to ${atTime(last).slice("at ".length)}`;
    },
  ],
  // O 8 wieczorem, na 7 rano, wieczorem o 8, o godz. 9.15, po 17-tej
  [`(?:${AT}|${LEAD} )?(?<!po )${TIME}(?:${NTH_HOUR})? ${HALF}`, atTime],
  [`${HALF} (?:${AT}|${LEAD} )${TIME}(?:${NTH_HOUR})?`, atTime],
  [`${AT}${TIME}(?:${NTH_HOUR})?|(?:${LEAD} |(?<=${DATE_WORD},? ))${TIME}${NTH_HOUR}`, atTime],
  // Gramy od 17, dzwonić po 11, but not "3 serie po 12"
  [raw`(?:od (?:1[3-9]|2[0-3])|(?<!\d.*)po (?:9|1\d))(?=\s*$)`, atTime],
  // W południe, w sobotę wieczorem, o wpół do dwunastej
  ["w po[łl]udnie", () => "at noon"],
  ["(?:o|do) p[óo][łl]nocy", (phrase) => `${/^d/i.test(phrase) ? "till" : "at"} midnight`],
  [
    `(?=${HALF})(?<=${DATE_WORD},? )${HALF}`,
    (half) => ({ am: "morning", pm: "evening" })[inEnglish(lastWord(half), HALVES)] ?? "night",
  ],
  [`(?:o )?wp[óo][łl] do ${TIME}`, (phrase) => `at half past ${Number(clock(phrase)) - 1 || 12}`],
  [`(?:o )?kwadrans po ${TIME}`, (phrase) => `at quarter past ${clock(phrase)}`],
  // Między 14 a 16, między 8-10
  [
    `mi[ęe]dzy ${TIME}(?: a |-)${TIME}`,
    (phrase) => `between ${phrase.split(/ a |-/).map(clock).join(" and ")}`,
  ],
  // Do 12 w piątek, na dziewiątą, od czwartku do soboty. A table "na 4" is for four.
  [
    raw`(?!na [1-5](?![\d:.-]))${LEAD}(?= (?:\d|${HOUR_WORD}${WORD_END}))|(?:od|do)(?= ${DATE_WORD}${WORD_END})`,
    (phrase) => inEnglish(lastWord(phrase), LEADS),
  ],
  [`(?=${HOUR_WORD})(?<=${LEAD} )${HOUR_WORD}`, clock],
  // Jutro budzik 5:15
  [raw`[1-5][:.][0-5]\d(?:(?=.*${ANY_POLISH})|(?<=${ANY_POLISH}.*))`, (time) => `0${time}`],
  // Jutro 14 odebrać Leona: a number counts no verb, but "10 zdjęć" are photos.
  [
    raw`(?:[7-9]|1\d|2[0-3])(?= (?:\p{L}+(?<!ę)ć|\p{L}{3,}[aiy]c)${WORD_END})(?<=${DATE_WORD},? \d+)`,
    (hour) => `at ${hour}`,
  ],

  [raw`(?<=\bin \d+ )wks?`, () => "weeks"],
  // Satuday, w czwratek, 730pm, 7a-7p. A Polish class is called "7a".
  [`(?:we? )?(?:${anyOf(MISSPELT_DAYS)})`, (phrase) => inEnglish(phrase.split(" ").at(-1), MISSPELT_DAYS)],
  [BARE_TIME, (time) => time.replace(/(?=\d\d(?!\d))/g, ":")],
  [raw`\d\d?(?:[ap]-\d\d?p|p-\d\d?a)`, (hours) => hours.replace(/[ap]/gi, "$&m")],
];

const POLISH_PHRASE = new RegExp(
  raw`(?<![\p{L}\d])(?:${PHRASES.map(([polish]) => `(${polish})`).join("|")})(?![\p{L}\d])`,
  "giu",
);

export type NormalizedText = {
  text: string;
  /** The typed piece that a stretch of the rewritten text came from. */
  sourceRange: (position: number, length: number) => { index: number; text: string };
};

/** Writes the Polish dates of a text in English, which is what the date parser reads. */
export function normalizePolishDates(typed: string): NormalizedText {
  /** Where each phrase stands, in both texts. */
  const phrases: { index: number; end: number; typedIndex: number; typedEnd: number }[] = [];
  let grown = 0;
  const text = typed.replace(POLISH_PHRASE, (phrase: string, ...found: unknown[]) => {
    // In English "PT" is a training or a time zone.
    if (/^\p{Lu}{2}$/u.test(phrase)) return phrase;
    const [, inEnglishWords] = PHRASES[found.findIndex((words) => words !== undefined)]!;
    const english = inEnglishWords(phrase);
    const typedIndex = Number(found[PHRASES.length]);
    const index = typedIndex + grown;
    grown += english.length - phrase.length;
    phrases.push({ index, end: index + english.length, typedIndex, typedEnd: typedIndex + phrase.length });
    return english;
  });

  /** The typed character, or the whole phrase, that a character of the text came from. */
  function originOf(position: number): [start: number, end: number] {
    if (position >= text.length) return [position, position + 1];
    const phrase = phrases.findLast(({ index }) => index <= position);
    if (phrase && position < phrase.end) return [phrase.typedIndex, phrase.typedEnd];
    const start = position + (phrase ? phrase.typedEnd - phrase.end : 0);
    return [start, start + 1];
  }
  return {
    text,
    sourceRange(position, length) {
      const [index] = originOf(position);
      return { index, text: typed.slice(index, originOf(position + length - 1)[1]) };
    },
  };
}

const wordsOf = (phrase: string) => phrase.match(/\p{L}+/gu) ?? [];
const lastWord = (phrase: string) => wordsOf(phrase).at(-1);

function lastInEnglish(phrase: string): string {
  return inEnglish(lastWord(phrase));
}

function inSoMany(phrase: string): string {
  const [, count, unit] = /^za ([\d.,]+|\p{L}+) ?(\p{L}+)/iu.exec(phrase)!;
  return `in ${inEnglish(count, COUNTS).replace(",", ".")} ${inEnglish(unit, UNITS)}`;
}

function dayOfMonth(phrase: string): string {
  const [, day, month, year = ""] = /^(\d+)(?:\.|\S* )?(\p{L}+)\.?( \d+)?/u.exec(phrase)!;
  return `${day} ${inEnglish(month)}${year}`;
}

/** The day of the phrase as English writes it. */
function monthFirst(phrase: string): string {
  const [, day, month] = /(\d+)\.(\d+)/.exec(phrase)!;
  return `${month}/${day}`;
}

function daysToDay(phrase: string): string {
  const [first = "", last = ""] = phrase.split(/ ?[-–] ?| do /i);
  const ofMonth = /\d\.\d/.test(first) ? first : `${Number.parseInt(first, 10)}.${last.split(".")[1]}`;
  return `${monthFirst(ofMonth)} to ${monthFirst(last)}`;
}

/** "O 8 wieczorem" and "o 11 w nocy" are pm, "o 2 w nocy" isn't. */
function atTime(phrase: string): string {
  const time = clock(phrase);
  const hour = Number.parseInt(time, 10);
  const half = wordsOf(phrase)
    .map((word) => HALVES[word.toLowerCase()])
    .find(Boolean);
  if (!half || hour > 12) return `at ${time.replace(/^(?=[1-5]:)/, "0")}`;
  const ofNight = hour > 7 && hour < 12 ? "pm" : "am";
  return `at ${time} ${half === "night" ? ofNight : half}`;
}

/** The hour in a phrase: 9:15 of "o godz. 9.15", 9 of "na dziewiątą". */
function clock(phrase: string): string {
  const [figures] = /\d+(?:[:.,]\d+)?/.exec(phrase) ?? [];
  const hour = wordsOf(phrase).reduce((sum, word) => sum + Number(HOUR_WORDS[word.toLowerCase()] ?? 0), 0);
  return figures?.replace(/[.,]/, ":") ?? String(hour);
}
