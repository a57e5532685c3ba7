import { availableParallelism, loadavg } from "node:os";
import { defineConfig } from "vitest/config";

const shared = {
  env: { TZ: "Europe/Warsaw" },
  // Long enough for a machine that has much else to do.
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 30_000 } },
};

/**
 * A browser test keeps a core and a half busy with its browser and server, and takes a gigabyte. What else the
 * machine does counts too: more at once than it can bear would only make each of them slow.
 */
function browserTestsAtOnce(): number {
  const freeCores = availableParallelism() - loadavg()[0]!;
  const freeGigabytes = process.availableMemory() / 2 ** 30;
  return Math.max(2, Math.floor(Math.min(freeCores / 1.5, freeGigabytes)));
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
          maxWorkers: browserTestsAtOnce(),
          // Another number of workers needs a turn of its own.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
