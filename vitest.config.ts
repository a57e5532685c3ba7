import { availableParallelism, cpus } from "node:os";
import { setTimeout as pause } from "node:timers/promises";
import { defineConfig } from "vitest/config";

const shared = {
  env: { TZ: "Europe/Warsaw" },
  // Long enough for a machine that has much else to do.
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 30_000 } },
};

/**
 * A browser test keeps a core busy with its browser and server, and takes a gigabyte. What else the machine does counts
 * too: more at once than it can bear would only make each of them slow. It does so now, as the load of the last minute
 * is mostly that of our own build.
 */
async function browserTestsAtOnce(): Promise<number> {
  const before = coreTimes();
  await pause(500);
  const after = coreTimes();
  const freeShare = (after.idle - before.idle) / (after.all - before.all);
  const freeGigabytes = process.availableMemory() / 2 ** 30;
  return Math.max(2, Math.floor(Math.min(availableParallelism() * freeShare * 0.8, freeGigabytes)));
}

function coreTimes() {
  const times = cpus().map((core) => core.times);
  const sum = (amounts: number[]) => amounts.reduce((total, amount) => total + amount, 0);
  return { idle: sum(times.map(({ idle }) => idle)), all: sum(times.flatMap((time) => Object.values(time))) };
}

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...shared,
          name: "unit",
          include: ["{server,ui,desktop,platform,tools}/**/*.test.{ts,tsx}"],
          // The build carries some of the sources along.
          exclude: ["**/node_modules/**", "**/.next/**"],
          globalSetup: "tests/temp-folder.ts",
          setupFiles: "tests/as-new.ts",
          isolate: false,
        },
      },
      {
        test: {
          ...shared,
          name: "e2e",
          include: ["tests/**/*.test.ts"],
          globalSetup: ["tests/temp-folder.ts", "tests/prepare.ts"],
          setupFiles: "tests/setup.ts",
          maxWorkers: await browserTestsAtOnce(),
          // Another number of workers needs a turn of its own.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
