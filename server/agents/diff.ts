import { lstatSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { readBase, writeBase, writePatch } from "../device/diffs.ts";
import { repoRoot, safeStat } from "../device/folders.ts";
import { readForeign } from "../device/foreign-files.ts";
import { asks } from "../device/repository.ts";
import { cut } from "../domain/text.ts";
import type { DiffFile, SessionDiff } from "../domain/types.ts";
import { askGit, comparing, git, LARGEST_COMPARED } from "./git.ts";
import { breathe } from "./pace.ts";
import { isProgramMissing } from "./process.ts";

/** How a session found its folder. */
type Baseline = {
  folder: string;
  /** The top folder of the working copy. */
  root: string;
  /** Where the branch stood: the empty tree when there was no commit yet. */
  commit: string;
  isCommit: boolean;
  dirty: boolean;
  /** Files that git doesn't know, by their path in the working copy: when they changed, and their size. */
  untracked: Record<string, [number, number]>;
};

type Skipped = { folder: string; skipped: "asks" | "git" };

const MOST_UNTRACKED = 2000;
const MOST_PATCH = 1_000_000;
const LONGEST_SHOWN = 262_144;

/** Windows takes no command with many more paths. */
const MOST_LEFT_OUT = 100;

/** Null before the first commit. Git also fails where it doesn't trust the folder's owner. */
async function headOf(folder: string): Promise<string | null> {
  try {
    return (await git(folder, ["rev-parse", "--verify", "-q", "HEAD"])).output.trim() || null;
  } catch (failure) {
    if ((failure as Error).cause === 1) return null;
    throw failure;
  }
}

/**
 * Notes how a session finds its folder, before its agent is started. Only the first start counts: what the session
 * does after a resume is compared with that too.
 */
export async function noteStart(sessionId: string, folder: string): Promise<void> {
  try {
    if (typeof readBase(sessionId)?.folder === "string") return;
    const base = await baselineOf(folder);
    if (base) writeBase(sessionId, base);
  } catch (failure) {
    console.error("[ombrisk] noting a session's start in git", failure);
  }
}

async function baselineOf(folder: string): Promise<Baseline | Skipped | null> {
  if (asks(folder)) return { folder, skipped: "asks" };
  const root = repoRoot(folder);
  if (!root) return null;
  try {
    const head = await headOf(folder);
    return {
      folder,
      root,
      commit: head ?? (await git(folder, ["hash-object", "-t", "tree", "--stdin"])).output.trim(),
      isCommit: head !== null,
      dirty: head !== null && (await isDirty(folder, root, head)),
      untracked: Object.fromEntries(await untrackedIn(folder, root)),
    };
  } catch (failure) {
    if (isProgramMissing(failure)) return { folder, skipped: "git" };
    throw failure;
  }
}

async function isDirty(folder: string, root: string, head: string): Promise<boolean> {
  try {
    const { output } = await comparing(folder, root, (compare) => compare(head, ["--name-only", "-z"]));
    return output !== "";
  } catch (failure) {
    if (isProgramMissing(failure)) throw failure;
    return false;
  }
}

async function untrackedIn(folder: string, root: string): Promise<Map<string, [number, number]>> {
  const names = await askGit(folder, "ls-files", "-o", "--exclude-standard", "-z", "--full-name", "--", ".");
  const untracked = new Map<string, [number, number]>();
  for (const name of (names ?? "").split("\0").filter(Boolean).slice(0, MOST_UNTRACKED)) {
    await breathe();
    try {
      // A link counts as itself: what it leads to may be nobody's business here.
      const file = lstatSync(join(root, name));
      if (file.isFile() || file.isSymbolicLink()) untracked.set(name, [Math.round(file.mtimeMs), file.size]);
    } catch {}
  }
  return untracked;
}

/** What changed in the session's folder since its start, or null when nobody can tell. */
export async function takeDiff(sessionId: string): Promise<SessionDiff | null> {
  try {
    const base = readBase(sessionId) as Baseline | Skipped | null;
    if (typeof base?.folder !== "string") return null;
    if ("skipped" in base) return { ...NOTHING, skipped: base.skipped };
    if (!safeStat(base.folder)) return null;
    return await diffSince(base);
  } catch (failure) {
    if (isProgramMissing(failure)) return { ...NOTHING, skipped: "git" };
    console.error("[ombrisk] taking a session's diff", failure);
    return null;
  }
}

const NOTHING: SessionDiff = {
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
  skipped: null,
};

async function diffSince({
  folder,
  root,
  commit,
  isCommit,
  dirty,
  untracked,
}: Baseline): Promise<SessionDiff> {
  const head = await headOf(folder);
  const [commits, total] = head ? await commitsIn(folder, isCommit ? `${commit}..HEAD` : "HEAD") : [[], 0];
  const [files, large, tracked] = await comparing(folder, root, async (compare) => {
    const changed = changedFiles((await compare(commit, ["--name-status", "-z"])).output);
    const large = await tooLarge(changed, root);
    const without = large.flatMap(({ path, from }) => [path, from]);
    const [numstat, patch] = await Promise.all([
      compare(commit, ["--numstat", "-z"], { without }),
      compare(commit, [], { most: MOST_PATCH + 1024, without }),
    ]);
    const counts = lineCounts(numstat.output);
    return [changed.map((file) => ({ ...file, ...counts.get(file.path) })), large, patch];
  });
  let patch = tracked.output;
  let truncated = tracked.cut;
  const append = (piece: string) => {
    if (patch.length + piece.length <= MOST_PATCH) patch += piece;
    else truncated = true;
  };
  for (const { path, from, size } of large) append(`diff --git a/${from} b/${path}\n${notShown(size)}`);
  const before = new Map(Object.entries(untracked));
  for (const [path, file] of await untrackedIn(folder, root)) {
    if (isDeepStrictEqual(before.get(path), file)) continue;
    await breathe();
    const { piece, added } = newFile(path, file[1], join(root, path));
    files.push({ path, status: "untracked", added, removed: 0 });
    append(piece);
  }
  if (patch.length > MOST_PATCH) {
    patch = patch.slice(0, MOST_PATCH);
    truncated = true;
  }
  return {
    base: await shortOf(folder, commit),
    head: head ? await shortOf(folder, head) : "",
    commits,
    moreCommits: Math.max(0, total - commits.length),
    files: files.slice(0, 200).map(({ path, from, ...file }) => ({
      ...file,
      path: cut(path, 500),
      ...(from && { from: cut(from, 500) }),
    })),
    moreFiles: Math.max(0, files.length - 200),
    added: files.reduce((sum, file) => sum + (file.added ?? 0), 0),
    removed: files.reduce((sum, file) => sum + (file.removed ?? 0), 0),
    dirtyAtStart: dirty,
    patchId: patch ? writePatch(patch) : null,
    truncated,
    skipped: null,
  };
}

/** The changed files that git wouldn't have compared in time. */
async function tooLarge(files: DiffFile[], root: string) {
  const large: { path: string; from: string; size: number }[] = [];
  for (const { path, from = path } of files) {
    await breathe();
    try {
      const { size } = lstatSync(join(root, path));
      if (size > LARGEST_COMPARED) large.push({ path, from, size });
    } catch {}
  }
  return large.sort((a, b) => b.size - a.size).slice(0, MOST_LEFT_OUT);
}

const shortOf = async (folder: string, hash: string) =>
  (await askGit(folder, "rev-parse", "--short", hash))?.trim() || hash.slice(0, 7);

/** The newest commits, and how many there are. */
async function commitsIn(folder: string, range: string): Promise<[SessionDiff["commits"], number]> {
  const log = (await askGit(folder, "log", "--format=%h%x1f%s%x1e", "-n", "30", range)) ?? "";
  const commits = log
    .split("\x1e")
    .map((entry) => entry.trim().split("\x1f"))
    .flatMap(([sha, subject = ""]) => (sha ? [{ sha, subject: cut(subject, 200) }] : []));
  const total = Number(await askGit(folder, "rev-list", "--count", range));
  return [commits, total > 0 ? total : commits.length];
}

type LineCounts = Pick<DiffFile, "added" | "removed">;

function lineCounts(numstat: string): Map<string, LineCounts> {
  const counts = new Map<string, LineCounts>();
  const pieces = numstat.split("\0");
  // A binary file has a dash for each count.
  const count = (text: string) => (text === "-" ? null : Number(text) || 0);
  for (let at = 0; at < pieces.length; at++) {
    const [, added, removed, path] = /^(.*?)\t(.*?)\t(.*)$/s.exec(pieces[at]!) ?? [];
    if (added === undefined || removed === undefined) continue;
    // A renamed file has both its paths behind the counts.
    if (!path) at += 2;
    counts.set(path || pieces[at]!, { added: count(added), removed: count(removed) });
  }
  return counts;
}

const STATUSES: Record<string, DiffFile["status"]> = { A: "added", C: "added", D: "deleted", R: "renamed" };

/** Without their counts. */
function changedFiles(nameStatus: string): DiffFile[] {
  const files: DiffFile[] = [];
  const pieces = nameStatus.split("\0").values();
  for (const piece of pieces) {
    const letter = piece.charAt(0);
    if (!letter) continue;
    const from = letter === "R" || letter === "C" ? pieces.next().value : undefined;
    const path = pieces.next().value;
    if (!path) break;
    const status = STATUSES[letter] ?? "modified";
    files.push({ path, status, added: null, removed: null, ...(letter === "R" && from && { from }) });
  }
  return files;
}

const notShown = (size: number) => `(${Math.round(size / 1024)} KB, not shown)\n`;

/** A file that git doesn't know as a piece of a patch, with the number of its lines. */
function newFile(path: string, size: number, file: string): { piece: string; added: number | null } {
  let head = `diff --git a/${path} b/${path}\nnew file, not tracked by git\n`;
  if (size > LONGEST_SHOWN) return { piece: head + notShown(size), added: null };
  let content: Buffer | null;
  try {
    if (lstatSync(file).isSymbolicLink()) {
      head += "(symbolic link)\n";
      content = readlinkSync(file, "buffer");
    } else content = readForeign(file, LONGEST_SHOWN);
  } catch {
    content = null;
  }
  if (!content) return { piece: "", added: null };
  if (content.includes(0)) return { piece: `${head}Binary file\n`, added: null };
  if (content.length === 0) return { piece: `${head}(empty)\n`, added: 0 };
  const lines = content.toString("utf8").split("\n");
  const isEnded = lines.at(-1) === "";
  if (isEnded) lines.pop();
  const added = lines.map((line) => `+${line}\n`).join("");
  const range = `--- /dev/null\n+++ b/${path}\n@@ -0,0 +1,${lines.length} @@\n`;
  return {
    piece: head + range + added + (isEnded ? "" : "\\ No newline at end of file\n"),
    added: lines.length,
  };
}
