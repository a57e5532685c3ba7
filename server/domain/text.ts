const characters = new Intl.Segmenter();

/**
 * The first `max` UTF-16 units of a text, fewer where the last character as a person sees it, such as an
 * emoji, would be halved. U+0000 goes: the cloud's database takes no text that holds it.
 */
export function cut(text: string, max: number): string {
  const clean = text.replaceAll("\0", "");
  if (clean.length <= max) return clean;
  return clean.slice(0, characters.segment(clean).containing(max)?.index);
}

/** The order of dates and other texts that no person wrote. */
export const byText = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);

/** Any value as a text on one line, "" for what is no text. */
export function oneLine(value: unknown, max: number): string {
  if (typeof value !== "string") return "";
  return cut(value.replace(/[\s\p{Cc}]+/gu, " ").trim(), max);
}

/** What is left of a text that may stand in a command line: letters, digits and signs without a meaning there. */
export function safeText(text: string, max = 400): string {
  const plain = text.normalize("NFC").replace(/\s+/g, " ");
  return cut(
    plain
      .replace(/[^\p{L}\p{Nd} .,:_·/-]/gu, "")
      .replace(/ +/g, " ")
      .trim(),
    max,
  );
}

/** Any value as a text that keeps its spaces, with one for each ASCII control character. */
export function printable(value: unknown, max: number): string {
  if (typeof value !== "string") return "";
  return cut(value.replace(/[^\P{Cc}\u0080-\u009f]/gu, " "), max);
}

/** The texts of a list, an empty list for what is no list. */
export function strings(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
}

/** A text as it is compared with others, apart from case and white space. */
export const plainText = (text: string) => text.toLowerCase().replace(/\s+/g, " ").trim();

export const sameText = (one: string, other: string) => plainText(one) === plainText(other);

/** What has to be replaced in a text, or in a list of its lines, to make the next one of it: as little as possible. */
export function changeBetween<Text extends string | string[]>(old: Text, next: Text) {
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
  const own = changesBetween(before, linesOf(typed));
  const others = changesBetween(before, linesOf(stored)).filter((other) =>
    own.every((change) => (change.to <= other.from || other.to <= change.from) && !isSame(change, other)),
  );
  const lines: string[] = [];
  let at = 0;
  for (const { from, to, insert } of [...own, ...others].sort((one, other) => one.from - other.from)) {
    lines.push(...before.slice(at, from), ...insert);
    at = to;
  }
  return [...lines, ...before.slice(at)].join("\n");
}

/** What was typed may have arrived although no answer came back: then both sides added it. */
const isSame = (one: Change, other: Change) =>
  one.from === other.from && one.insert.join("\n") === other.insert.join("\n");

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
