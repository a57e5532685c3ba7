import {
  ANY_DATE,
  ANY_DAY,
  ANY_MONTH,
  BARE_TIME,
  POLISH_MONTHS,
  POLISH_WEEKDAYS,
  SMALL_WORD,
  WORD_END,
} from "./words.ts";

// What looks like a date and is none: each row of the lists below is one kind of it, with lines that need it.

const { raw } = String;

const behind = (words: string) => raw`(?<=(?<!\p{L})(?:${words}) )`;
const notBehind = (words: string) => raw`(?<!(?<!\p{L})(?:${words}) )`;
const BEFORE_NOUN = raw`(?= (?!(?:${SMALL_WORD}) )\p{L})`;

const MEASURE = raw`z[łl](?:otych)?|pln|euros?|eur|usd|pounds|dollars|quid|kg|dag|km|cm|mm|(?<=[.,]\d+ ?)m|m2|ml|mb|gb|px|pkt|m?s|inch(?:es)?|cal[ia]`;
const NUMBERED = [
  raw`nr\.?|no\.|numer|number|room|flat|pok\.?|pok[óo]j|sala|w (?:pokoju|sali)|section|chapters?|pages?`,
  raw`ch\.?|rozdz\.?|rozdzia[łl]y?|zad\.?|zadani[ae]|str(?:on[ay]|\.)?|[ćc]wiczeni[ae]|questions?`,
].join("|");
const SOFTWARE = [
  raw`version|wersj\p{L}+|linux|ubuntu|node|python|php|ios|android`,
  raw`(?:release(?: notes for)?|wdro[żz]enie|wydanie)(?= \d\.)`,
].join("|");
const PAPER = raw`fv|(?:faktur|proform|korekt|rachun|zam[oó]wieni|zleceni|ofert)\p{L}*|um[oó]w(?:[aąeęy]|ie)`;
const PERSON = raw`pan(?:i|ią|ia|a|u|em)?|(?:dr|prof|mrs?|ms)\.?|miss|cioci\p{L}|uncle|aunt(?:ie)?`;
const SUN_THING = "cream|screen|lotion|hat|glasses|room|bed|lounger";
const PART_OF = raw`(?:every|each) (?:other|second|\d(?:nd|rd|th))|co (?:drug|\d)[\p{L}\d]*|początku|połowie|dzie[ńn]|(?:beginning|middle|week) of`;
const FROM_A_DAY =
  "(?:notes|minutes|letters?|emails?|photos|pics|pictures|cards|files|leftovers|feedback|results)";
const UNCOUNTED = "every|each|per|(?:once|twice|times) an?|other|working|business";
const NTH = raw`(?:first|second|third|fourth|last|(?:pierwsz|drug|trzec|ostatni)\p{L}*)`;
const AT_HOUR = raw`(?: (?:(?:at|o) \d|\d\d?[:.]\d\d|\d+[ap]m)\S*)?`;
const TO_MONTH = [
  raw`\d{1,2}(?:st|nd|rd|th|\.|-?\p{L}*go)?(?: of)?`,
  "in|by|until|till|before|do|w|end of|ko(?:niec|[ńn]ca)",
].join("|");

/** These begin with a digit, or with what leads to one. */
const FIGURES = [
  // 3/4 inch, 1/8 finału, walc na 3/4, akumulator 2,5/16
  raw`(?:1/(?:[2348]|16)|2/3|3/[48])${BEFORE_NOUN}|${behind("na|in")}\d/[48]|\d+,\d+/\d+`,
  // Pay Sam £20, raise it at 20%, from 3 to 5 px
  raw`[£$€] ?\d[\d.,]*|(?<![:.,])(?:from \d+ to )?\d[\d./,]{0,9} ?(?:[%€$]|${MEASURE})`,
  // Set the font to 12 pt, zmienić cenę na 15. "Do 12 pt" is Friday at noon.
  raw`\d+ pt(?<=(?:font|size|czcion|rozmiar).*)|${behind(raw`(?:cen|stawk|limit|czcionk)\p{L}* na`)}\d+`,
  // Room 3.07, faktura nr 12/03, chapters 3-5, zadania od 4 do 9. "Zadanie 12.03" is for that day.
  raw`${behind(NUMBERED)}(?!\d\d\.\d\d)(?:(?:from|od) \d+ (?:to|do) )?\d[\d./-]*(?![\d./-]| ${ANY_MONTH})`,
  // Python 3.12, linux to 24.04
  raw`${behind(`(?:${SOFTWARE})(?: to| do)?`)}\d[\d.]*(?![\d./-]| ${ANY_MONTH})`,
  // Faktura VAT 3/12/2026. In "pay invoice 3/12" it is the day to pay.
  raw`${behind(`(?:${PAPER})(?: vat| fv)?`)}\d+/\d[\d/]*`,
  // Rent 1200 march 12, but not "shift 0700-1500", invoice 125/12, faktura 3/2026, 24/7, NPK 6-12-24
  raw`(?<!\d-)(?!(?:19|20)\d\d(?!\d)|${BARE_TIME})\d{3,}(?:/\d+)?|(?<!/)\d+/\d{4}|24/7|\d{1,2}-\d{1,2}-\d{1,2}`,
  // Meet Ana at 10 Baker Street, ul. 3 Maja 12, ul. Długa 5/7
  raw`(?<![:.])\d+ (?!${ANY_DAY})[a-z]+ (?:street|road|lane|avenue|st(?!${BEFORE_NOUN}))`,
  raw`${behind(raw`(?:ul|al|pl|(?<!\d )os)\.(?: \p{L}+){0,3}`)}\d+(?: ${ANY_MONTH}(?: \d+)?)?(?:/\d+)?`,
  // The 3am failure, the 7/8 part
  raw`${behind("the")}\d{1,2}(?:[:/]\d\d?)?(?: ?[ap]m)?(?! ${ANY_MONTH})${BEFORE_NOUN}`,
  // Run it under 1:45
  raw`${behind("sub|under|poni[żz]ej")}\d+:\d\d`,
];

const WORDS = [
  // Watch "The Day After Tomorrow"
  '"[^"]{1,99}"|[“„][^”]{1,99}”',
  // Uncle May, pani Sobota
  `${behind(PERSON)}${ANY_DATE}`,
  // Sun cream, black friday, Wednesday season 2
  `sun (?:${SUN_THING})s?|sat nav|sunday (?:roast|times|league|school)|(?:black|good) friday|easter (?:sunday|monday)`,
  raw`${ANY_DAY}(?= (?:season|s\d|episode|sezon|odc)${WORD_END})`,
  // Today's notes, Tom's 30th
  raw`(?:${ANY_DAY}|${ANY_MONTH})['’]s|${behind(raw`\p{L}+['’]s`)}\d\dth(?! ${ANY_MONTH})`,
  // Movie night friday
  raw`(?<=[\p{L}'’] )${notBehind(`${ANY_DAY}|in the|at|this|every|each`)}(?:morning|afternoon|evening|night)`,
  // Raport cz. 2, Diuna cz 2, puzzle 1000 cz
  raw`cz\.?(?= ?(?:[1-9]|[IVX]+)${WORD_END}(?!:))|(?<=\d{3} )cz`,

  // Other days than those that would be read: every other friday, w połowie stycznia, first monday of april
  `${behind(PART_OF)}${ANY_DATE}${AT_HOUR}`,
  `(?:${NTH} ${ANY_DAY}|[1-4](?:st|nd|rd|th) ${ANY_DAY}(?= of))(?: (?:of )?${ANY_MONTH})?${AT_HOUR}`,
  // Prune the roses late july
  `${behind("early|mid|late")}${ANY_MONTH}`,

  // What a task is about: submit expenses for february, faktura za luty i marzec, grafik na kwiecień
  raw`${behind("for|za(?: miesiąc)?|na")}(?:${ANY_MONTH} (?:and|i|&) )?${ANY_MONTH}(?! \d\d?(?![\d,]))`,
  // Raport z marca, usprawiedliwienie za 2 i 3 marca, odwołać trening z 18:00, ask if friday works
  raw`${behind("z[ae]?|if|whether|czy")}(?:(?:(?:\d+|${ANY_DAY})(?:-| i | do ))?${ANY_DATE}(?: (?:o )?\d\d?:\d\d)?|\d\d?:\d\d)`,
  // Share the notes from monday, fix the bug from yesterday, but "on call from monday"
  raw`${behind(`${FROM_A_DAY} from`)}${ANY_DATE}|${behind("from")}yesterday`,
  // Move the call from friday to monday
  raw`(?<=(?<!\p{L})(?:move|push|postpone|reschedule) .{1,60} from )${ANY_DATE}(?: (?:at )?\d\S*)?(?= to )`,
  // Talk about friday or monday, artykuł o czwartku
  `${behind("about|re:?|o")}(?:${ANY_DAY}(?: (?:or|and|lub|i) ${ANY_DAY})?|${ANY_MONTH})`,
  // Plan next week
  raw`(?<=^\s*(?:plan|zaplanować) )(?:next week|\p{L}+ tydzień)`,
  // Enjoy the weekend, weekend at the lake 19 june
  `${notBehind("by|before|until|till|for|from|on|over|at")}the weekend`,
  `${notBehind("w|na|this|next|the|ten|przyszły")}weekend(?= (?:at|in|w|we|u|z|nad) )`,
  // The seminar is in room 5 now, vitamins twice a day from now on, but "2 weeks from now"
  raw`${notBehind(`(?<!(?:${UNCOUNTED}) )(?:min|minute|hr|hour|day|week|month|year)s? from`)}now`,
  "now(?= (?:on|until|till))",
  // Fix the today view
  raw`${behind("the")}(?:${ANY_DAY}|${ANY_MONTH})(?= \p{L})`,
  // Prepare the March report, you may call
  raw`(?<!\d\.)${notBehind(TO_MONTH)}(?:${ANY_MONTH}(?= \p{L})|(?<=\S )may(?! \d))`,
];

const NO_DATE = new RegExp(
  raw`(?<![\p{L}\p{N}_])(?:(?=[\d£$€]|(?:from|od) \d)(?:${FIGURES.join("|")})|${WORDS.join("|")})${WORD_END}`,
  "giu",
);

const CAPITALIZED = Object.keys({ ...POLISH_WEEKDAYS, ...POLISH_MONTHS })
  .map((word) => word[0]!.toUpperCase() + word.slice(1))
  .join("|");

/** Names show in their capital letters. Polish days and months have none. */
const NAMES = [
  // Film pt. Chłopi, artykuł pt. „Lalka”, whose quoted words are blotted out by now
  raw`(?<=\S )pt\.(?= (?:\p{Lu}\p{Ll}|_))`,
  // Kawa z Anną Maj
  raw`(?<=\S \p{Lu}\p{Ll}+ )(?=\p{Lu})(?:${CAPITALIZED})${WORD_END}(?! \d)`,
  // Piec na Lipowej 7/9, mieszkanie Długa 17/4
  raw`(?<=\S \p{Lu}(?:\p{Ll}+(?:ej|ego|owa|ska|cka)|\p{Ll}*[ąćęłńóśźż]\p{Ll}*) )\d+/\d+`,
];
const NAME = new RegExp(NAMES.join("|"), "gu");

/** Essay friday 1430 words, zamówić jutro 1230 ulotek, but neither "thursday 1815 parents evening" nor "call fri 1430 James" */
const AMOUNT = new RegExp(
  raw`(?=[1-9])${behind(ANY_DAY)}(?<!^(?:we? )?\S+ )\d{3,4}(?= (\p{L}+(?:[^\Wius]s|ów|ek)|people|osób|sztuk|stron|zdjęć)${WORD_END})`,
  "giu",
);

const blank = (text: string) => "_".repeat(text.length);

/** The line with underscores in the place of its other pieces, and of what is no date. */
export function withoutNoDates(
  line: string,
  pieces: readonly { text: string; index: number }[] = [],
): string {
  return pieces
    .reduce(
      (left, { text, index }) => left.slice(0, index) + blank(text) + left.slice(index + text.length),
      line,
    )
    .replace(NO_DATE, blank)
    .replace(NAME, blank)
    .replace(AMOUNT, (number, thing) => (/^\p{Lu}/u.test(thing) ? number : blank(number)));
}
