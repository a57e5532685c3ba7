import { expect, test } from "vitest";
import { identityOfUrl, remoteUrlOf, repoLink, repoOf } from "./repo-form.ts";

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
  const blanks = " ".repeat(500_000);
  expect(remoteUrlOf([`[remote${blanks}x`, origin].join("\n")), "read at once").toBe("https://x.org/mine");
  expect(identityOfUrl(`https://x.org/${"/".repeat(500_000)}x`), "read at once").toBe("x.org/x");
});

test("a repository links to its page, on GitHub to the folder inside it", () => {
  expect(repoLink("github.com/me/site#web/my app")).toEqual({
    label: "github.com/me/site",
    url: "https://github.com/me/site/tree/HEAD/web/my%20app",
  });
  expect(repoLink("git.example.com/site#web")?.url).toBe("https://git.example.com/site");
  for (const identity of [null, "github.com", "github.com/Me/site", "github.com/me/", "a b/c"]) {
    expect(repoLink(identity)).toBe(null);
  }
});
