import { diffArrays } from "diff";

/* What differs between two versions of a text or a list, and what both sides' changes make together. */

/** The stretch from the first to the last difference. */
function changeBetween<Text extends string | string[]>(old: Text, next: Text) {
  const shorter = Math.min(old.length, next.length);
  let from = 0;
  while (from < shorter && old[from] === next[from]) from++;
  let same = 0;
  while (same < shorter - from && old.at(-1 - same) === next.at(-1 - same)) same++;
  return { from, to: old.length - same, insert: next.slice(from, next.length - same) as Text };
}

type Change = ReturnType<typeof changeBetween<string[]>>;

/** Finding more takes too long, and so does comparing more words. */
const MOST_CHANGED = 1_000;
const MOST_WORDS = 3_000;

/** What became of each line or word that differs, in their order. Null where too many do. */
function changesBetween(old: string[], next: string[]): Change[] | null {
  const parts = diffArrays(old, next, { maxEditLength: MOST_CHANGED });
  if (!parts) return null;
  const changes: Change[] = [];
  let at = 0;
  for (const { removed, added, value } of parts) {
    const isChange = removed || added;
    if (isChange && changes.at(-1)?.to !== at) changes.push({ from: at, to: at, insert: [] });
    if (added) changes.at(-1)!.insert.push(...value);
    else at += value.length;
    if (removed) changes.at(-1)!.to = at;
  }
  return changes;
}

const linesOf = (text: string) => (text ? text.split("\n") : []);

/** Each has the space before it, also a line's first. What ends a word or a line is apart: others may write on there. */
const wordsOf = (lines: string[]) =>
  lines.flatMap((line) => [...(line ? ` ${line}`.split(/(?=\s|[.,;:!?](?:\s|$))/) : []), "\n"]);

const textOf = (words: string[]) =>
  words
    .join("")
    .replace(/(^|\n) /g, "$1")
    .replace(/\n$/, "");

/**
 * The typed text with what changed elsewhere since it began: nothing that either side has added is lost. Words that both
 * have replaced stay as typed. It may be stored by now, though no answer came back.
 */
export function withChanges(typed: string, from: string, stored: string): string {
  if (typed === stored) return typed;
  const before = baseOf([from, typed].map(linesOf), linesOf(stored));
  const own = wordChanges(before, linesOf(typed));
  const theirs = wordChanges(before, linesOf(stored));
  const old = wordsOf(before);
  const words: string[][] = [];
  let at = 0;
  // Words that come before another are added before that is replaced, and lines before what is added to the next one.
  const inOrder = [...own, ...besides(own, theirs, old)].sort(
    (one, other) => one.from - other.from || one.to - other.to || endsLine(other) - endsLine(one),
  );
  for (const { from, to, insert } of inOrder) {
    words.push(old.slice(at, from), insert);
    at = to;
  }
  return textOf([...words, old.slice(at)].flat());
}

/** The same for a text that is a single line, such as a title: of two that have little in common, the typed one stays. */
export const withLineChanges = (typed: string, from: string, stored: string): string =>
  typed && withChanges(typed, from, stored).split("\n", 1)[0]!;

const endsLine = ({ insert }: Change) => Number(insert.at(-1) === "\n");

/**
 * From which of the texts, the first of which was stored, the stored one has come: all that it had added is there, and
 * least has changed since.
 */
function baseOf(texts: string[][], stored: string[]): string[] {
  const there = new Set(wordsOf(stored));
  const isThere = (text: string[]) => {
    const added = wordChanges(texts[0]!, text).flatMap(({ insert }) => insert);
    // Lines that were only begun are no sign: the other may have begun some, too.
    return !/^\n+$/.test(added.join("")) && added.every((word) => there.has(word));
  };
  const sized = texts.filter(isThere).map((text) => ({ text, size: sizeOf(wordChanges(text, stored)) }));
  return sized.reduce((best, one) => (one.size < best.size ? one : best)).text;
}

/** How many words went and came. */
const sizeOf = (changes: Change[]) =>
  changes.reduce((size, { from, to, insert }) => size + to - from + insert.length, 0);

/** What is left of another's changes beside those that the user made. */
function besides(own: Change[], theirs: Change[], words: string[]): Change[] {
  let next = 0;
  return theirs.flatMap((other) => {
    const { from, to, insert } = other;
    while (next < own.length && own[next]!.to <= from) next++;
    let end = next;
    while (end < own.length && own[end]!.from < to) end++;
    const met = own.slice(next, end);
    if (met.length === 0) return [other];
    const isReplaced = met.some((change) => change.from <= from && to <= change.to);
    if (insert.length === 0 || (isReplaced && insert.length <= to - from)) return [];
    // The user is writing in what the other has written anew: both stay, one behind the other.
    const behind = Math.max(to, met.at(-1)!.to);
    const isLine = words[behind - 1] === "\n" && insert.at(-1) !== "\n";
    return [{ from: behind, to: behind, insert: isLine ? [...insert, "\n"] : insert }];
  });
}

/** What became of a text's words. Only those of lines that differ are compared, and in a book only from both ends. */
function wordChanges(old: string[], next: string[]): Change[] {
  const changes = changesBetween(old, next) ?? [changeBetween(old, next)];
  const gone = wordsOf(changes.flatMap(({ from, to }) => old.slice(from, to)));
  return gone.length > MOST_WORDS
    ? inWords(old, changes.flatMap(lineByLine), stretchWithin)
    : inWords(old, changes, changesWithin);
}

function inWords(lines: string[], changes: Change[], compare: typeof changesWithin): Change[] {
  let [line, word] = [0, 0];
  return changes.flatMap(({ from, to, insert }) => {
    const gone = lines.slice(from, to);
    const start = word + wordsOf(lines.slice(line, from)).length;
    [line, word] = [to, start + wordsOf(gone).length];
    const within = compare(gone, insert);
    return within.map((change) => ({ ...change, from: start + change.from, to: start + change.to }));
  });
}

const stretchWithin = (gone: string[], come: string[]) => [changeBetween(wordsOf(gone), wordsOf(come))];

/** In what was written anew a few words are the same by chance: there each line has become another one, as a whole. */
function changesWithin(gone: string[], come: string[]): Change[] {
  const [old, next] = [wordsOf(gone), wordsOf(come)];
  const changes = changesBetween(old, next);
  const left = changes?.reduce((count, { from, to }) => count - (to - from), old.length) ?? 0;
  if (changes && left > old.length / 2) return changes;
  const pairs = lineByLine({ from: 0, to: gone.length, insert: come });
  return pairs.length > 1 ? inWords(gone, pairs, changesWithin) : [{ from: 0, to: old.length, insert: next }];
}

/** The first line becomes the first of the new ones, and so on. What either has more of goes with the last. */
function lineByLine(change: Change): Change[] {
  const { from, to, insert } = change;
  const last = Math.min(to - from, insert.length) - 1;
  if (last < 1) return [change];
  const pairs = insert
    .slice(0, last)
    .map((line, at) => ({ from: from + at, to: from + at + 1, insert: [line] }));
  return [...pairs, { from: from + last, to, insert: insert.slice(last) }];
}

/** The same for a list without repeats, such as labels. */
export function withListChanges<Item>(
  chosen: readonly Item[],
  from: readonly Item[],
  stored: readonly Item[],
): Item[] {
  const kept = chosen.filter((item) => stored.includes(item) || !from.includes(item));
  return [...new Set([...kept, ...stored.filter((item) => !from.includes(item))])];
}

const SPACES = /(?<=\s)|(?=\s)/;
const LINE_ENDS = /(?<=\n)/;

/** What has to be replaced in the text to make the next one of it. A cursor stays at its words that way. */
export function editsBetween(old: string, next: string): { from: number; to: number; insert: string }[] {
  let pieces = old.split(SPACES);
  let changes = changesBetween(pieces, next.split(SPACES));
  if (!changes) {
    const lines = next.split(LINE_ENDS);
    pieces = old.split(LINE_ENDS);
    changes = (changesBetween(pieces, lines) ?? [changeBetween(pieces, lines)]).flatMap(lineByLine);
  }
  let [piece, end] = [0, 0];
  return changes.map(({ from, to, insert }) => {
    const start = end + pieces.slice(piece, from).join("").length;
    const gone = pieces.slice(from, to).join("");
    [piece, end] = [to, start + gone.length];
    const change = changeBetween(gone, insert.join(""));
    return { ...change, from: start + change.from, to: start + change.to };
  });
}
