/** A new area's key, which none of `taken` is: HOM for Home, HO2 for the next that would be HOM. */
export function deriveKey(name: string, taken: ReadonlySet<string>): string {
  const letters = name.toUpperCase().replace(/[^A-Z]/g, "");
  const consonants = letters.slice(1).replace(/[AEIOUY]/g, "");
  let key = letters.length > 3 ? letters[0] + consonants.slice(0, 2) : letters;
  if (key.length < 3) key = letters.slice(0, 3).padEnd(3, "X");
  if (!taken.has(key)) return key;
  const start = key.slice(0, 2);
  let number = 2;
  while (taken.has(start + number)) number++;
  return start + number;
}

/** An area renamed to something that gives its present key keeps it, numbered or not. */
export function renamedKey(name: string, current: string, others: ReadonlySet<string>): string {
  const own = deriveKey(name, new Set());
  const numbered = current.startsWith(own.slice(0, 2)) && /^\d+$/.test(current.slice(2));
  return current === own || numbered ? current : deriveKey(name, others);
}

/** An area's own picture is a small PNG, kept as base64 text. */
export function areaPictureProblem(picture: string): string | null {
  if (picture.length > 32_768) return "That picture is too big.";
  const size = pngSize(picture);
  if (!size) return "That isn't a PNG picture.";
  const fits = size.every((side) => side >= 1 && side <= 64);
  return fits ? null : "A picture is 64 pixels wide and high at most.";
}

export function areaPictureOf(value: unknown): string | null {
  return typeof value === "string" && value !== "" && !areaPictureProblem(value) ? value : null;
}

function pngSize(base64: string): [width: number, height: number] | null {
  if (base64.length % 4 !== 0 || !/^iVBORw0KGgo[A-Za-z0-9+/]*={0,2}$/.test(base64)) return null;
  const head = atob(base64.slice(0, 32));
  if (head.slice(12, 16) !== "IHDR") return null;
  const number = (at: number) =>
    [0, 1, 2, 3].reduce((sum, i) => sum * 256 + (head.charCodeAt(at + i) || 0), 0);
  return [number(16), number(20)];
}
