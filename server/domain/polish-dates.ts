const POLISH_DATE_WORDS: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries({
    "in 2 days": "pojutrze",
    today: "dzisiaj dziś dzis",
    tomorrow: "jutro jutra",
    yesterday: "wczoraj",
    monday: "poniedziałek poniedzialek poniedziałku",
    mon: "pon pn",
    tuesday: "wtorek wtorku",
    tue: "wt",
    wednesday: "środa środę środy sroda srode",
    wed: "śr",
    thursday: "czwartek czwartku",
    thu: "czw cz",
    friday: "piątek piatek piątku",
    fri: "pt",
    saturday: "sobota sobotę sobote soboty",
    sat: "sob",
    sunday: "niedziela niedzielę niedziele niedzieli",
    sun: "nd",
    january: "stycznia styczeń",
    february: "lutego luty",
    march: "marca marzec",
    april: "kwietnia kwiecień",
    may: "maja maj",
    june: "czerwca czerwiec",
    july: "lipca lipiec",
    august: "sierpnia sierpień",
    september: "września wrzesnia wrzesień",
    october: "października pazdziernika październik",
    november: "listopada listopad",
    december: "grudnia grudzień",
  }).flatMap(([english, polish]) => polish.split(" ").map((word) => [word, english])),
);
/** How a month is called after "w" alone: "po marcu" names no day in it. */
const MONTHS_AFTER_IN: Readonly<Record<string, string>> = {
  styczniu: "january",
  lutym: "february",
  marcu: "march",
  kwietniu: "april",
  maju: "may",
  czerwcu: "june",
  lipcu: "july",
  sierpniu: "august",
  wrześniu: "september",
  wrzesniu: "september",
  październiku: "october",
  pazdzierniku: "october",
  listopadzie: "november",
  grudniu: "december",
};

const longestFirst = (words: string[]) => words.sort((a, b) => b.length - a.length).join("|");

const UNITS: [english: string, polish: string][] = [
  ["minutes", "minut minuty minutę min"],
  ["hours", "godzin godziny godzinę godz"],
  ["days", "dni dzień dzien"],
  ["weeks", "tygodni tygodnie tygodnia tydzień tydzien"],
  ["months", "miesiąc miesiące miesiący miesięcy miesiac miesiace miesiacy miesiecy"],
];
const POLISH_UNITS = Object.fromEntries(
  UNITS.flatMap(([english, polish]) => polish.split(" ").map((word) => [word, english])),
);
const COUNTS: Readonly<Record<string, string>> = { dwa: "2", dwie: "2", trzy: "3", cztery: "4", pół: "half" };
const ONES: Readonly<Record<string, string>> = {
  tydzień: "next week",
  miesiąc: "in 1 months",
  godzinę: "in 1 hours",
};
/** What is paid or told "za miesiąc" is for that month, not in a month. */
const NOT_FOR =
  "(?<!(?:płac|płat|cen|stawk|faktur|rachun|czynsz|abonament|składk|raport|rozlicz|podsumowan)\\p{L}* )";
const NEXT = "(?:nast[ęe]pn|przysz[łl])(?:ym|y|a|ą)";
const DATE_WORD = longestFirst([...Object.keys(POLISH_DATE_WORDS), "weekend"]);

const DAY_OF_MONTH = "\\d{1,2}\\.(?:0[1-9]|1[0-2])";
const TIME = "\\d{1,2}(?:[:.]\\d{2})?";
const HALVES: Readonly<Record<string, string>> = {
  rano: "in the morning",
  "po południu": "in the afternoon",
  wieczorem: "at night",
};

const POLISH_PHRASE = new RegExp(
  `(?<![\\p{L}\\d])(?:${[
    `za (?<count>\\d+|${longestFirst(Object.keys(COUNTS))}) (?<unit>${longestFirst(Object.keys(POLISH_UNITS))})(?:(?<=min|godz)\\.)?`,
    `${NOT_FOR}za (?<one>${Object.keys(ONES).join("|")})(?! (?:\\d|${DATE_WORD}))`,
    `(?<day>${DAY_OF_MONTH})\\.?(?= (?:o |(?:o )?godz\\.? |(?=\\d+[:.]))\\d)`,
    `(?<=(?<!\\p{L})(?:do|na|od|przed|termin) )(?<dueDay>${DAY_OF_MONTH})(?! ?(?:do|[-–%]|\\.?\\d))(?:\\.$)?`,
    `(?<=(?<!\\p{L})za (?:\\S+ )?(?:${longestFirst(Object.keys(POLISH_UNITS))}) )(?<since>od)(?= (?:${DATE_WORD}|\\d))`,
    `we? (?:(?:ten|t[eęąo]|najbliższ\\p{L}+|każd\\p{L}+) )?(?:(?<inDay>${DATE_WORD})|(?<inMonth>${longestFirst(Object.keys(MONTHS_AFTER_IN))}))`,
    `(?:we? )?${NEXT} (?<next>tydzień|tydzien|tygodniu|miesi[ąa]cu|${DATE_WORD})`,
    `(?:o (?:godzinie )?|(?:o )?godz(?:\\. ?| ))(?<time>${TIME})(?: (?<half>${longestFirst(Object.keys(HALVES))}))?(?! \\p{L}+[ae]ch(?!\\p{L}))`,
    `(?:od )?(?<firstDay>${DAY_OF_MONTH})(?: do | ?[-–] ?)(?<lastDay>${DAY_OF_MONTH})`,
    `od (?<fromDay>(?:\\d{1,2} )?(?:${DATE_WORD})) do (?<toDay>(?:\\d{1,2} )?(?:${DATE_WORD}))`,
    `od (?<from>${TIME}) do (?<to>${TIME})(?:(?<=[:.]\\d\\d)|(?! \\p{L})|(?= (?:we? )?(?:${DATE_WORD})))`,
    `ko(?:niec|ńca) (?<endOf>miesiąca|${DATE_WORD})`,
    `(?<word>${DATE_WORD})`,
  ].join("|")})(?![\\p{L}\\d])`,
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
    const english = inEnglish(phrase.groups!);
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

function inEnglish(said: Record<string, string | undefined>): string {
  if (said.unit) {
    const count = said.count!.toLowerCase();
    return `in ${COUNTS[count] ?? count} ${POLISH_UNITS[said.unit.toLowerCase()]}`;
  }
  if (said.one) return ONES[said.one.toLowerCase()]!;
  const day = said.day ?? said.dueDay;
  if (day) return monthFirst(day);
  if (said.time) return `at ${clock(said.time)}${said.half ? ` ${HALVES[said.half.toLowerCase()]}` : ""}`;
  if (said.since) return "from";
  if (said.from) return `from ${clock(said.from)} to ${clock(said.to!)}`;
  if (said.firstDay) return `${monthFirst(said.firstDay)} to ${monthFirst(said.lastDay!)}`;
  if (said.fromDay) return `${said.fromDay} to ${said.toDay}`.replace(/\p{L}+/gu, englishOf);
  if (said.endOf) return `end of ${/^mies/i.test(said.endOf) ? "month" : englishOf(said.endOf)}`;
  if (said.next) {
    return `next ${/^ty[gd]/i.test(said.next) ? "week" : /^mies/i.test(said.next) ? "month" : englishOf(said.next)}`;
  }
  if (said.inMonth) return MONTHS_AFTER_IN[said.inMonth.toLowerCase()]!;
  return englishOf(said.inDay ?? said.word ?? "");
}

const monthFirst = (day: string) => day.split(".").reverse().join("/");

const clock = (time: string) => time.replace(".", ":");

/** A lone word. Others stay as they are. */
export const englishOf = (word: string) => POLISH_DATE_WORDS[word.toLowerCase()] ?? word;
