/*
 * Checks the identity a folder gets from its repository and which working copy it belongs to. The
 * tests write git's own files by hand under one temporary folder, so no git command runs.
 */
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { mainCheckout, repoIdentity } from "./repository.ts";

/**
 * The real path is taken because the system's temporary folder can be a link, and the tests
 * compare whole paths.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), "repository-")));

function write(path: string, text: string): void {
  mkdirSync(dirname(join(base, path)), { recursive: true });
  writeFileSync(join(base, path), text);
}

const folder = (path: string) => {
  mkdirSync(join(base, path), { recursive: true });
  return join(base, path);
};

test("a folder below the top one adds its place, and one that can't be written so has no identity", () => {
  write("shop/.git/config", '[remote "origin"]\nurl = https://example.com/ann/shop#readme');
  expect(repoIdentity(folder("shop/Web App/src"))).toBe("example.com/ann/shop#web app/src");
  expect(repoIdentity(folder("shop/web (old)"))).toBeNull();
  expect(repoIdentity(folder("elsewhere"))).toBeNull();
});

test("a linked worktree belongs to its main working copy, a submodule to itself", () => {
  write("main/.git/config", '[remote "origin"]\nurl = https://example.com/ann/main');
  // Read from the folder it lies in, this leads to main/.git, whose parent is the main working
  // copy.
  write("main/.git/worktrees/side/commondir", "../..\n");
  write("side/.git", `gitdir: ${join(base, "main/.git/worktrees/side")}\n`);
  write("main/.git/modules/lib/config", '[remote "origin"]\nurl = https://example.com/ann/lib');
  // There is no commondir here, so the shared folder is modules/lib itself. Its name isn't .git,
  // and the submodule stays its own checkout.
  write("main/lib/.git", "gitdir: ../.git/modules/lib\n");

  const [main, side, lib] = [join(base, "main"), join(base, "side"), join(base, "main", "lib")];
  expect([main, side, lib].map(mainCheckout)).toEqual([main, main, lib]);
  expect([main, side, lib].map(repoIdentity)).toEqual([
    "example.com/ann/main",
    "example.com/ann/main",
    "example.com/ann/lib",
  ]);
});
