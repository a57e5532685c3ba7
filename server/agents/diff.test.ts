import { execFileSync } from "node:child_process";
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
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
  execFileSync("git", ["-c", "user.name=Ann", "-c", "user.email=ann@example.com", ...args], {
    cwd: folder,
    stdio: "pipe",
  })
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

test("texts that are too large to compare are named, and hide nothing of the others", async () => {
  const large = (end: string) => Buffer.concat([Buffer.alloc(10 * 2 ** 20, "text\n"), Buffer.from(end)]);
  git("init", "-q");
  for (const name of ["changed", "[l]ogs", "l"]) write(`app/${name}`, lines(3));
  write("app/moved", large("one\n"));
  commit("Start");
  await noteStart(ID, join(folder, "app"));
  write("app/[l]ogs", large("committed"));
  commit("Log");
  git("mv", "app/moved", "app/new");
  write("app/new", large("two\n"));
  for (const name of ["changed", "l"]) write(`app/${name}`, lines(4));

  const diff = await takeDiff(ID);
  expect(diff!.files).toEqual([
    { path: "app/[l]ogs", status: "modified", added: null, removed: null },
    { path: "app/changed", status: "modified", added: 1, removed: 0 },
    { path: "app/l", status: "modified", added: 1, removed: 0 },
    { path: "app/new", from: "app/moved", status: "renamed", added: null, removed: null },
  ]);
  expect(readPatch(diff!.patchId!)!.match(/^(diff|\().*/gm)).toEqual([
    "diff --git a/app/changed b/app/changed",
    "diff --git a/app/l b/app/l",
    ...["diff --git a/app/[l]ogs b/app/[l]ogs", "(10240 KB, not shown)"],
    ...["diff --git a/app/moved b/app/new", "(10240 KB, not shown)"],
  ]);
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

/** Has the repository name a program wherever git would run one; each leaves its name in `ran`. */
function setTraps(ran: string): void {
  mkdirSync(ran);
  const trap = (name: string) => `sh -c 'touch "${join(ran, name)}"; cat "$@"' trap`;
  const settings = {
    "core.autocrlf": "input",
    "filter.one.clean": trap("clean"),
    "filter.two.process": trap("process"),
    "diff.one.textconv": trap("textconv"),
    "diff.two.command": trap("command"),
    "diff.external": trap("external"),
    "diff.submodule": "diff",
    "core.fsmonitor": trap("fsmonitor"),
    "core.hooksPath": join(data, "hooks"),
    "log.showSignature": "true",
    "gpg.program": trap("gpg"),
    "core.repositoryFormatVersion": "1",
    "extensions.partialClone": "origin",
    "remote.origin.url": `ext::touch ${join(ran, "remote")}`,
    "protocol.ext.allow": "always",
  };
  mkdirSync(join(data, "hooks"));
  writeFileSync(join(data, "hooks/post-index-change"), `#!/bin/sh\n${trap("hook")} </dev/null\n`);
  chmodSync(join(data, "hooks/post-index-change"), 0o755);
  for (const [name, value] of Object.entries(settings)) git("config", name, value);
}

test("a folder that git refuses to read has no diff, rather than one in which every file is new", async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.spyOn(console, "error").mockReturnValue();
  git("init", "-q");
  write("file", "text");
  commit("Start");
  // As on a drive that another computer wrote.
  vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  await noteStart(ID, folder);
  expect(await takeDiff(ID)).toBeNull();
  vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "");
  await noteStart(ID, folder);
  expect(await takeDiff(ID)).toMatchObject({ files: [] });
  vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  expect(await takeDiff(ID)).toBeNull();
});

test.each(["repository", "linked worktree"])(
  "no program that a %s names is run to compare it",
  async (kind) => {
    const ran = join(data, "ran");
    git("init", "-q");
    git("init", "-q", "inner");
    write("inner/one", "one\n");
    write("inner/.gitattributes", "one filter=one\n");
    git("-C", "inner", "add", ".");
    git("-C", "inner", "commit", "-qm", "Inner");
    commit("Before");
    const before = git("rev-parse", "HEAD");
    for (const name of ["one", "two", "same", "ends"]) write(name, "a\nb\n");
    write(".gitattributes", "one filter=one diff=one\ntwo filter=two diff=two\n");
    const base = commit("Start");
    setTraps(ran);
    git("-C", "inner", "config", "filter.one.clean", `touch '${join(ran, "inner")}'; cat`);
    // A partial clone asks its remote for what it lacks.
    rmSync(join(folder, ".git/objects", before.slice(0, 2), before.slice(2)));
    if (kind === "linked worktree") {
      git("worktree", "add", "-q", join(data, "linked"));
      folder = join(data, "linked");
    }
    const disarm = () => readdirSync(ran).map((name) => rmSync(join(ran, name)));
    disarm();

    await noteStart(ID, folder);
    expect(readdirSync(ran)).toEqual([]);
    write("later", "");
    const head = commit("Later", "later");
    disarm();
    write("one", "a\nb\nc\n");
    write("two", "a\n");
    write("ends", "a\r\nb\r\nc\r\n");
    utimesSync(join(folder, "same"), 1, 1);
    if (kind === "repository") write("inner/one", "two\n");
    const diff = await takeDiff(ID);
    expect(readdirSync(ran)).toEqual([]);
    expect(diff).toMatchObject({
      base,
      head,
      commits: [{ sha: head, subject: "Later" }],
      dirtyAtStart: false,
    });
    expect(diff!.files).toEqual([
      { path: "ends", status: "modified", added: 1, removed: 0 },
      { path: "later", status: "added", added: 0, removed: 0 },
      { path: "one", status: "modified", added: 1, removed: 0 },
      { path: "two", status: "modified", added: 0, removed: 1 },
    ]);
    expect(readdirSync(data).filter((name) => name.endsWith(".tmp"))).toEqual([]);
  },
);
