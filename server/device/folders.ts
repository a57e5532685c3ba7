import { existsSync, realpath, statSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, isAbsolute, join, resolve, sep } from "node:path";
import { promisify } from "node:util";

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

function safeStat(path: string) {
  try {
    return statSync(path);
  } catch {
    return null;
  }
}

/** A linked worktree and a submodule have a file called ".git" instead of a folder. */
const isRepository = (folder: string) => existsSync(join(folder, ".git"));

/** The top folder of the git working copy that holds the path, or null. */
export function repoRoot(path: string, isRoot: (folder: string) => boolean = isRepository): string | null {
  let folder = resolve(path);
  while (!isRoot(folder)) {
    const parent = dirname(folder);
    if (parent === folder) return null;
    folder = parent;
  }
  return folder;
}

/** What folders are compared by: two paths lead to the same folder when their keys are equal. */
export function keyOf(folder: string): string {
  const path = resolve(folder).toLowerCase();
  return path.endsWith(sep) ? path.slice(0, -1) : path;
}

/**
 * The folder with its links resolved; itself when it can't be. The version in node:fs/promises would also turn the
 * letter of a network drive into an address, which no terminal can work in.
 */
export const realFolder = (folder: string): Promise<string> =>
  promisify(realpath)(folder).catch(() => resolve(folder));
