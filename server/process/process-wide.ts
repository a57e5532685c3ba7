/**
 * The one value called `name` in this server process, made at its first use. The framework loads shared
 * modules once for each bundle, so a module variable would exist several times.
 */
export function processWide<T>(name: string, make: () => T): T {
  const all = globalThis as Record<symbol, unknown>;
  const key = Symbol.for(`tavrenly.${name}`);
  if (!(key in all)) all[key] = make();
  return all[key] as T;
}
