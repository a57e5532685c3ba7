import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readState, visibleBounds, writeState } from "./window-state.ts";

test("a write keeps what else the file holds, and a damaged file is as good as none", () => {
  const file = join(mkdtempSync(join(tmpdir(), "state-")), "window-state.json");
  expect(readState(file)).toEqual({});
  const layouts = { taskNoteLayouts: { local: { 1: { size: "small" } } } };
  writeFileSync(file, JSON.stringify({ ...layouts, theme: "dark" }));
  writeState(file, { theme: "light" });
  expect(readFileSync(file, "utf8")).toBe(JSON.stringify({ ...layouts, theme: "light" }, null, 2));

  for (const damaged of ["{", "[1]", "null", ""]) {
    writeFileSync(file, damaged);
    expect(readState(file)).toEqual({});
  }
  writeState(file, { language: "pl" });
  expect(readState(file)).toEqual({ language: "pl" });
});

test("a window opens where it was as long as it can be seen and dragged there", () => {
  const area = { x: 100, y: 30, width: 1600, height: 1000 };
  const size = { width: 1000, height: 700 };
  const isKept = (x: number, y: number) => visibleBounds({ x, y, ...size }, () => area) !== null;
  const edges = [
    [1619, 1620, "x"],
    [-819, -820, "x"],
    [969, 970, "y"],
    [20, 19, "y"],
  ] as const;
  for (const [kept, dropped, axis] of edges) {
    const at = (value: number): [number, number] => (axis === "x" ? [value, 200] : [200, value]);
    expect([isKept(...at(kept)), isKept(...at(dropped))], `${axis} ${kept}`).toEqual([true, false]);
  }
  expect(visibleBounds(undefined, () => area)).toBeNull();
  for (const damaged of [
    { x: 200, y: 200 },
    { x: 200, y: null, ...size },
    { x: 200, y: 200, ...size, width: 1e300 },
  ]) {
    expect(visibleBounds(damaged as never, () => area)).toBeNull();
  }
});
