import { expect, test } from "vitest";
import { areaPictureOf, areaPictureProblem, deriveKey, renamedKey } from "./areas.ts";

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

test("an area picture is a PNG of at most 64 by 64 pixels", () => {
  const png = (width: number, height: number) => {
    const head = Buffer.from("89504e470d0a1a0a0000000d494844520000000000000000", "hex");
    head.writeUInt32BE(width, 16);
    head.writeUInt32BE(height, 20);
    return head.toString("base64");
  };
  expect(areaPictureProblem(png(1, 1))).toBeNull();
  expect(areaPictureOf(png(64, 64))).toBe(png(64, 64));
  expect(areaPictureProblem(png(64, 65))).toBe("A picture is 64 pixels wide and high at most.");
  expect(areaPictureProblem(png(0, 5))).toBe("A picture is 64 pixels wide and high at most.");
  expect(areaPictureProblem("a".repeat(40_000))).toBe("That picture is too big.");
  for (const other of ["/9j/4AAQSkZJRgABAQAAAQAB", `${png(1, 1)}A`, "iVBORw0KGgo=", `${png(1, 1)}<><>`]) {
    expect(areaPictureProblem(other)).toBe("That isn't a PNG picture.");
  }
  expect([areaPictureOf(""), areaPictureOf(null)]).toEqual([null, null]);
});
