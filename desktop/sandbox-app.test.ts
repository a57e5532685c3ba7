/*
 * Builds the folders of packaged apps in a temporary directory, so that the probe can be followed
 * without Windows' own redirection.
 */
import { mkdirSync, mkdtempSync, readdirSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { sandboxApp } from "./sandbox-app.ts";

test("a packaged app is known by what is written turning up in its own copy of the folder", () => {
  const root = mkdtempSync(join(tmpdir(), "sandbox-"));
  const profile = join(root, "Roaming", "Ombrisk");
  mkdirSync(profile, { recursive: true });
  const copyOf = (name: string) => join(root, "Packages", name, "LocalCache", "Roaming");
  expect(sandboxApp(profile, undefined)).toBeNull();
  expect(sandboxApp(profile, root)).toBeNull();

  // A folder of the right name isn't enough: the probe doesn't turn up in it.
  mkdirSync(join(copyOf("Notes_8wekyb"), "Ombrisk"), { recursive: true });
  expect(sandboxApp(profile, root)).toBeNull();

  mkdirSync(copyOf("Agent.App_pzs8sx"), { recursive: true });
  // Through the link both paths reach one file, so the numbers match.
  symlinkSync(profile, join(copyOf("Agent.App_pzs8sx"), "Ombrisk"), "junction");
  expect(sandboxApp(profile, root)).toBe("Agent.App");
  expect(readdirSync(profile)).toEqual([]);
});
