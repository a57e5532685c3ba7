import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: ["{server,ui,desktop,platform,tools}/**/*.test.{ts,tsx}"],
          env: { TZ: "Europe/Warsaw" },
        },
      },
      {
        test: { name: "e2e", include: ["tests/**/*.test.ts"], testTimeout: 60_000, hookTimeout: 120_000 },
      },
    ],
  },
});
