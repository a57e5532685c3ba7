import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { test } from "vitest";

test("a process stops also while it waits for a file that gives no answer", async () => {
  const { href } = pathToFileURL(join(import.meta.dirname, "stop.ts"));
  const script = `import { read } from "node:fs"; import { stop } from "${href}"; read(0, () => {}); setTimeout(stop, 50);`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", script], {
    stdio: ["pipe", "ignore", "inherit"],
  });
  await once(child, "exit");
});
