import { basename, join } from "node:path";
import { breathe } from "../agents/pace.ts";
import { safeStat, subfolders } from "../device/folders.ts";

/** A folder that is a repository, or holds some at most two levels down. */
export type RepoGroup = { folder: string; repos: string[]; isRepo: boolean };

/** What programs make and download fills disks with folders that are nobody's projects. */
const MADE = "node_modules dist build out target vendor venv env __pycache__ coverage bin obj".split(" ");

/** Finds the repositories around folders. One scan has one finder, which lists no more than so many folders. */
export function repositoryFinder(listings = 4000): (folder: string) => Promise<RepoGroup[]> {
  const known = new Map<string, RepoGroup[]>();

  async function childrenOf(folder: string): Promise<string[]> {
    if (listings === 0) return [];
    listings--;
    await breathe();
    return subfolders(folder).filter((child) => !MADE.includes(basename(child).toLowerCase()));
  }

  async function reposIn(folder: string, levels: number): Promise<string[]> {
    const repos: string[] = [];
    const others: string[] = [];
    for (const child of await childrenOf(folder)) {
      const kind = gitKind(child);
      if (kind === "main") repos.push(child);
      if (kind === null && levels > 1) others.push(child);
    }
    for (const other of others) repos.push(...(await reposIn(other, levels - 1)));
    return repos;
  }

  async function groupsIn(folder: string): Promise<RepoGroup[]> {
    const groups: RepoGroup[] = [];
    for (const child of await childrenOf(folder)) {
      const kind = gitKind(child);
      if (kind === "copy") continue;
      const repos = kind === "main" ? [child] : await reposIn(child, 2);
      if (repos.length > 0) groups.push({ folder: child, repos, isRepo: kind === "main" });
    }
    return groups;
  }

  return async (folder) => {
    const groups = known.get(folder) ?? (await groupsIn(folder));
    known.set(folder, groups);
    return groups;
  };
}

/** "copy" is a linked worktree or a submodule: it belongs to another working copy. */
export function gitKind(folder: string): "main" | "copy" | null {
  const entry = safeStat(join(folder, ".git"));
  if (!entry) return null;
  return entry.isDirectory() ? "main" : "copy";
}

/** When git last noted a commit, a fetch or a change of branch in one of the repositories. */
export function gitTouched(repos: readonly string[]): number {
  const files = repos.flatMap((repo) =>
    ["HEAD", "FETCH_HEAD", "logs/HEAD"].map((file) => join(repo, ".git", file)),
  );
  return Math.max(0, ...files.map((file) => safeStat(file)?.mtime.getTime() ?? 0));
}
