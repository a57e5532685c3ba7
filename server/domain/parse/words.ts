// How days, months and hours are called: the pieces that the patterns in this folder are made of.

const { raw } = String;

const MONTHS = ["jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];
export const MONTH = `(?:${[
  "jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?",
  "aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?",
].join("|")})`;
const WEEKDAYS = ["mon", "tue", "wed", "thu", "fri", "sat", "sun"];
export const WEEKDAY = `(?:${[
  "mon(?:day)?|tue(?:s(?:day)?)?|wed(?:s|nesday)?|thu(?:rs?(?:day)?)?",
  "fri(?:day)?|sat(?:urday)?|sun(?:day)?",
].join("|")})`;
export const DAY = `(?:${WEEKDAY}|today|tonight|tomorrow|tmrw?|yesterday)`;
/** No longer word begins with it. */
export const WORD_END = raw`(?![\p{L}\p{N}])`;
/** 1 to 31 */
export const DAY_NUMBER = raw`(?:[1-9]|[12]\d|3[01])`;

/** January is 1. */
export const monthNumber = (month: string) => MONTHS.indexOf(month.slice(0, 3).toLowerCase()) + 1;
/** Monday is 0. */
export const weekdayNumber = (weekday: string) => WEEKDAYS.indexOf(weekday.slice(0, 3).toLowerCase());

/** Before these a day or a number stands alone: "the 12th with Tom". Other words it belongs to: "the 2nd floor". */
export const SMALL_WORD = [
  "a|an|the|my|our|your|his|her|their|this|these|and|or|then|but|if|when|because|so|as|to|at|in|on|by|with|via",
  "about|before|after|until|till|for|from|i|oraz|u|ze?|we?|na|do|od|o|po|przed|przy|dla",
].join("|");

type Words = Readonly<Record<string, string>>;

/** Each Polish word with the English one that it stands under, also as it is typed without accents. */
const wordsFor = (words: Words): Words =>
  Object.fromEntries(
    Object.entries(words).flatMap(([english, polish]) =>
      `${polish} ${withoutAccents(polish)}`.split(" ").map((word) => [word, english]),
    ),
  );

const withoutAccents = (text: string) => text.normalize("NFD").replace(/\p{M}/gu, "").replaceAll("ł", "l");

export const POLISH_WEEKDAYS: Words = {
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
/** These count after "w" and before an hour. Elsewhere "Sr" is a senior, "sb" somebody, and "piątki" are good marks. */
export const GUARDED_WEEKDAYS = wordsFor({
  monday: "poniedziałki",
  tuesday: "wtorki",
  wed: "sr",
  thursday: "czwartki",
  friday: "piątki",
  sat: "sb",
});
export const POLISH_MONTHS = wordsFor({
  january: "stycznia styczeń styczniu",
  february: "lutego luty lutym",
  march: "marca marzec marcu",
  april: "kwietnia kwiecień kwietniu",
  may: "maja maj maju",
  june: "czerwca czerwiec czerwcu",
  july: "lipca lipiec lipcu",
  august: "sierpnia sierpień sierpniu",
  september: "września wrzesień wrześniu",
  october: "października październik październiku",
  november: "listopada listopad listopadzie",
  december: "grudnia grudzień grudniu",
});
/** "15 sty", "3 lis", "10 III". These count behind a day's number. Elsewhere "lis" is a fox. */
const SHORT_MONTHS: Words = {
  ...Object.fromEntries(Object.entries(POLISH_MONTHS).map(([word, month]) => [word.slice(0, 3), month])),
  // The others are single letters, as in "2 i 3" and "3 x 5".
  ...wordsFor({ february: "ii", march: "iii", april: "iv", june: "vi", july: "vii", august: "viii" }),
  ...wordsFor({ september: "ix", november: "xi", december: "xii" }),
};
const NEAR_DAYS = wordsFor({
  "in 2 days": "pojutrze",
  today: "dzisiaj dziś",
  tomorrow: "jutro jutra jutor jurto",
  yesterday: "wczoraj",
});
/** These count behind "w przyszłym" and "koniec". */
export const PERIODS = wordsFor({
  week: "tydzień tygodniu tydz tyg",
  month: "miesiącu miesiąca mies",
  day: "dnia",
});
const POLISH_DATE_WORDS: Words = {
  ...PERIODS,
  ...NEAR_DAYS,
  ...POLISH_WEEKDAYS,
  ...GUARDED_WEEKDAYS,
  ...POLISH_MONTHS,
  ...SHORT_MONTHS,
};

export const UNITS = wordsFor({
  minutes: "minut minuty minutę min",
  hours: "godzin godziny godzinę godz h",
  days: "dni dzień",
  weeks: "tygodni tygodnie tygodnia tydzień tydz tyg",
  months: "miesiąc miesiące miesiący miesięcy mies",
  years: "rok roku lata lat",
});
export const COUNTS = wordsFor({
  half: "pół",
  "1.5": "półtora półtorej",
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
export const ONES = wordsFor({
  "next week": "tydzień tydz tyg",
  "in 1 months": "miesiąc",
  "in 1 years": "rok",
  "in 1 hours": "godzinę",
  "in 15 minutes": "kwadrans",
});
export const HALVES = wordsFor({
  am: "rano rana ranem południem",
  pm: "południe południu poł popołudniu wieczorem wieczór wiecz",
  night: "nocy",
});
/**
 * These lead to an hour. Behind "na" and "po" a number is less often one than behind "by" and "after", so they get
 * English words of their own.
 */
export const LEADS = wordsFor({
  from: "od",
  till: "do",
  toward: "na",
  beyond: "po",
  before: "przed",
  around: "około koło ok",
});
export const HOUR_WORDS = wordsFor({
  1: "pierwszej pierwszą",
  2: "drugiej drugą",
  3: "trzeciej trzecią",
  4: "czwartej czwartą",
  5: "piątej piątą",
  6: "szóstej szóstą",
  7: "siódmej siódmą",
  8: "ósmej ósmą",
  9: "dziewiątej dziewiątą",
  10: "dziesiątej dziesiątą",
  11: "jedenastej jedenastą",
  12: "dwunastej dwunastą",
  13: "trzynastej trzynastą",
  14: "czternastej czternastą",
  15: "piętnastej piętnastą",
  16: "szesnastej szesnastą",
  17: "siedemnastej siedemnastą",
  18: "osiemnastej osiemnastą",
  19: "dziewiętnastej dziewiętnastą",
  20: "dwudziestej dwudziestą",
});

export const anyOf = (...words: Words[]) =>
  words
    .flatMap((known) => Object.keys(known))
    .sort((a, b) => b.length - a.length)
    .join("|");

/** A lone word. Others stay as they are. */
export const inEnglish = (word = "", words = POLISH_DATE_WORDS) => words[word.toLowerCase()] ?? word;

export const POLISH_DAY = `(?:${anyOf(NEAR_DAYS, POLISH_WEEKDAYS)}|weekend)`;
// "Tomek na 10 sie spóźni", "buy 5 lip balms"
const NO_MONTH = raw`(?<! sie(?= \p{L}{3}))(?<! lip(?= (?:balm|gloss|stick)))`;
export const POLISH_MONTH = `(?:${anyOf(POLISH_MONTHS, SHORT_MONTHS)})${NO_MONTH}`;

/**
 * With one letter missing, or swapped with the next: "satuday", "czwratek". Shorter ones can be words, such as "worek".
 * "Piątke" is a five, and "monady" are monads.
 */
const misspelt = (day: string) =>
  [...day.slice(1, -1)]
    .flatMap((letter, at) => {
      const [start, next, end] = [day.slice(0, at + 1), day.charAt(at + 2), day.slice(at + 3)];
      return [start + next + end, start + next + letter + end];
    })
    .filter((word) => /^(?!pi[ąa]tke|monady)\p{L}{6,}$/u.test(word));
export const MISSPELT_DAYS: Words = {
  ...Object.fromEntries(
    Object.entries({ ...POLISH_WEEKDAYS, ...NEAR_DAYS })
      .flat()
      .flatMap((day) => misspelt(day).map((word) => [word, inEnglish(day)])),
  ),
  ...wordsFor({
    wednesday: "wensday wendsday",
    saturday: "saterday",
    weekend: "wknd wkend",
    tomorrow: "tmw 2moro 2morrow",
    tonight: "tonite 2nite",
  }),
};

/** A day with these names: friday, 12 march 2026, march 12, 3/12, 12th */
const dateWith = (day: string, month: string) =>
  `(?:${[
    day,
    raw`\d{1,2}[./]\d{1,2}(?:[./]\d{2,4})?`,
    raw`\d{1,2}(?:st|nd|rd|th)(?: of the month)?`,
    raw`\d{1,2}(?:st|nd|rd|th|\.)? ${month}\.?(?: \d{4})?`,
    raw`${month}\.? \d{1,2}(?!\d| ${month})(?:, \d{4})?`,
  ].join("|")})`;
export const DATE = dateWith(`${DAY}s?`, MONTH);

// In English or Polish.
export const ANY_DAY = `(?:${DAY}|${POLISH_DAY})${WORD_END}`;
export const ANY_MONTH = `(?:${MONTH}|${POLISH_MONTH})${WORD_END}`;
export const ANY_DATE = `(?:${dateWith(ANY_DAY, ANY_MONTH)}|${ANY_MONTH})`;

const BEHIND_DAY = raw`(?<=(?<!\p{L})(?:${DAY}|${POLISH_DAY}) )`;
const FOUR_FIGURES = raw`(?:[01]\d|2[0-3])(?:00|15|30|45)`;
/**
 * Behind these the number after a day is an amount: "pay Tom monday 1230", "rata w poniedziałek 1845". By the time
 * that hours are read, an accented letter is an underscore.
 */
export const MONEY_BEFORE = raw`(?<!\p{L})(?:${[
  "pay(?:ments?)?|rent|owe|lend|fee|deposit|transfer|invoices?",
  raw`(?:zap[łl_]a|odda|przel|wp[łl_]a|czynsz|zalicz|sk[łl_]adk)\p{L}*|rat[aęy_]`,
].join("|")}) .*`;
/** Hours without a colon. */
export const BARE_TIME = `(?=\\d)(?:${[
  // 730pm
  raw`(?:0?[1-9]|1[0-2])[0-5]\d[ap]m`,
  // 0700-1500, 2200-0600, saturday 1000-1400
  raw`(?:(?=0|\d{4}-0)|${BEHIND_DAY})${FOUR_FIGURES}-${FOUR_FIGURES}(?![\d-]| zł)`,
  // Friday 1930, jutro 0800. Other round numbers are rather amounts: "pay Tom friday 1200".
  raw`${BEHIND_DAY}(?:0\d(?:00|15|30|45)|(?<!${MONEY_BEFORE})(?:[7-9]|1\d|2[0-3])(?:15|30|45))(?![\d-]| \d)`,
].join("|")})`;
