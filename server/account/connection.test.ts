import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "cloud-"));
  vi.stubEnv("OMBRISK_DB", join(folder, "planner.db"));
  vi.resetModules();
});
vi.mock("next/headers.js", async (actual) => ({
  ...(await actual<object>()),
  cookies: async () => ({ getAll: () => [] }),
}));

afterEach(() => vi.unstubAllEnvs());

test("without a sign-in the desktop works on its own store, and the hosted service refuses", async () => {
  const desktop = await import("./connection.ts");
  expect([await desktop.authState(), await desktop.usesCloud()]).toEqual([null, false]);
  expect((await desktop.activeDevice()).userId).toBe(null);
  await expect(desktop.requirePlannerAccess()).rejects.toThrow("Sign in to Tavrenly first.");
  await expect(desktop.requireAal2()).rejects.toThrow("Sign in to Tavrenly first.");

  vi.stubEnv("OMBRISK_MODE", "web");
  vi.resetModules();
  const web = await import("./connection.ts");
  expect([await web.authState(), await web.usesCloud()]).toEqual([null, true]);
  await expect(web.activeDevice()).rejects.toMatchObject({ name: "NotSignedIn" });
});

test("a stored sign-in that can't be read is a failure, never the local planner", async () => {
  const { usesCloud } = await import("./connection.ts");
  writeFileSync(join(folder, "session.json"), "tavrenly-encrypted-v1:AAAA");
  await expect(usesCloud()).rejects.toThrow("only the Tavrenly desktop app can open it");
});

test("addresses come from the environment, where an empty variable counts as none", async () => {
  const { cloudMcpUrl, supabaseConfig } = await import("./service.ts");
  const own = supabaseConfig();
  vi.stubEnv("SUPABASE_URL", "");
  expect(supabaseConfig()).toEqual(own);
  for (const copied of [
    "plan.supabase.co",
    "https://plan.supabase.co/",
    " https://plan.supabase.co/rest/v1/",
  ]) {
    vi.stubEnv("SUPABASE_URL", copied);
    expect(supabaseConfig().url).toBe("https://plan.supabase.co");
  }
  vi.stubEnv("OMBRISK_CLOUD_ORIGIN", "https://cloud.example.com");
  vi.stubEnv("OMBRISK_PUBLIC_ORIGIN", "");
  expect(cloudMcpUrl()).toBe("https://cloud.example.com/api/mcp");
  vi.stubEnv("OMBRISK_PUBLIC_ORIGIN", "https://plan.example.com//");
  expect(cloudMcpUrl()).toBe("https://plan.example.com/api/mcp");
});
