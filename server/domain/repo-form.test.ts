import { expect, test } from "vitest";
import { diffOf, identityOfUrl, remoteUrlOf, repoOf } from "./repo-form.ts";

test("every way to write a remote gives the repository's one identity", () => {
  const cases: [url: string, identity: string | null][] = [
    ["git@GitHub.com:Owner/Web-App.git", "github.com/owner/web-app"],
    ["https://user:secret@github.com:443/Owner/Web-App.git/", "github.com/owner/web-app"],
    ["ssh://git@github.com:2222/owner/web-app", "github.com/owner/web-app"],
    [" www.x.org:team/app ", "x.org/team/app"],
    ["https://x.org/~me/app%23old", "x.org/~me/app"],
    ["https://x.org/a%zz", null],
    ["https://x.org/", null],
    ["file:///home/me/app", null],
    ["C:\\code\\app", null],
    ["C:/code/app", null],
    ["/home/me/app", null],
    ["git@x.org://app", null],
    ["https://x.org/my (old) app", null],
  ];
  for (const [url, identity] of cases) expect(identityOfUrl(url), url).toBe(identity);
});

test("an identity may name a sub-folder", () => {
  expect(repoOf("x.org/a/b#web/my app")).toBe("x.org/a/b#web/my app");
  const others = [
    "x.org",
    "x.org/A",
    "x.org/a#",
    "x.org/a#web//b",
    "x.org/a#żuk",
    `x.org/${"a".repeat(300)}`,
    5,
  ];
  expect(others.filter((other) => repoOf(other) !== null)).toEqual([]);
});

test("the remote called origin is the repository's, else the first with a URL", () => {
  const remote = (name: string, ...lines: string[]) => [`[remote "${name}"]`, ...lines].join("\r\n\t");
  const upstream = remote("upstream", "fetch = +refs/*", "URL = https://x.org/up");
  const bare = remote("bare", "fetch = +refs/*");
  const origin = remote("origin", 'url = "https://x.org/mine"', "url = https://x.org/second");
  const branch = '[branch "main"]\n\turl = https://x.org/branch';
  expect(remoteUrlOf([branch, upstream, origin].join("\n"))).toBe("https://x.org/mine");
  expect(remoteUrlOf([bare, branch, upstream].join("\n"))).toBe("https://x.org/up");
  expect(remoteUrlOf([bare, branch].join("\n"))).toBeNull();
});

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
