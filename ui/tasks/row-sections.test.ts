import { expect, test } from "vitest";
import { rowsWithin } from "./row-sections.tsx";

test("of long sections only the rows near the view are drawn", () => {
  const drawn = (from: number, to: number) =>
    rowsWithin([{ count: 1, rowHeight: 40 }, { count: 0 }, { count: 1000 }], {
      ...{ from, to, head: 10, row: 20 },
    }).map((rows) => `${rows.from}–${rows.to}`);
  // The second section begins at 50, the third at 60 with its first row at 70.
  expect(drawn(-400, 110)).toEqual(["0–1", "0–0", "0–2"]);
  expect(drawn(31, 71)).toEqual(["0–1", "0–0", "0–1"]);
  expect(drawn(1070, 1470)).toEqual(["1–1", "0–0", "50–70"]);
  expect(drawn(20_000, 21_000)).toEqual(["1–1", "0–0", "996–1000"]);
});
