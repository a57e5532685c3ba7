import { expect, test } from "vitest";
import { createTranslator } from "../../../server/domain/translate.ts";
import { monthMarks, placeOnTrack, relativeDay } from "./track.ts";

test("project targets stand along the next ninety days", () => {
  expect([-1, 45, 100].map(placeOnTrack)).toEqual([0, 50, 100]);
  expect(monthMarks("2026-12-23")).toEqual([
    { day: "2027-01-01", left: 10 },
    { day: "2027-02-01", left: (40 / 90) * 100 },
    { day: "2027-03-01", left: (68 / 90) * 100 },
  ]);
  const t = createTranslator("en");
  expect([-3, -1, 0, 1, 13, 14, 100].map((days) => relativeDay(days, t)).join(" · ")).toBe(
    "3 days ago · yesterday · today · tomorrow · in 13 days · in 2 weeks · in 14 weeks",
  );
});
