import { expect, test } from "vitest";
import type { PaletteTask } from "../../server/app/data/shell.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import { paletteItems } from "./palette-items.ts";

test("open tasks are found before the closed ones, twelve in all, but the one whose key was typed is first", () => {
  const task = (number: number, status: PaletteTask["status"]): PaletteTask => ({
    key: `HOM-${number}`,
    title: "Water the plants",
    status,
    href: "",
  });
  const closed = Array.from({ length: 20 }, (_, place) => task(place, place % 2 ? "done" : "canceled"));
  const found = (tasks: PaletteTask[], typed = "water") =>
    paletteItems(typed, [], tasks, createTranslator("en")).map(({ id }) => id);
  const few = found([...closed, task(30, "todo"), task(31, "progress")]);
  expect([few.length, ...few.slice(0, 3)]).toEqual([12, "HOM-30", "HOM-31", "HOM-0"]);
  const many = found([...closed, ...closed.map((_, place) => task(40 + place, "todo"))]);
  expect([many.length, many[0], many.at(-1)]).toEqual([12, "HOM-40", "HOM-51"]);
  const named = found([task(10, "todo"), task(11, "todo"), task(1, "done")], "hom-1 ");
  expect(named).toEqual(["HOM-1", "HOM-10", "HOM-11"]);
});
