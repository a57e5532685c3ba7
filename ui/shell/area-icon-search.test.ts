import { expect, test } from "vitest";
import { AREA_ICON_GROUPS } from "../../server/domain/icons.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import { AREA_ICON_NAMES_PL, iconLabel, searchAreaIcons } from "./area-icon-search.ts";

test("icons are found by their words, in Polish with and without its letters", () => {
  const ids = Object.values(AREA_ICON_GROUPS).flatMap((icons) => Object.keys(icons));
  expect(Object.keys(AREA_ICON_NAMES_PL)).toEqual(ids);

  const polish = createTranslator("pl");
  expect(searchAreaIcons("kłódka", polish)).toEqual(["lock"]);
  expect(searchAreaIcons("klodka", polish)).toEqual(["lock"]);
  expect(searchAreaIcons("kot", polish)).toEqual(["cat", "anchor"]);
  expect(searchAreaIcons("praca", polish)).toHaveLength(39);

  const english = createTranslator("en");
  expect(searchAreaIcons("git branch", english)).toEqual(["git-branch"]);
  expect(searchAreaIcons("Kot", english)).toEqual([]);
  expect(iconLabel("music-2", "en")).toBe("Music");
});
