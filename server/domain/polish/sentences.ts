type Template = {
  key: string;
  /** The text between the placeholders, with the text before the first and after the last. */
  pieces: string[];
  /** The numbers of the placeholders, as they stand. */
  indices: number[];
  /** How many characters the pieces have. */
  fixed: number;
};

const PLACEHOLDER = /\{(\d+)\}/;

function templateOf(key: string): Template {
  const parts = key.split(PLACEHOLDER);
  const pieces = parts.filter((_, at) => at % 2 === 0);
  return {
    key,
    pieces,
    indices: parts.filter((_, at) => at % 2 === 1).map(Number),
    fixed: pieces.join("").length,
  };
}

/** Puts the values into a text. Nothing in a value is read as a placeholder. */
export function fill(text: string, values: readonly unknown[]): string {
  return text.replace(/\{(\d+)\}/g, (placeholder, index) =>
    index in values ? String(values[index] ?? "") : placeholder,
  );
}

/** What stands in the placeholders when the template gave this text, each as short as the rest allows. */
function capturesOf({ pieces }: Template, text: string): string[] | null {
  const first = pieces[0]!;
  const last = pieces.at(-1)!;
  const end = text.length - last.length;
  if (end < first.length || !text.startsWith(first) || !text.endsWith(last)) return null;
  const captures: string[] = [];
  let from = first.length;
  for (const piece of pieces.slice(1, -1)) {
    const at = text.indexOf(piece, from);
    if (at < 0 || at + piece.length > end) return null;
    captures.push(text.slice(from, at));
    from = at + piece.length;
  }
  captures.push(text.slice(from, end));
  return captures;
}

/** Whether it is surely the planner's own sentence, and no title, path or note that stands in one. */
const isSentence = (key: string, fixed: number) => key.endsWith(".") && fixed >= 20;

/** "Merged Home into Work" holds names that the user gave, though both words have an entry. */
const couldBeName = (text: string) => /^\p{Lu}\S*(?: \S+)?(?<![.!?…])$/u.test(text);

/**
 * Whether the template says enough to be recognised by. One of little words, as "{0} in {1}", fits many a
 * sentence that it never gave, so it has to make up a good part of the text.
 */
const tells = ({ pieces, fixed }: Template, text: string) =>
  fixed * 4 >= text.length || pieces.some((piece) => /[a-z]{4}|[a-z]{3}.*[a-z]{3}/i.test(piece));

/**
 * Translates sentences that were written in English with their values already in them. `dayOf` gives what is said
 * for a value that is a day. `ownNames` look like names that the user gave, and are the planner's.
 */
export function sentenceTranslator(
  texts: ReadonlyMap<string, string>,
  dayOf: (value: string) => string | null = () => null,
  ownNames: readonly string[] = [],
): (sentence: string) => string {
  const templates = [...texts.keys()]
    .filter((key) => PLACEHOLDER.test(key))
    .map(templateOf)
    .sort((one, other) => other.key.length - one.key.length);
  let translations: { whole: Set<string>; templates: Template[] } | undefined;

  /** Whether a Polish text fits at least as well as an English one with so many fixed characters. */
  function isPolish(text: string, fixed: number): boolean {
    translations ??= {
      whole: new Set(texts.values()),
      templates: [...texts.values()].filter((value) => PLACEHOLDER.test(value)).map(templateOf),
    };
    return (
      translations.whole.has(text) ||
      translations.templates.some((template) => template.fixed >= fixed && capturesOf(template, text))
    );
  }

  const templateFor = (text: string, inside: boolean) =>
    templates.find(
      (template) =>
        (!inside || isSentence(template.key, template.fixed)) &&
        capturesOf(template, text) &&
        tells(template, text),
    );

  /** How many characters of the text are known. */
  const known = (text: string, inside: boolean) =>
    texts.has(text) ? text.length : (templateFor(text, inside)?.fixed ?? 0);

  /** The end of the text, when it is a sentence with an entry of its own: answers may bring fixed hints. */
  function hintOf(text: string): string | undefined {
    for (let stop = text.indexOf(". "); stop >= 0; stop = text.indexOf(". ", stop + 1)) {
      const rest = text.slice(stop + 2);
      if (isSentence(rest, rest.length) && texts.has(rest)) return rest;
    }
  }

  /** `inside`: the text stands in a sentence, so it may be somebody's own words. */
  function translated(text: string, inside: boolean): string {
    if (inside && couldBeName(text) && !ownNames.includes(text)) return text;
    const whole = texts.get(text);
    if (whole !== undefined) return whole;

    const template = templateFor(text, inside);
    const hint = hintOf(text);
    if (hint && hint.length > (template?.fixed ?? 0)) {
      const answer = text.slice(0, -hint.length - 1);
      // The full stop may be the answer's own or have come with the hint.
      const bare = answer.slice(0, -1);
      const shown =
        hintOf(answer) || known(answer, inside) > known(bare, inside) + 1
          ? translated(answer, inside)
          : `${translated(bare, inside)}.`;
      return `${shown} ${texts.get(hint)}`;
    }
    if (!template || isPolish(text, template.fixed)) return text;

    const values: string[] = [];
    for (const [at, capture] of capturesOf(template, text)!.entries()) {
      values[template.indices[at]!] = dayOf(capture) ?? translated(capture, true);
    }
    return fill(texts.get(template.key)!, values);
  }

  return (sentence) => translated(sentence, false);
}
