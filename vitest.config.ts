import { defineConfig } from "vitest/config";

const shared = {
  env: { TZ: "Europe/Warsaw" },
  // Long enough for a machine that has much else to do.
  testTimeout: 60_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 10_000 } },
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...shared,
          name: "unit",
          include: ["{server,ui,desktop,platform,tools}/**/*.test.{ts,tsx}"],
          globalSetup: "tests/temp-folder.ts",
        },
      },
      {
        test: {
          ...shared,
          name: "e2e",
          include: ["tests/**/*.test.ts"],
          globalSetup: ["tests/temp-folder.ts", "tests/prepare.ts"],
          setupFiles: "tests/setup.ts",
        },
      },
    ],
  },
});
