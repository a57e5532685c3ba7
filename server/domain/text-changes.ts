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

/** The typed text with the lines that changed elsewhere since it began. Lines that both changed stay as typed. */
export function withChanges(typed: string, from: string, stored: string): string {
  const before = linesOf(from);
  const changed = changesBetween(before, linesOf(stored));
  const own = changesBetween(before, linesOf(typed)).filter(
    (change) => !changed.some((other) => isPartOf(change, other)),
  );
  const others = changed.filter((other) =>
    own.every((change) => !isPartOf(other, change) && (change.to <= other.from || other.to <= change.from)),
  );
  const lines: string[] = [];
  let at = 0;
  // Lines that come before another are added before that is replaced.
  const inOrder = [...own, ...others].sort((one, other) => one.from - other.from || one.to - other.to);
  for (const { from, to, insert } of inOrder) {
    lines.push(...before.slice(at, from), ...insert);
    at = to;
  }
  return [...lines, ...before.slice(at)].join("\n");
}

/** What was typed may have arrived although no answer came back, and its user or an agent have added to it since. */
const isPartOf = ({ from, to, insert }: Change, other: Change) =>
  from === other.from &&
  to <= other.to &&
  insert.length > 0 &&
  insert.every((line, place) => line === other.insert[place]);

/** Comparing every line with every other takes too long in a book. There all lines from first to last change count. */
const COMPARED = 1_000_000;

/** What became of each line that differs, in their order. */
function changesBetween(old: string[], next: string[]): Change[] {
  const all = changeBetween(old, next);
  const [gone, come] = [old.slice(all.from, all.to), all.insert];
  if (gone.length + come.length === 0) return [];
  if (gone.length * come.length > COMPARED) return [all];
  // How many lines the rests from here on have in common.
  const common = Array.from({ length: gone.length + 1 }, () => new Uint32Array(come.length + 1));
  for (let i = gone.length - 1; i >= 0; i--) {
    for (let j = come.length - 1; j >= 0; j--) {
      const skipped = Math.max(common[i + 1]![j]!, common[i]![j + 1]!);
      common[i]![j] = gone[i] === come[j] ? common[i + 1]![j + 1]! + 1 : skipped;
    }
  }
  const changes: Change[] = [];
  let [i, j] = [0, 0];
  while (i < gone.length || j < come.length) {
    const [start, first] = [i, j];
    while (i < gone.length || j < come.length) {
      if (i < gone.length && j < come.length && gone[i] === come[j]) break;
      if (j === come.length || (i < gone.length && common[i + 1]![j]! >= common[i]![j + 1]!)) i++;
      else j++;
    }
    // Line by line, so that a line which both sides changed takes none of its neighbours with it.
    const pairs = Math.min(i - start, j - first);
    for (let line = 0; line < pairs; line++) {
      const from = all.from + start + line;
      changes.push({ from, to: from + 1, insert: [come[first + line]!] });
    }
    if (i - start !== j - first) {
      const insert = come.slice(first + pairs, j);
      changes.push({ from: all.from + start + pairs, to: all.from + i, insert });
    }
    while (i < gone.length && j < come.length && gone[i] === come[j]) {
      i++;
      j++;
    }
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
  const lines = old.split("\n");
  const starts = [0];
  for (const line of lines) starts.push(starts.at(-1)! + line.length + 1);
  return changesBetween(lines, next.split("\n")).map(({ from, to, insert }) => {
    const start = starts[from]!;
    if (to - from === 1 && insert.length === 1) {
      const within = changeBetween(lines[from]!, insert[0]!);
      return { ...within, from: start + within.from, to: start + within.to };
    }
    // A line goes with the break after it, at the end of the text with the one before.
    if (to < lines.length) {
      return { from: start, to: starts[to]!, insert: insert.map((line) => `${line}\n`).join("") };
    }
    if (from > 0) {
      return { from: start - 1, to: old.length, insert: insert.map((line) => `\n${line}`).join("") };
    }
    return { from: 0, to: old.length, insert: insert.join("\n") };
  });
}
