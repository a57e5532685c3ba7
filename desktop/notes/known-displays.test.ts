/*
 * Checks how displays are matched with those known before, by id, looks and order, and that absent
 * ones stay known.
 */
import { expect, test } from "vitest";
import { type KnownDisplay, recognise } from "./known-displays.ts";

/**
 * The height is the same for all, so only id, label and width tell them apart.
 */
const display = (id: string, label: string, width = 1920): KnownDisplay => ({
  id,
  label,
  width,
  height: 1080,
});

test("a display is known by its looks, and equal ones by their order", () => {
  const [left, right, laptop] = [display("1", "Dell"), display("2", "Dell"), display("3", "", 2880)];
  const cases: [now: KnownDisplay[], newIds: Record<string, string>][] = [
    [[left, right, laptop], {}],
    [[display("8", "Dell"), display("7", "Dell"), display("9", "", 2881)], { 1: "8", 2: "7", 3: "9" }],
    // The others are at the office.
    [[display("5", "", 2880)], { 3: "5" }],
    // It has got another resolution.
    [[left, right, display("3", "", 1440)], {}],
    [[display("3", "Dell"), display("1", "", 2880)], { 1: "3", 3: "1" }],
  ];
  for (const [now, newIds] of cases) {
    // Each case starts from the same three displays, so none depends on the one before.
    const found = recognise([left, right, laptop], now);
    expect(Object.fromEntries(found.newIds)).toEqual(newIds);
    expect(found.known).toHaveLength(3);
  }
  // A stranger has the id of a display that is away.
  const { newIds, known } = recognise([left], [display("1", "Beamer")]);
  // The made-up id contains the time, so it is read from the result.
  expect(known).toEqual([display("1", "Beamer"), display(newIds.get("1")!, "Dell")]);
  expect(recognise(known, [display("4", "Dell")]).newIds.get(newIds.get("1")!)).toBe("4");
});
