import { spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { expect, test } from "vitest";

test("a process that rests gives back what its work took", async () => {
  const worker = spawn(process.execPath, [join(import.meta.dirname, "memory.testing.ts")]);
  const taken: number[] = [];
  for await (const line of createInterface(worker.stdout)) {
    taken.push(Number(line));
    if (taken.at(-1)! < taken[0]! / 2) break;
  }
  worker.kill();
  expect(taken.length).toBeGreaterThan(1);
});
