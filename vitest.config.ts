import { defineConfig } from "vitest/config";

const env = { TZ: "Europe/Warsaw" };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: ["{server,ui,desktop,platform,tools}/**/*.test.{ts,tsx}"],
          env,
          globalSetup: "tests/temp-folder.ts",
        },
      },
      {
        test: {
          name: "e2e",
          include: ["tests/**/*.test.ts"],
          env,
          globalSetup: ["tests/temp-folder.ts", "tests/prepare.ts"],
          setupFiles: "tests/setup.ts",
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 10_000 } },
        },
      },
    ],
  },
});
