import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { readPatch } from "../device/diffs.ts";
import { isPrivate } from "../device/private.testing.ts";
import { noteStart, takeDiff } from "./diff.ts";

const ID = "0123456789abcdef";
let data: string;
let folder: string;

beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), "data-"));
  vi.stubEnv("OMBRISK_DB", join(data, "ombrisk.db"));
  vi.stubEnv("HOME", data);
  folder = realpathSync(mkdtempSync(join(tmpdir(), "work-")));
});

const git = (...args: string[]) =>
  execFileSync("git", ["-c", "user.name=Ann", "-c", "user.email=ann@example.com", ...args], { cwd: folder })
    .toString()
    .trim();

function write(path: string, content: string | Buffer): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), content);
}

function commit(subject: string, path = "."): string {
  git("add", path);
  git("commit", "-qm", subject);
  return git("rev-parse", "--short", "HEAD");
}

const lines = (count: number) => Array.from({ length: count }, (_, at) => `line ${at}\n`).join("");

test("a session's diff has all that changed since its first start, with new files but nothing from outside", async () => {
  git("init", "-q");
  write("src/old name.txt", lines(10));
  write("src/gone", "gone\n".repeat(10));
  write("src/changed", "");
  write("src/picture", Buffer.from([1, 0, 2]));
  write(".gitignore", "ignored\n");
  const base = commit("Start");
  write("src/changed", "changed before\n");
  for (const name of ["untouched", "touched"]) write(name, "there before\n");
  await noteStart(ID, folder);

  git("rm", "-q", "src/gone");
  const head = commit("Tidy up", "src");
  await noteStart(ID, folder);
  git("mv", "src/old name.txt", "src/new name.txt");
  write("src/new name.txt", `${lines(10)}more\n`);
  write("src/picture", Buffer.from([1, 0, 3]));
  write("touched", "now\ntwo lines");
  write("new/long", "x".repeat(300 * 1024 + 100));
  write("new/empty", "");
  write("new/binary", Buffer.from([1, 0]));
  write("ignored", "ignored");
  writeFileSync(join(data, "outside"), "secret");
  // Windows lets only administrators link a file.
  const linked = process.platform === "win32" ? [] : ["new/link"];
  for (const link of linked) symlinkSync(join(data, "outside"), join(folder, link));

  const diff = await takeDiff(ID);
  expect(diff).toEqual({
    base,
    head,
    commits: [{ sha: head, subject: "Tidy up" }],
    moreCommits: 0,
    files: [
      { path: "src/changed", status: "modified", added: 1, removed: 0 },
      { path: "src/gone", status: "deleted", added: 0, removed: 10 },
      { path: "src/new name.txt", from: "src/old name.txt", status: "renamed", added: 1, removed: 0 },
      { path: "src/picture", status: "modified", added: null, removed: null },
      { path: "new/binary", status: "untracked", added: null, removed: 0 },
      { path: "new/empty", status: "untracked", added: 0, removed: 0 },
      ...linked.map((path) => ({ path, status: "untracked", added: 1, removed: 0 })),
      { path: "new/long", status: "untracked", added: null, removed: 0 },
      { path: "touched", status: "untracked", added: 2, removed: 0 },
    ],
    moreFiles: 0,
    added: 4 + linked.length,
    removed: 10,
    dirtyAtStart: true,
    patchId: expect.stringMatching(/^[0-9a-f]{16}$/),
    truncated: false,
    skipped: null,
  });
  const patch = readPatch(diff!.patchId!)!;
  expect(patch).toContain("\nrename from src/old name.txt\nrename to src/new name.txt\n");
  expect(patch).not.toContain("secret");
  const unknown = (path: string) => `diff --git a/${path} b/${path}\nnew file, not tracked by git\n`;
  expect(patch.slice(patch.indexOf("diff --git a/new/"))).toBe(
    `${unknown("new/binary")}Binary file\n` +
      `${unknown("new/empty")}(empty)\n` +
      linked
        .map(
          (path) =>
            `${unknown(path)}(symbolic link)\n--- /dev/null\n+++ b/${path}\n@@ -0,0 +1,1 @@\n+${join(data, "outside")}\n\\ No newline at end of file\n`,
        )
        .join("") +
      `${unknown("new/long")}(300 KB, not shown)\n` +
      `${unknown("touched")}--- /dev/null\n+++ b/touched\n@@ -0,0 +1,2 @@\n+now\n+two lines\n\\ No newline at end of file\n`,
  );
  for (const file of [".", ...readdirSync(join(data, "diffs"))]) {
    expect(isPrivate(join(data, "diffs", file)), file).toBe(true);
  }
});

test("from a folder without a commit everything is new, and of much that changed the first part is told", async () => {
  git("init", "-q", "-b", "main");
  await noteStart(ID, folder);
  const step = "commit refs/heads/main\ncommitter Ann <ann@example.com> 0 +0000\ndata 4\nStep\n";
  execFileSync("git", ["fast-import", "--quiet"], { cwd: folder, input: step.repeat(33) });
  for (let at = 0; at < 250; at++) write(`file-${at}`, lines(600));
  git("add", ".");
  const diff = await takeDiff(ID);
  expect(diff).toMatchObject({
    moreCommits: 3,
    moreFiles: 50,
    added: 250 * 600,
    removed: 0,
    truncated: true,
  });
  expect([diff!.commits.length, diff!.files.length]).toEqual([30, 200]);
  expect(diff!.files[0]).toMatchObject({ status: "added", added: 600 });
  expect(readPatch(diff!.patchId!)).toHaveLength(1_000_000);
});

test("where there is nothing to compare with there is no diff, and a computer without git says so", async () => {
  await noteStart(ID, folder);
  expect(await takeDiff(ID)).toBeNull();
  git("init", "-q");
  await noteStart("../escape", folder);
  expect(readdirSync(data)).toEqual([]);
  vi.stubEnv("PATH", "");
  await noteStart(ID, folder);
  vi.unstubAllEnvs();
  vi.stubEnv("OMBRISK_DB", join(data, "ombrisk.db"));
  expect(await takeDiff(ID)).toMatchObject({ skipped: "git", base: "", files: [], patchId: null });
});
