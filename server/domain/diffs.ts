import { amountOf, matches, readJson, recordOf, recordsOf } from "./json.ts";
import { printable } from "./text.ts";
import type { DiffFile, SessionDiff } from "./types.ts";

/** What a session changed in its repository, from a report or its stored JSON. */
export function diffOf(value: unknown): SessionDiff | null {
  const diff = recordOf(readJson(value));
  if (!diff) return null;
  const skipped = diff.skipped === "asks" || diff.skipped === "git" ? diff.skipped : null;
  const base = hashOf(diff.base);
  if (!skipped && !base) return null;
  return {
    base,
    head: hashOf(diff.head),
    commits: recordsOf(diff.commits, 30).flatMap((item) => {
      const sha = hashOf(item.sha);
      return sha ? [{ sha, subject: printable(item.subject, 200) }] : [];
    }),
    moreCommits: countOf(diff.moreCommits),
    files: recordsOf(diff.files, 200).flatMap(fileOf),
    moreFiles: countOf(diff.moreFiles),
    added: countOf(diff.added),
    removed: countOf(diff.removed),
    dirtyAtStart: diff.dirtyAtStart === true,
    patchId: matches(diff.patchId, /^[0-9a-f]{16}$/) ? diff.patchId : null,
    truncated: diff.truncated === true,
    skipped,
  };
}

const FILE_STATUSES = ["added", "modified", "deleted", "renamed", "untracked"];

function fileOf(item: Record<string, unknown>): DiffFile[] {
  const path = printable(item.path, 500);
  if (!path || !FILE_STATUSES.includes(item.status as string)) return [];
  const from = printable(item.from, 500);
  return [
    {
      path,
      status: item.status as DiffFile["status"],
      added: item.added === null ? null : countOf(item.added),
      removed: item.removed === null ? null : countOf(item.removed),
      ...(from && { from }),
    },
  ];
}

const countOf = (value: unknown) => Math.round(amountOf(value, 1e9));

function hashOf(value: unknown): string {
  return matches(value, /^[0-9a-f]{4,64}$/) ? value : "";
}
