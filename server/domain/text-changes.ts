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

const linesOf = (text: string) => (text ? text.split("\n") : []);

/** Each has the space before it, also a line's first. What ends a word or a line is apart: others may write on there. */
const wordsOf = (lines: string[]) =>
  lines.flatMap((line) => [...(line ? ` ${line}`.split(/(?=\s|[.,;:!?](?:\s|$))/) : []), "\n"]);

const textOf = (words: string[]) =>
  words
    .join("")
    .replace(/(^|\n) /g, "$1")
    .replace(/\n$/, "");

/** The typed text with what changed elsewhere since it began. Words that both changed stay as typed. */
export function withChanges(typed: string, from: string, stored: string): string {
  const before = wordsOf(linesOf(from));
  const changed = wordChanges(from, stored).map((change) => withBreak(change, before));
  const own = wordChanges(from, typed).filter((change) => !changed.some((other) => isPartOf(change, other)));
  const others = changed.filter((other) =>
    own.every((change) => !goesOnWith(change, other) && (change.to <= other.from || other.to <= change.from)),
  );
  const words: string[][] = [];
  let at = 0;
  // Words that come before another are added before that is replaced.
  const inOrder = [...own, ...others].sort((one, other) => one.from - other.from || one.to - other.to);
  for (const { from, to, insert } of inOrder) {
    words.push(before.slice(at, from), insert);
    at = to;
  }
  return textOf([...words, before.slice(at)].flat());
}

/** A line of which nothing is left goes with its break: what the user has added to it doesn't belong to another one. */
function withBreak(change: Change, words: string[]): Change {
  const { from, to, insert } = change;
  const isWholeLine = from < to && (words[from - 1] ?? "\n") === "\n" && words[to] === "\n";
  return isWholeLine ? { from, to: to + 1, insert: [...insert, "\n"] } : change;
}

/** What was typed may have arrived although no answer came back, and an agent has added to it since. */
const isPartOf = ({ from, to, insert }: Change, other: Change) =>
  from === other.from &&
  to <= other.to &&
  insert.length > 0 &&
  insert.every((word, place) => word === other.insert[place]);

/** Or its user has, who may have left it in the middle of a line or a word. */
const goesOnWith = ({ from, to, insert }: Change, other: Change) =>
  from === other.from &&
  to >= other.to &&
  other.insert.length > 0 &&
  textOf(insert).startsWith(textOf(other.insert));

/** What became of a text's words. Only those of lines that differ are compared, which is quick in a book, too. */
function wordChanges(old: string, next: string): Change[] {
  const lines = linesOf(old);
  let [line, word] = [0, 0];
  const changes = changesBetween(lines, linesOf(next)).flatMap((change) => inPieces(change, lines));
  return changes.flatMap(({ from, to, insert }) => {
    const start = word + wordsOf(lines.slice(line, from)).length;
    [line, word] = [from, start];
    return changesBetween(wordsOf(lines.slice(from, to)), wordsOf(insert)).map((change) => ({
      ...change,
      from: start + change.from,
      to: start + change.to,
    }));
  });
}

/**
 * Line by line where there are too many words to compare at once: a long text that an agent has written anew would be a
 * single change, and lost to whoever has typed a word in the old one.
 */
function inPieces(change: Change, lines: string[]): Change[] {
  const { from, to, insert } = change;
  const last = Math.min(to - from, insert.length) - 1;
  if (last < 1 || wordsOf([...lines.slice(from, to), ...insert]).length <= MOST_STEPS) return [change];
  const pairs = insert
    .slice(0, last)
    .map((line, at) => ({ from: from + at, to: from + at + 1, insert: [line] }));
  return [...pairs, { from: from + last, to, insert: insert.slice(last) }];
}

/** Finding more takes too long. Then all from the first to the last difference counts as one change. */
const MOST_STEPS = 1_000;

/** What became of each line or word that differs, in their order. */
function changesBetween(old: string[], next: string[]): Change[] {
  const parts = diffArrays(old, next, { maxEditLength: MOST_STEPS });
  if (!parts) return [changeBetween(old, next)];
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

/** The same for a list without repeats, such as labels. */
export function withListChanges(
  chosen: readonly string[],
  from: readonly string[],
  stored: readonly string[],
): string[] {
  const kept = chosen.filter((item) => stored.includes(item) || !from.includes(item));
  return [...new Set([...kept, ...stored.filter((item) => !from.includes(item))])];
}

/** What has to be replaced in the text to make the next one of it. A cursor stays at its words that way. */
export function editsBetween(old: string, next: string): { from: number; to: number; insert: string }[] {
  const words = wordsOf(linesOf(old));
  return wordChanges(old, next).map(({ from, to, insert }) => {
    const [before, behind] = [words.slice(0, from), words.slice(to)];
    const text = textOf([...before, ...insert, ...behind]);
    const [start, rest] = [textOf(before).length, textOf(behind).length];
    const change = changeBetween(old.slice(start, old.length - rest), text.slice(start, text.length - rest));
    return { ...change, from: start + change.from, to: start + change.to };
  });
}
