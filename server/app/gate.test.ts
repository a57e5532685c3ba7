import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";

vi.mock("next/headers.js", async (actual) => ({
  ...(await actual<object>()),
  cookies: async () => ({ getAll: () => [] }),
}));

afterEach(() => vi.unstubAllEnvs());

test("without an account the planner opens once the user has chosen so, and never on the hosted service", async () => {
  vi.stubEnv("OMBRISK_DB", join(mkdtempSync(join(tmpdir(), "gate-")), "planner.db"));
  const { updateDevice } = await import("../device/config.ts");
  const { signInStep } = await import("./gate.ts");
  expect(await signInStep()).toBe("/login");
  updateDevice({ withoutAccount: true });
  expect(await signInStep()).toBe(null);

  vi.stubEnv("OMBRISK_MODE", "web");
  vi.resetModules();
  expect(await (await import("./gate.ts")).signInStep()).toBe("/login");
});
