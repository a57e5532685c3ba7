import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readPatch, removeDiffFiles } from "./diffs.ts";
import { removeImageFiles } from "./images.ts";

test("only the files that are named are read or removed, and no name leads out of their folder", () => {
  const folder = mkdtempSync(join(tmpdir(), "diffs-"));
  process.env.OMBRISK_DB = join(folder, "ombrisk.db");
  const [one, two] = ["0123456789abcdef", "fedcba9876543210"];
  const files = {
    diffs: [`${one}.base.json`, `${one}.patch`, `${two}.base.json`, `${two}.patch`],
    attachments: [`${one}.png`, `${two}.webp`],
  };
  for (const [room, names] of Object.entries(files)) {
    mkdirSync(join(folder, room));
    for (const name of names) writeFileSync(join(folder, room, name), name);
  }
  writeFileSync(join(folder, "secret.patch"), "secret");

  expect(readPatch(two)).toBe(`${two}.patch`);
  for (const id of ["../secret", two.toUpperCase(), "0000000000000000"]) expect(readPatch(id)).toBeNull();

  removeDiffFiles([one, "../secret"], ["../secret", two, two]);
  removeImageFiles([`${one}.png`, `../diffs/${one}.patch`, `${two}.png`]);
  expect(readdirSync(join(folder, "diffs")).sort()).toEqual([`${one}.patch`, `${two}.base.json`]);
  expect(readdirSync(join(folder, "attachments"))).toEqual([`${two}.webp`]);
  expect(readdirSync(folder)).toContain("secret.patch");
});
