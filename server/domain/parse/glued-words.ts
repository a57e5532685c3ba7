import { ANY_DAY, ANY_MONTH, DAY, MONTH, POLISH_DAY, POLISH_MONTH, WORD_END } from "./words.ts";

const { raw } = String;

const START = raw`(?<![^\s(])`;
const DAY_NAME = `(?:${DAY}|${POLISH_DAY})`;
const MONTH_NAME = `(?:${MONTH}|${POLISH_MONTH})`;
/** What can only be an hour: 9:30, 11am, 13-14 */
const HOUR = raw`(?:\d\d?[:.][0-5]\d|\d{1,4}[ap]m|(?:[7-9]|1\d|2[0-3])-\d)`;
const NUMBER = raw`\d\d?${WORD_END}`;
const LEAD = "(?:o|do|od|po|na|at|by|from|till|until)";

/** Where the words of a date are glued together. Looking back is slow, so it comes last. */
const PLACES = [
  // 21may, 3-7aug, do12maja, 21apr9:30. The Roman "ii" is too short.
  raw`(?<=\d)(?=(?=\p{L}{3})(?:${ANY_MONTH}|${MONTH_NAME}${HOUR}))(?<=${START}${LEAD}?(?:\d\d?-)?\d\d?)`,
  raw`(?<=\p{L})(?=${HOUR})(?<=${START}\d\d?${MONTH_NAME})`,
  // Apr3. In "jun24" it may be the year.
  raw`(?<=\p{L})(?=(?:[1-9]|1\d|3[01])${WORD_END})(?<=${START}${MONTH})`,
  // Sat11am, pn9:30, fri@1, jutro17. Behind a short name a lone number is none: "pt100", "nd8", "wt20".
  raw`(?<=\p{L})(?=@?${HOUR}|@${NUMBER})(?<=${START}${DAY_NAME})`,
  raw`(?<=\p{L}{5})(?=${NUMBER})(?<=${START}${DAY_NAME})`,
  raw`(?<=@)(?=\d)(?<=${START}${DAY_NAME}@)`,
  // O14:30, do15.03, od1 maja, za2h, in25min
  raw`(?<=\p{L})(?=\d)(?<=${START}(?:${LEAD}(?=${HOUR}|\d\d? ${ANY_MONTH})|za|in(?=\d+(?:h|min))))`,
  // Jutro o9, 14.03 do18, but not "faktura o2"
  raw`(?<=\p{L})(?=${NUMBER})(?<=(?:${DAY_NAME}|\d) ${LEAD})`,
  // Jutro,10:00, pon.9:00, 12.03,9:00
  raw`(?<=\p{L}[,.]|\d,)(?=\d\d?(?::\d\d|[ap]m))`,
  // Tues/thurs, pn+czw
  raw`(?<=\p{L})(?=[/+&]${ANY_DAY})(?<=${START}(?:${DAY_NAME}[/+&])*${DAY_NAME})`,
  raw`(?<=\p{L}[/+&])(?=${ANY_DAY})(?<=${START}(?:${DAY_NAME}[/+&])+)`,
];
const GLUED = new RegExp(PLACES.join("|"), "giu");

/** The line with a blank in each of these places, and where a position in that text is in the line. */
export function unglued(line: string): { text: string; placeOf: (position: number) => number } {
  const blanks: number[] = [];
  const text = line.replace(GLUED, (_, index: number) => {
    blanks.push(index + blanks.length);
    return " ";
  });
  return { text, placeOf: (position) => position - blanks.filter((blank) => blank < position).length };
}
