import { AREA_ICON_GROUPS, findAreaIcons } from "../../server/domain/icons.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Language } from "../../server/domain/types.ts";
import namesPl from "./area-icon-names.json" with { type: "json" };

export const AREA_ICON_NAMES_PL: Readonly<Record<string, string>> = namesPl;

/** So that "klodka" finds "Kłódka". */
function foldForSearch(text: string): string {
  return text.toLowerCase().normalize("NFD").replace(/\p{M}/gu, "").replaceAll("ł", "l");
}

export function iconLabel(id: string, language: Language): string {
  if (language === "pl") return AREA_ICON_NAMES_PL[id] ?? id;
  const name = id.replace(/-\d+$/, "").replaceAll("-", " ");
  return name.charAt(0).toUpperCase() + name.slice(1);
}

/** The icons that the words mean, in the catalogue's order. In Polish also by their Polish names and groups. */
export function searchAreaIcons(query: string, t: Translator): string[] {
  if (t.language === "en") return findAreaIcons(query);
  const words = foldForSearch(query).split(/\s+/).filter(Boolean);
  return Object.entries(AREA_ICON_GROUPS).flatMap(([group, icons]) =>
    Object.entries(icons).flatMap(([id, english]) => {
      const text = foldForSearch([iconLabel(id, t.language), t(group), id, english].join(" "));
      return words.every((word) => text.includes(word)) ? id : [];
    }),
  );
}
