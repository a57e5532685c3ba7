import { expect, test } from "vitest";
import { ANSWERS_HEADING } from "../domain/sessions.ts";
import type { Attachment, SessionDiff, SessionReport } from "../domain/types.ts";
import { diffText, imageText, reportCounts, reportText } from "./report-texts.ts";

const image: Attachment = {
  id: "image",
  taskId: 1,
  sessionId: "s1",
  reportId: 1,
  mime: "image/png",
  bytes: 250_880,
  width: 1280,
  height: 720,
  caption: "Login page",
  createdAt: "2026-03-05T14:00:00",
};

const diff: SessionDiff = {
  base: "abcd",
  head: "ef01",
  commits: [{ sha: "ef01", subject: "Add the page" }],
  moreCommits: 0,
  files: [
    { path: "new.ts", from: "old.ts", status: "renamed", added: 3, removed: 1 },
    { path: "logo.png", status: "added", added: null, removed: null },
  ],
  moreFiles: 0,
  added: 3,
  removed: 1,
  dirtyAtStart: true,
  patchId: null,
  truncated: false,
  skipped: null,
};

const report: SessionReport = {
  id: 1,
  sessionId: "s1",
  taskId: 1,
  agent: "claude",
  outcome: "partial",
  summary: "The page is there.",
  details: "",
  criteria: [
    { text: "It loads", verdict: "met", note: "In two browsers" },
    { text: "It saves", verdict: null, note: "" },
  ],
  verify: ["Open /login"],
  questions: ["Which colour?"],
  links: [
    { label: "https://example.com", url: "https://example.com" },
    { label: "Preview", url: "https://example.com/p" },
  ],
  followUps: [
    { key: "WRK-7", title: "Tests", href: null },
    { key: "WRK-8", title: null, href: null },
  ],
  createdAt: "2026-03-05T14:00:00",
  images: [image],
  changes: `${ANSWERS_HEADING}\nBlue`,
  changesAt: "2026-03-05T15:00:00",
  diff,
};

test("a report tells all it holds, and its counts in short", () => {
  expect(reportText(report, "Latest report")).toBe(`\
Latest report · session s1 · Claude Code · 2026-03-05 14:00:00 · partly done
Summary: The page is there.
Done when:
1. [met] It loads · In two browsers
2. [not answered] It saves
Images:
- "Login page", 1280×720 PNG, 245 KB
How to check:
1. Open /login
Files changed since the session started (from git): 2 files, +3 −1, 1 commit (the folder had uncommitted changes at the start, counted too)
- commit ef01 Add the page
- renamed old.ts → new.ts +3 −1
- added logo.png (binary)
Questions for the user:
- Which colour?
Links: https://example.com, Preview (https://example.com/p)
Follow-ups: WRK-7 Tests, WRK-8
The user answered your questions (2026-03-05 15:00:00):
${ANSWERS_HEADING}
Blue`);
  expect(reportCounts(report)).toBe("1 of 2 Done when items met · 1 not answered · 1 image · 1 question");
  expect(reportCounts({ ...report, criteria: [], images: [], questions: [] })).toBe("");
});

test("long diffs are cut, and images have a readable size", () => {
  const files = Array.from({ length: 31 }, () => diff.files[0]!);
  const lines = diffText({ ...diff, files, moreFiles: 1 }).split("\n");
  expect([lines.length, lines.at(-1)]).toEqual([33, "- and 2 more files"]);
  expect(
    diffText({ ...diff, files, commits: [] })
      .split("\n")
      .at(-1),
  ).toBe("- and 1 more file");
  expect(diffText({ ...diff, files: [], commits: [] })).toMatch(/: none\.$/);
  expect(diffText({ ...diff, skipped: "git" })).toBe("Files changed: not known (git wasn't there).");
  const sizes = [10, 1_048_575, 1_048_576].map((bytes) =>
    imageText({ ...image, bytes, caption: "", width: null }),
  );
  expect(sizes).toEqual(["an image, PNG, 1 KB", "an image, PNG, 1024 KB", "an image, PNG, 1.0 MB"]);
});
