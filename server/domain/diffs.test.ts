import { expect, test } from "vitest";
import { diffOf } from "./diffs.ts";

test("a session's diff is read back within its bounds", () => {
  const empty = {
    base: "",
    head: "",
    commits: [],
    moreCommits: 0,
    files: [],
    moreFiles: 0,
    added: 0,
    removed: 0,
    dirtyAtStart: false,
    patchId: null,
    truncated: false,
    skipped: "git",
  };
  expect(diffOf({ skipped: "git" })).toEqual(empty);
  const noDiffs = [{ base: "ABCD" }, { base: "abc" }, [{ skipped: "git" }], "{", null];
  expect(noDiffs.map(diffOf)).toEqual(noDiffs.map(() => null));

  const file = { path: "a.ts", status: "modified", added: 3, removed: null };
  const diff = diffOf(
    JSON.stringify({
      base: "abcd",
      head: 5,
      commits: [
        { sha: "abcd", subject: `tab\tand\nline ${"x".repeat(186)}` },
        { sha: "none", subject: "" },
      ],
      files: [
        { ...file, from: "" },
        { path: "b.png", status: "renamed", added: null, from: "a.png" },
        { ...file, status: "copied" },
        ...Array(300).fill(file),
      ],
      added: 2.6,
      removed: 1e12,
      dirtyAtStart: "yes",
      patchId: "0123456789abcdef",
    }),
  )!;
  expect(diff.commits).toEqual([{ sha: "abcd", subject: `tab and line ${"x".repeat(186)}` }]);
  expect(diff.files.slice(0, 2)).toEqual([
    file,
    { path: "b.png", status: "renamed", added: null, removed: 0, from: "a.png" },
  ]);
  expect(diff.files).toHaveLength(199);
  expect(diff).toMatchObject({ base: "abcd", head: "", added: 3, removed: 1e9, dirtyAtStart: false });
  expect(diff.patchId).toBe("0123456789abcdef");
});
