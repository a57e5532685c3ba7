import { existsSync, readdirSync, realpathSync, type Stats, statSync } from "node:fs";
import { stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, isAbsolute, join, parse, resolve, sep } from "node:path";
import { dataDir } from "./data-dir.ts";

const UNSAFE_IN_TERMINAL = ['"', "%", "!", "^", "&", "|", "<", ">", "`", "$", ";"];

/** Whether the text holds one of the characters or a control character. */
export function holdsAny(text: string, characters: readonly string[]): boolean {
  return [...text].some((character) => character < " " || characters.includes(character));
}

/** Why the path can't be the working folder of an agent, or null when it can. */
export function folderProblem(path: string): string | null {
  if (!isAbsolute(path)) return `Use an absolute path, like ${join(homedir(), "code", "my-app")}.`;
  if (holdsAny(path, UNSAFE_IN_TERMINAL)) {
    return `The path contains characters that can't be passed to a terminal safely (${UNSAFE_IN_TERMINAL.join(" ")}).`;
  }
  // An unreadable folder is as good as none: no agent could work in it.
  const found = safeStat(path);
  if (!found) return "That folder doesn't exist.";
  return found.isDirectory() ? null : "That path is a file, not a folder.";
}

/** What the system says of the path; null when there is nothing or it may not be asked. */
export function safeStat(path: string): Stats | null {
  try {
    return statSync(path, { throwIfNoEntry: false }) ?? null;
  } catch {
    return null;
  }
}

/** The folders in a folder, without links and hidden ones. */
export function subfolders(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith("."))
      .map(({ name }) => join(folder, name));
  } catch {
    return [];
  }
}

/** A linked worktree and a submodule have a file called ".git" instead of a folder. */
const isRepository = (folder: string) => existsSync(join(folder, ".git"));

/** Nothing that lies in the planner's data belongs to what lies around it, such as the planner's own sources. */
export const isDataDir = (folder: string) => keyOf(folder) === keyOf(dataDir());

/** What agents noted as their folder may be any text: to look into each part of a longer one would take seconds. */
const LONGEST_PATH = 4096;

/** The top folder of the git working copy that holds the path, or null. */
export function repoRoot(path: string, isRoot: (folder: string) => boolean = isRepository): string | null {
  if (path.length > LONGEST_PATH) return null;
  let folder = resolve(path);
  while (!isRoot(folder)) {
    const parent = dirname(folder);
    if (parent === folder || isDataDir(folder)) return null;
    folder = parent;
  }
  return folder;
}

/** What folders are compared by: two paths lead to the same folder when their keys are equal. */
export function keyOf(folder: string): string {
  const path = resolve(folder).toLowerCase();
  return path.endsWith(sep) ? path.slice(0, -1) : path;
}

/** Whether the folder with the first key lies inside the one with the second. */
export const inside = (key: string, outer: string) => key.startsWith(outer) && key[outer.length] === sep;

/**
 * The folder with its links resolved; itself when it can't be. `realpathSync.native` would also turn the letter of a
 * network drive into an address, in which no terminal can work.
 */
export function realFolder(folder: string): string {
  try {
    return realpathSync(folder);
  } catch {
    return resolve(folder);
  }
}

/**
 * The absolute folders without those on drives and shares that don't answer. A network drive that is away takes half
 * a minute to say so: asked in this way first, it keeps only the caller waiting and not the whole server.
 */
export async function withinReach(folders: readonly string[]): Promise<string[]> {
  const roots = new Set(folders.map((folder) => parse(folder).root));
  for (const root of roots) if (!(await stat(root).catch(() => null))) roots.delete(root);
  return folders.filter((folder) => roots.has(parse(folder).root));
}
