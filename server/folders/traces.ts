import { homedir, tmpdir } from "node:os";
import { dirname, join, parse, relative, resolve } from "node:path";
import { DRIVERS } from "../agents/driver.ts";
import { roamingDir } from "../agents/places.ts";
import type { WorkTrace } from "../agents/transcripts.ts";
import { workspacesDir } from "../device/data-dir.ts";
import { inside, isDataDir, keyOf, safeStat } from "../device/folders.ts";
import { mainCheckout } from "../device/repository.ts";
import { AGENTS } from "../domain/agents.ts";

/** What the agents on this computer remember of their work. */
export async function workTraces(): Promise<WorkTrace<string>[]> {
  const traces: WorkTrace[] = [];
  for (const agent of AGENTS) {
    for await (const trace of DRIVERS[agent].conversations.traces()) traces.push(trace);
  }
  // What an app lists as the user's projects comes first.
  const rank = ({ name }: WorkTrace) => (name === undefined ? 1 : 0);
  return traces
    .filter((trace): trace is WorkTrace<string> => typeof trace.folder === "string")
    .sort((one, other) => rank(one) - rank(other));
}

const WORKTREE = new RegExp(`^(.*?[\\\\/])\\.(?:${AGENTS.join("|")})[\\\\/]worktrees(?:[\\\\/]|$)`, "i");

/**
 * The folder that work in this one belongs to: the main working copy of its repository, never a worktree that an
 * agent made; without a repository the folder itself.
 */
export function workRoot(folder: string): string {
  const start = resolve(WORKTREE.exec(folder)?.[1] ?? folder);
  const home = keyOf(homedir());
  let looked = start;
  for (let left = 12; left > 0 && looked !== dirname(looked); left--) {
    if (safeStat(join(looked, ".git"))) return mainCheckout(looked);
    if (isDataDir(looked)) break;
    looked = dirname(looked);
    if (keyOf(looked) === home) break;
  }
  return start;
}

/** Whether the folder holds a bit of everything, or what programs keep for themselves: no project of anybody. */
export function ignoredFolder(folder: string): boolean {
  const key = keyOf(folder);
  const home = homedir();
  const broad = [
    home,
    join(home, "Documents"),
    join(home, "Desktop"),
    join(home, "Downloads"),
    parse(resolve(folder)).root,
  ];
  const own = [tmpdir(), workspacesDir(), join(roamingDir(), "Ombrisk", "data", "workspaces")];
  return (
    broad.some((one) => key === keyOf(one)) ||
    own.some((one) => key === keyOf(one) || inside(key, keyOf(one))) ||
    Object.values(DRIVERS).some(({ settings }) => settings.ownFolders.test(relative(home, folder)))
  );
}
