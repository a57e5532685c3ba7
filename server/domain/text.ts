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

/** Signs that nobody sees, of which some turn the order of what follows them around. */
const UNSEEN = /[^\P{Cc}\u0080-\u009f]|[\u202a-\u202e\u2066-\u2069]/gu;

/** What a program calls itself, as people may read it; "" for what is no text. */
export function shownName(value: unknown, max = 100): string {
  return typeof value === "string" ? cut(value.replace(UNSEEN, "").trim(), max).trim() : "";
}

/** The texts of a list, an empty list for what is no list. */
export function strings(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
}

/** A text as it is compared with others, apart from case and white space. */
export const plainText = (text: string) => text.toLowerCase().replace(/\s+/g, " ").trim();

export const sameText = (one: string, other: string) => plainText(one) === plainText(other);
