import { expect, test } from "vitest";
import { EARLIER_PALETTE, nextColor, PALETTE, renewColor } from "./palette.ts";

test("the next colour is the first free one, and all go round again", () => {
  const all = PALETTE.map(({ value }) => value);
  expect(nextColor([])).toBe("#6A8DC3");
  expect(nextColor(["#6a8dc3", "#70B192", "#123456"])).toBe("#68AAB9");
  expect(nextColor([...all, all[0]!])).toBe(all[1]);
});

test("a colour of the earlier palette becomes one of today's", () => {
  expect(renewColor("#7d93b5")).toBe("#6A8DC3");
  expect(renewColor("#123456")).toBe("#123456");
  const today = new Set<string>(PALETTE.map(({ value }) => value));
  expect(Object.values(EARLIER_PALETTE).filter((color) => !today.has(color))).toEqual([]);
});
