import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join, parse } from "node:path";
import { expect, test, vi } from "vitest";
import { folderProblem, repoRoot } from "./folders.ts";

const folder = realpathSync(mkdtempSync(join(tmpdir(), "folders-")));

test("a folder is refused with the first thing that is wrong with it", () => {
  const unsafe =
    "The path contains characters that can't be passed to a terminal safely (\" % ! ^ & | < > ` $ ;).";
  mkdirSync(join(folder, "a&b"));
  mkdirSync(join(folder, "notes (old)"));
  writeFileSync(join(folder, "file"), "");
  const cases: [string, string | null][] = [
    ["code/my-app", `Use an absolute path, like ${join(homedir(), "code", "my-app")}.`],
    [join(folder, "a&b"), unsafe],
    [join(folder, "missing%"), unsafe],
    [join(folder, "a\nb"), unsafe],
    [join(folder, "missing"), "That folder doesn't exist."],
    [join(folder, "file"), "That path is a file, not a folder."],
    [join(folder, "notes (old)"), null],
  ];
  for (const [path, problem] of cases) expect(folderProblem(path), path).toBe(problem);
});

test("the working copy of a path is the nearest folder with a .git entry", () => {
  const outer = join(folder, "outer");
  const worktree = join(outer, "trees", "one");
  mkdirSync(join(worktree, "src"), { recursive: true });
  mkdirSync(join(outer, ".git"));
  writeFileSync(join(worktree, ".git"), "gitdir: elsewhere");
  expect(repoRoot(join(worktree, "src"))).toBe(worktree);
  expect(repoRoot(join(outer, "trees"))).toBe(outer);
  expect(repoRoot(outer)).toBe(outer);
  const asked: string[] = [];
  expect(repoRoot(folder, (path) => asked.push(path) < 0)).toBeNull();
  expect(asked.at(-1)).toBe(parse(folder).root);
  // The planner's own sources, where it was started from, are nobody's work.
  vi.stubEnv("OMBRISK_DB", join(outer, "data/ombrisk.db"));
  expect(repoRoot(join(outer, "data/workspaces/inb-1"))).toBeNull();
});
