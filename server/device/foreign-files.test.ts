import { execFileSync } from "node:child_process";
import { mkdtempSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readForeign } from "./foreign-files.ts";

test.skipIf(process.platform === "win32")("what is no file, or too much of one, keeps nobody waiting", () => {
  const folder = mkdtempSync(join(tmpdir(), "foreign-"));
  const at = (name: string) => join(folder, name);
  writeFileSync(at("file"), "text");
  symlinkSync(at("file"), at("link"));
  symlinkSync("/dev/zero", at("endless"));
  execFileSync("mkfifo", [at("pipe")]);
  const read = (name: string, most?: number) => readForeign(at(name), most)?.toString() ?? null;
  expect([read("file"), read("link"), read("file", 4), read("file", 3)]).toEqual([
    "text",
    "text",
    "text",
    null,
  ]);
  expect(["endless", "pipe", ".", "none"].map((name) => read(name))).toEqual([null, null, null, null]);
});
