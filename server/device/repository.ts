import { statSync } from "node:fs";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import { identityOfUrl, remoteUrlOf, repoOf } from "../domain/repo-form.ts";
import { repoRoot } from "./folders.ts";
import { readForeign } from "./foreign-files.ts";

/** Folders, in lower case, that a program may read only after the system has asked the user. Windows has none. */
const GUARDED_FOLDERS: readonly string[] = [];

/** Whether reading the path would make the system ask the user first. */
export function asks(path: string): boolean {
  const asked = resolve(path).toLowerCase();
  return GUARDED_FOLDERS.some((folder) => asked === folder || asked.startsWith(folder + sep));
}

function readGuarded(path: string): string | null {
  return asks(path) ? null : (readForeign(path)?.toString("utf8") ?? null);
}

/** Where git keeps a working copy's own state, and where its repository: linked worktrees share one. */
export function gitFolders(root: string): { own: string; shared: string } | null {
  const entry = join(root, ".git");
  try {
    if (statSync(entry).isDirectory()) return { own: entry, shared: entry };
  } catch {
    return null;
  }
  const pointer = /^gitdir:(.*)$/m.exec(readGuarded(entry) ?? "")?.[1]?.trim();
  if (!pointer) return null;
  const own = resolve(root, pointer);
  const shared = readGuarded(join(own, "commondir"))?.trim();
  return { own, shared: shared ? resolve(own, shared) : own };
}

/** The main working copy of a linked worktree; any other working copy is its own. */
export function mainCheckout(folder: string): string {
  const gitDir = gitFolders(folder)?.shared;
  if (!gitDir || basename(gitDir) !== ".git") return folder;
  const main = dirname(gitDir);
  return main === resolve(folder) ? folder : main;
}

/**
 * The same short text on every computer that has a clone of the folder's repository, with the folder's place
 * in it; null when there is none. It reads git's own files, so that a scan can ask about every folder.
 */
export function repoIdentity(folder: string): string | null {
  const root = repoRoot(folder);
  const gitDir = root && gitFolders(root)?.shared;
  const config = gitDir && readGuarded(join(gitDir, "config"));
  const url = config && remoteUrlOf(config);
  const identity = url && identityOfUrl(url);
  if (!identity) return null;
  const place = relative(root, resolve(folder)).split(sep).join("/").toLowerCase();
  return place ? repoOf(`${identity}#${place}`) : identity;
}
