import groups from "./icons.json" with { type: "json" };

/** The icons an area can have, by group, each with the English words it is found by. All are in offered order. */
export const AREA_ICON_GROUPS: Readonly<Record<string, Readonly<Record<string, string>>>> = groups;

const WORDS = new Map(Object.values(AREA_ICON_GROUPS).flatMap((icons) => Object.entries(icons)));

export function isAreaIcon(value: unknown): value is string {
  return WORDS.has(value as string);
}

export function areaIconOf(value: unknown): string | null {
  return isAreaIcon(value) ? value : null;
}

/** The icons that every word of the query is part of. All of them for a query without words. */
export function findAreaIcons(query: string): string[] {
  const wanted = query.toLowerCase().split(/\s+/).filter(Boolean);
  return [...WORDS]
    .filter(([id, words]) => wanted.every((word) => id.includes(word) || words.includes(word)))
    .map(([id]) => id);
}
