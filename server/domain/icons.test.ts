import { expect, test } from "vitest";
import { AREA_ICON_GROUPS, areaIconOf, findAreaIcons } from "./icons.ts";

test("icons are found by every word of a query", () => {
  const cases: [query: string, found: string][] = [
    ["rocket", "rocket"],
    ["coffee cup", "coffee"],
    ["money", "landmark wallet piggy-bank coins banknote dollar-sign euro bitcoin hand-coins"],
    ["git", "git-branch git-merge git-pull-request qr-code bitcoin tv"],
    [" GIT  branch", "git-branch"],
    ["brain ai", "brain brain-circuit"],
    ["xyz", ""],
  ];
  for (const [query, found] of cases) expect(findAreaIcons(query).join(" "), query).toBe(found);
  expect(findAreaIcons("work")).toHaveLength(11);
  expect(findAreaIcons("car")).toEqual(expect.arrayContaining(["car", "carrot", "caravan", "credit-card"]));
  expect(findAreaIcons("  ")).toEqual(Object.values(AREA_ICON_GROUPS).flatMap(Object.keys));
  expect(findAreaIcons("")).toHaveLength(330);
});

test("only an exact id is an area's icon", () => {
  expect(["dice-5", "Rocket", "rocket ", "constructor", 5, null].map(areaIconOf)).toEqual([
    "dice-5",
    ...Array(5).fill(null),
  ]);
});
