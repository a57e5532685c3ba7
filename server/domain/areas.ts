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
