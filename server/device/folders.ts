import { existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, isAbsolute, join, resolve } from "node:path";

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
