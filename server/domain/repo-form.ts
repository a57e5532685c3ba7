import { amountOf, matches, readJson, recordOf, recordsOf } from "./json.ts";
import { printable } from "./text.ts";
import type { DiffFile, SessionDiff } from "./types.ts";

/**
 * A repository's identity is its remote's host and path, in lower case, with "#" and the sub-folder for a folder
 * below its top. Every clone has the same one, whatever its folder is called.
 */
const IDENTITY = /^[a-z0-9][a-z0-9.-]*(\/[a-z0-9._~-]+)+(#[a-z0-9._ ~-]+(\/[a-z0-9._ ~-]+)*)?$/;

const SCHEMES = ["https:", "http:", "ssh:", "git:", "git+ssh:", "ssh+git:"];

export function repoOf(value: unknown): string | null {
  return matches(value, IDENTITY) && value.length <= 300 ? value : null;
}

/** The URL of the remote "origin" in a git configuration file, else of the first remote that has one. */
export function remoteUrlOf(config: string): string | null {
  const urls = new Map<string, string>();
  let remote: string | undefined;
  for (const line of config.split(/\r?\n/)) {
    const header = /^\s*\[\s*([^\s"\]]+)\s*(?:"((?:[^"\\]|\\.)*)")?\s*\]/.exec(line);
    if (header) {
      remote = header[1]!.toLowerCase() === "remote" ? header[2] : undefined;
      continue;
    }
    const url = /^\s*url\s*=(.*)$/i.exec(line)?.[1]?.trim();
    if (url && remote !== undefined && !urls.has(remote)) urls.set(remote, url.replace(/^"(.*)"$/, "$1"));
  }
  return urls.get("origin") ?? urls.values().next().value ?? null;
}

export function identityOfUrl(remoteUrl: string): string | null {
  const remote = placeOf(remoteUrl.trim());
  if (!remote) return null;
  const path = remote.path.replace(/^\/+|\/+$/g, "").replace(/\.git$/i, "");
  const host = remote.host.toLowerCase().replace(/^www\./, "");
  return repoOf(`${host}/${path}`.toLowerCase().replace(/#.*$/s, ""));
}

function placeOf(url: string): { host: string; path: string } | null {
  if (/^[a-z][a-z0-9+.-]*:\/\//i.test(url)) {
    try {
      const { protocol, hostname, pathname } = new URL(url);
      return SCHEMES.includes(protocol) ? { host: hostname, path: decodeURIComponent(pathname) } : null;
    } catch {
      return null;
    }
  }
  // One letter before the colon is a Windows drive.
  const short = /^(?:[^@/\s]+@)?([^:/\s]{2,}):(?!\/\/)(.+)$/.exec(url);
  return short && { host: short[1]!, path: short[2]! };
}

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
