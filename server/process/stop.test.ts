import { spawn } from "node:child_process";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";

test("a process that waits for a file that gives no answer stops all the same, and closes what it holds", async () => {
  const { href } = pathToFileURL(join(import.meta.dirname, "stop.ts"));
  const script = `
    import { read, writeSync } from "node:fs";
    import { stop } from "${href}";
    process.on("exit", () => writeSync(1, "closed"));
    read(0, () => {});
    setTimeout(stop, 50);`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", script], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  expect((await child.stdout.toArray()).join("")).toBe("closed");
});
