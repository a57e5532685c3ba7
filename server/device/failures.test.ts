import { join } from "node:path";
import { expect, test } from "vitest";
import { dataDir } from "./data-dir.ts";
import { errorText } from "./failures.ts";

test("the user reads of a folder that can't be written, not of a system's codes", () => {
  const refused = (path: string) => Object.assign(new Error(`EACCES: ${path}`), { code: "EACCES", path });
  expect(errorText(refused(join(dataDir(), "device.json.1.tmp")))).toBe(
    `Tavrenly can't write to your plan's folder, ${dataDir()}.`,
  );
  const folder = join(dataDir(), "..", "site");
  expect(errorText(refused(join(folder, "tavrenly.md")))).toBe(`Tavrenly can't write to ${folder}.`);
  expect(errorText(new Error("Task not found"))).toBe("Task not found");
});
