import { expect, test } from "vitest";
import { deriveKey, renamedKey } from "./areas.ts";

test("an area's key comes from its name and clashes with none", () => {
  const cases: [name: string, key: string, taken?: string[]][] = [
    ["Home", "HOM"],
    ["Work", "WRK"],
    ["Health", "HLT"],
    ["Finance", "FNN"],
    ["Side projects", "SDP"],
    ["Yoga", "YOG"],
    ["Joy", "JOY"],
    ["AI", "AIX"],
    ["2026", "XXX"],
    ["Łódź", "DXX"],
    ["Straße", "STR"],
    ["", "XXX"],
    ["Home", "HO4", ["HOM", "HO2", "HO3"]],
    ["Home", "HO10", ["HOM", ..."23456789"].map((key) => (key === "HOM" ? key : `HO${key}`))],
  ];
  for (const [name, key, taken = []] of cases) expect(deriveKey(name, new Set(taken)), name).toBe(key);
});

test("a rename keeps a key that still fits", () => {
  const cases: [name: string, current: string, others: string[], key: string][] = [
    ["home ", "HOM", [], "HOM"],
    ["HOME", "HO2", ["HOM"], "HO2"],
    ["Homes", "HO2", ["HOM"], "HMS"],
    ["Homework", "HOM", [], "HMW"],
    ["Homework", "HOM", ["HMW"], "HM2"],
  ];
  for (const [name, current, others, key] of cases) {
    expect(renamedKey(name, current, new Set(others)), name).toBe(key);
  }
});
