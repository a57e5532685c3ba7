type Words = Readonly<Record<string, string>>;

/** Each Polish word with the English one that it stands under, also as it is typed without accents. */
const wordsFor = (words: Words): Words =>
  Object.fromEntries(
    Object.entries(words).flatMap(([english, polish]) =>
      `${polish} ${withoutAccents(polish)}`.split(" ").map((word) => [word, english]),
    ),
  );

const withoutAccents = (text: string) => text.normalize("NFD").replace(/\p{M}/gu, "").replaceAll("ł", "l");

const WEEKDAYS: Words = {
  ...wordsFor({
    monday: "poniedziałek poniedziałku",
    mon: "pon pn",
    tuesday: "wtorek wtorku",
    tue: "wt",
    wednesday: "środa środę środy",
    thursday: "czwartek czwartku",
    thu: "czw cz",
    friday: "piątek piątku",
    fri: "pt",
    saturday: "sobota sobotę soboty",
    sat: "sob",
    sunday: "niedziela niedzielę niedziele niedzieli",
    sun: "nd ndz niedz",
  }),
  śr: "wed",
};
/** These count after "w" and before an hour. Elsewhere "Sr" is a senior, and "piątki" are good marks. */
const GUARDED_WEEKDAYS = wordsFor({
  monday: "poniedziałki",
  tuesday: "wtorki",
  wed: "sr",
  thursday: "czwartki",
  friday: "piątki",
});
const MONTHS = wordsFor({
  january: "stycznia styczeń",
  february: "lutego luty",
  march: "marca marzec",
  april: "kwietnia kwiecień",
  may: "maja maj",
  june: "czerwca czerwiec",
  july: "lipca lipiec",
  august: "sierpnia sierpień",
  september: "września wrzesień",
  october: "października październik",
  november: "listopada listopad",
  december: "grudnia grudzień",
});
/** These count behind a day's number. Elsewhere "lis" is a fox. */
const SHORT_MONTHS = wordsFor({
  january: "sty",
  february: "lut",
  mar: "mar",
  april: "kwi",
  june: "cze",
  july: "lip",
  august: "sie",
  september: "wrz",
  october: "paź",
  november: "lis",
  december: "gru",
});
/** How a month is called after "w" alone: "po marcu" names no day in it. */
const MONTHS_AFTER_IN = wordsFor({
  january: "styczniu",
  february: "lutym",
  march: "marcu",
  april: "kwietniu",
  may: "maju",
  june: "czerwcu",
  july: "lipcu",
  august: "sierpniu",
  september: "wrześniu",
  october: "październiku",
  november: "listopadzie",
  december: "grudniu",
});
const NEAR_DAYS = wordsFor({
  "in 2 days": "pojutrze",
  today: "dzisiaj dziś",
  tomorrow: "jutro jutra",
  yesterday: "wczoraj",
});
const LONE_WORDS: Words = { ...NEAR_DAYS, ...WEEKDAYS, ...MONTHS };
const POLISH_DATE_WORDS: Words = { ...LONE_WORDS, ...GUARDED_WEEKDAYS, ...SHORT_MONTHS, ...MONTHS_AFTER_IN };

const UNITS = wordsFor({
  minutes: "minut minuty minutę min",
  hours: "godzin godziny godzinę godz h",
  days: "dni dzień",
  weeks: "tygodni tygodnie tygodnia tydzień tydz tyg",
  months: "miesiąc miesiące miesiący miesięcy mies",
});
const COUNTS = wordsFor({
  half: "pół",
  2: "dwa dwie",
  3: "trzy",
  4: "cztery",
  5: "pięć",
  6: "sześć",
  7: "siedem",
  8: "osiem",
  9: "dziewięć",
  10: "dziesięć",
});
const ONES = wordsFor({
  "next week": "tydzień tydz tyg",
  "in 1 months": "miesiąc",
  "in 1 hours": "godzinę",
  "in 15 minutes": "kwadrans",
});
const HALVES = wordsFor({
  am: "rano ranem",
  pm: "południe południu poł popołudniu wieczorem wieczór wiecz",
  night: "nocy",
});

const anyOf = (...words: Words[]) =>
  words
    .flatMap((known) => Object.keys(known))
    .sort((a, b) => b.length - a.length)
    .join("|");

/** What is paid or told "za miesiąc" is for that month, not in a month. */
const NOT_FOR =
  "(?<!(?:płac|płat|cen|stawk|faktur|rachun|czynsz|abonament|składk|raport|rozlicz|podsumowan)\\p{L}* )";
const DATE_WORD = `(?:${anyOf(LONE_WORDS)}|weekend)`;
const WEEKDAY = `(?:we? )?(?:${anyOf(WEEKDAYS, GUARDED_WEEKDAYS)})\\.?`;
// "Tomek na 10 sie spóźni", "buy 5 lip balms"
const MONTH = `(?:${anyOf(MONTHS, SHORT_MONTHS)})(?<! sie(?= \\p{L}{3}))(?<! lip(?= (?:balm|gloss|stick)))`;
const YEAR_END = " ?r(?:\\.|oku)?";

/** Of the day. */
const HALF = `(?:po |w |nad )?(?:${anyOf(HALVES)})(?:(?<=poł|pol|wiecz)\\.)?`;

const TIME = "\\d{1,2}(?:[:.,]\\d{2})?";
const HOUR = "(?:1?\\d|2[0-3])(?!\\d)";
/** 17-tej, 17-tą, 9ej */
const NTH_HOUR = "-?(?:(?:t|st|sz|gi|ci)?ej|t[ąa])";
/** What leads to an hour: do 12, ok. 19. A table "na 4" is for four, "po 1 rano" a dose. */
const BY = `(?:do|od|po(?! [12] rano)|przed|oko[łl]o|ko[łl]o|ok\\.?|na(?!(?: [1-5]|(?<=stolik na) \\d)(?![\\d-]| ${HALF})))`;
const COUNTED = `(?:${anyOf(UNITS)}|os|os[óo]b|go[śs]ci|miejsc|nocy|stron|lat|sztuk|szt|km|kg|zł|pi[ęe]tro|urodziny|\\p{L}+(?:ów|ach|(?<![sc]k)i))`;
/** The number counts nothing: "na 19", "na 19 u Ani" and "na 19 kino", but not "na 12 osób" or "po 2 ciastka". */
const ALONE = `(?=\\s*(?:$|[_,.;:!?)](?!\\d))| (?:u|ze?|we?|na|do|i|oraz|przy|dla) (?!\\d)| \\p{L}+(?<!ę)ć(?!\\p{L})|(?<=[5-9]|\\d\\d|\\p{L}) (?!(?:${COUNTED}|${DATE_WORD})(?!\\p{L}))\\p{L})`;
const AT_HOUR = `(?:(?:od?|mi[ęe]dzy|g\\.|(?:o )?godz\\.?) ?\\d|(?:na )?\\d{1,2}(?:[:.]\\d|[-–]\\d{1,2}(?![-.]?\\d))|${BY} godz|${BY} ${HOUR}(?:${NTH_HOUR})?${ALONE}|(?:${BY} )?${HOUR}(?:${NTH_HOUR})? ${HALF})`;
const DAY = "\\d{1,2}\\.(?:0[1-9]|1[0-2])";
/** Beside a weekday 18.05 and 18.10 are rather hours. */
const SURE_DAY = `(?!(?:1?\\d|2[0-3])\\.(?:05|10))${DAY}`;
/** 15-go, 5-ego */
const NTH = "-?(?:e|te)?go";

const DAY_WORD = `(?:${anyOf(NEAR_DAYS, WEEKDAYS, GUARDED_WEEKDAYS)}|weekend)`;
const ON_DAY = `(?:we? (?:(?:ten|t[ęeąa]|(?:ka[żz]d|najbli[żz]sz|przysz[łl]|nast[ęe]pn)\\p{L}+) )?)?${DAY_WORD}(?!\\p{L})`;
/** "Od piątku do 12" and "z piątku na 12" lead to another day. */
const AFTER_DAY = `(?<=(?<!\\d|(?<!\\p{L})(?:od|z) )(?:${DAY_WORD}|\\d{1,2} ${MONTH}|${DAY})\\.?,? )`;
/** W sobotę od 9 do 14 warsztaty, jutro między 10 a 12 kurier */
const RANGE_AFTER_DAY = `(?<=${AFTER_DAY}\\S+ \\S+ (?:do|a) \\S+)(?! os[óo]b)`;

type Said = Record<string, string | undefined>;

/** Polish phrases and how English says them. Of two that fit the first is taken. */
const PHRASES: [polish: string, english: (phrase: string, said: Said) => string][] = [
  // A measure like px, no Friday: set it to 12 pt, czcionka 12 pt.
  [
    "(?:(?:na|do|od) )?\\d+ pt(?<=(?:(?<!\\p{L})to|(?:font|size|heading|czcion|rozmiar).*) \\d+ pt)",
    (phrase) => phrase.replace(/pt$/, "px"),
  ],
  [
    `za (?:(?<figures>\\d+) ?|(?<count>${anyOf(COUNTS)}) )(?<unit>${anyOf(UNITS)})(?:(?<=min|godz|tyg|tydz|mies)\\.)?`,
    (_, { figures, count, unit }) => `in ${figures ?? inEnglish(count, COUNTS)} ${inEnglish(unit, UNITS)}`,
  ],
  [
    `${NOT_FOR}za (?<one>${anyOf(ONES)})(?:(?<=tydz|tyg)\\.)?(?! (?:\\d|${DATE_WORD}))`,
    (_, { one }) => inEnglish(one, ONES),
  ],
  [`(?<=(?<!\\p{L})za (?:\\S+ )?(?:${anyOf(UNITS)}) )od(?= (?:${DATE_WORD}|\\d))`, () => "from"],

  [
    `od (?<firstOf>\\d{1,2})(?:${NTH})? do (?<lastOf>\\d{1,2})(?:${NTH})? (?<ofMonth>${MONTH})`,
    (_, { firstOf, lastOf, ofMonth }) => `${firstOf} to ${lastOf} ${inEnglish(ofMonth)}`,
  ],
  [
    `(?:od )?(?<firstDay>${DAY}\\.?|(?<=od )\\d{1,2}(?= do)|\\d{1,2}(?=[-–]))(?: do | ?[-–] ?)(?<lastDay>${DAY}(?:\\.\\d{4})?)(?! ?(?:zł|[%€$])|\\.?\\d)(?:\\.$)?`,
    (_, { firstDay = "", lastDay = "" }) => {
      const first = firstDay.includes(".") ? firstDay : firstDay + lastDay.replace(/^\d+/, "");
      return `${monthFirst(first)} to ${monthFirst(lastDay)}`;
    },
  ],
  [
    `od (?:${DATE_WORD}|\\d{1,2} ${MONTH}) do (?:${DATE_WORD}|\\d{1,2} ${MONTH})`,
    (phrase) => phrase.slice(3).replace(/\p{L}+/gu, (word) => (word === "do" ? "to" : inEnglish(word))),
  ],
  [
    `od (?<from>${TIME})(?:${NTH_HOUR})? do (?<to>${TIME})(?:${NTH_HOUR})?(?:(?<=[:.]\\d\\d)|(?! \\p{L})|(?= (?:we? )?${DATE_WORD})|${RANGE_AFTER_DAY})`,
    (_, { from = "", to = "" }) => `from ${clock(from)} to ${clock(to)}`,
  ],

  [
    `(?<!\\d:)(?<date>\\d{1,2})(?:\\.|${NTH})? (?<month>${MONTH})(?:(?<= \\p{L}{3})\\.)?(?<year> \\d{4}(?:${YEAR_END})?(?! (?:zł|pln)))?(?:,? \\(?${WEEKDAY}\\)?(?!\\p{L}))?`,
    (_, { date, month, year = "" }) => `${date} ${inEnglish(month)}${year.slice(0, 5)}`,
  ],
  [
    `(?:${WEEKDAY},? )?(?<nth>[1-9]|[12]\\d|3[01])${NTH}(?:,? ${WEEKDAY}(?!\\p{L}))?`,
    (_, { nth }) => `on the ${nth}th`,
  ],
  [`\\d{1,2}\\.\\d{1,2}\\.(?:\\d\\d){1,2}${YEAR_END}`, (phrase) => phrase.replace(/ ?r.*/i, "")],
  [`\\d{1,2}\\.[1-9](?:\\.?,?(?= (?:o|godz\\.?) \\d)|\\.,?(?= \\d{1,2}[:.]\\d))`, monthFirst],
  [`${WEEKDAY},? \\(?${SURE_DAY}\\)?(?!\\.?\\d)`, monthFirst],
  [`(?:${SURE_DAY}\\.?,? ${WEEKDAY}|${DAY}\\.? \\(${WEEKDAY}\\))`, monthFirst],
  // 15.01 o 10, 15.01 dentysta o 10, o 10 dnia 15.01
  [`${DAY}\\.?(?=,?(?: [-–])? ${AT_HOUR})`, monthFirst],
  [
    `(?<=^\\s*)${DAY}(?=\\.?,? \\p{L}(?!.*(?<!\\p{L})(?:${DATE_WORD}|\\p{L}+day)(?!\\p{L})).* ${AT_HOUR})`,
    monthFirst,
  ],
  [`(?<=(?:(?<!\\p{L})(?:o|godz\\.?) ${TIME}|\\d:\\d\\d),? )${DAY}(?!\\.?\\d)`, monthFirst],
  [`(?<=(?<!\\p{L})(?:dnia|do|na|od|przed|termin) )${DAY}(?! ?(?:do|[-–%]|\\.?\\d))(?:\\.$)?`, monthFirst],

  [`(?:(?:we? )?(?:ka[żz]d\\p{L}+ )?|we? (?:ten|t[eęaąo]|najbli[żz]sz\\p{L}+) )${DATE_WORD}`, lastWord],
  [`we? (?:${anyOf(GUARDED_WEEKDAYS, MONTHS_AFTER_IN)})`, lastWord],
  [`(?:${anyOf(GUARDED_WEEKDAYS)})(?=\\.?,? (?:${AT_HOUR}|\\d{1,2}(?:[-–]|$)))`, lastWord],
  [
    `(?:we? )?(?:(?:nast[ęe]pn|przysz[łl])(?:ym|y|a|ą)|nast\\.?) (?:(?<week>tyg(?:odniu|\\.)?|tydzie[ńn])|(?<nextMonth>miesi[ąa]cu)|${DATE_WORD})`,
    (phrase, { week, nextMonth }) => `next ${week ? "week" : nextMonth ? "month" : lastWord(phrase)}`,
  ],
  [`ko(?:niec|[ńn]ca) mies(?:i[ąa]ca|\\.)?`, () => "end of month"],
  [`ko(?:niec|[ńn]ca) ${DATE_WORD}`, (phrase) => `end of ${lastWord(phrase)}`],

  [
    `(?:(?<earlier>${HALF}) )?(?:o |g\\. ?|(?:[ow] )?godz(?:\\. ?| )|(?:[ow]|${BY}) godzin\\p{L}+ |(?=\\S+ \\d)(?<=${HALF} )${BY} (?=${HOUR}(?:${NTH_HOUR})?${ALONE}))(?!2[4-9]|[3-9]\\d)(?<time>${TIME})(?:${NTH_HOUR})?(?: (?<half>${HALF}))?(?! ?zł| \\p{L}+[ae]ch(?!\\p{L}))`,
    (_, { earlier = "", time = "", half = earlier }) => `at ${clock(time)}${half && halfOf(time, half)}`,
  ],
  // między 14:00 a 16:00, między 14 a 16 jutro, jutro między 14 a 16
  [
    `mi[ęe]dzy ${TIME} a ${TIME}(?:(?<=:\\d\\d)|(?=,? ${ON_DAY})|${RANGE_AFTER_DAY})`,
    (phrase) => `from ${phrase.match(/\d\S*/g)!.map(clock).join(" to ")}`,
  ],
  // na 7 rano, jutro 7 rano
  [
    `(?:${BY} |(?=\\d)${AFTER_DAY})(?<hour>${HOUR})(?:${NTH_HOUR})? (?<ofDay>${HALF})`,
    (_, { hour = "", ofDay = "" }) => `at ${hour}${halfOf(hour, ofDay)}`,
  ],
  [`${BY} ${HOUR}(?:${NTH_HOUR})?(?=,? ${ON_DAY})`, atHour],
  // jutro na 19, po 17-tej
  [`(?:(?=\\S+ \\d)${AFTER_DAY}${BY} ${HOUR}|${BY} ${HOUR}${NTH_HOUR})${ALONE}`, atHour],
];

const POLISH_PHRASE = new RegExp(
  `(?<![\\p{L}\\d])(?:${PHRASES.map(([polish], at) => `(?<phrase${at}>${polish})`).join("|")})(?![\\p{L}\\d])`,
  "giu",
);

export type NormalizedText = {
  text: string;
  /** The typed piece that a stretch of the rewritten text came from. */
  sourceRange: (position: number, length: number) => { index: number; text: string };
};

/** Writes the Polish dates of a text in English, which is what the date parser reads. */
export function normalizePolishDates(typed: string): NormalizedText {
  let text = "";
  const starts: number[] = [];
  const ends: number[] = [];
  const keep = (to: number) => {
    for (let at = ends.at(-1) ?? 0; at < to; at++) {
      text += typed[at];
      starts.push(at);
      ends.push(at + 1);
    }
  };
  for (const phrase of typed.matchAll(POLISH_PHRASE)) {
    // In English "PT" is a training or a time zone.
    if (/^\p{Lu}{2}$/u.test(phrase[0])) continue;
    keep(phrase.index);
    const said = phrase.groups!;
    const at = PHRASES.findIndex((_, place) => said[`phrase${place}`] !== undefined);
    const english = PHRASES[at]![1](phrase[0], said);
    text += english;
    for (const _ of english) {
      starts.push(phrase.index);
      ends.push(phrase.index + phrase[0].length);
    }
  }
  keep(typed.length);
  return {
    text,
    sourceRange(position, length) {
      const index = starts[position] ?? position;
      return { index, text: typed.slice(index, ends[position + length - 1] ?? index + length) };
    },
  };
}

/** "O 8 wieczorem" and "o 11 w nocy" are pm, "o 2 w nocy" isn't. */
function halfOf(time: string, half: string): string {
  const hour = Number.parseInt(time, 10);
  if (hour > 12) return "";
  const said = inEnglish(/\p{L}+(?=\.?$)/u.exec(half)![0], HALVES);
  if (said !== "night") return ` ${said}`;
  return hour > 7 && hour < 12 ? " pm" : " am";
}

/** The day of the phrase as English writes it. */
function monthFirst(phrase: string): string {
  const [, day, month, year] = /(\d+)\.(\d+)(?:\.(\d+))?/.exec(phrase)!;
  return [month, day, year].filter(Boolean).join("/");
}

function lastWord(phrase: string): string {
  return inEnglish(/\p{L}+$/u.exec(phrase)![0]);
}

function atHour(phrase: string): string {
  return `at ${/\d+/.exec(phrase)![0]}`;
}

const clock = (time: string) => time.replace(/[.,]/, ":");

/** A lone word. Others stay as they are. */
export const inEnglish = (word = "", words = POLISH_DATE_WORDS) => words[word.toLowerCase()] ?? word;
