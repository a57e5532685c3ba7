import { spawnSync } from "node:child_process";
import { delimiter, join } from "node:path";

/**
 * The search path with stand-ins first: `windows` for the programs that Windows has, `agents` for the agents'
 * command-line tools. On Windows it stays as it is.
 */
export function pathWith(...standIns: ("windows" | "agents")[]): string {
  const path = process.env.PATH ?? "";
  if (process.platform === "win32") return path;
  return [...standIns.map((name) => join(import.meta.dirname, name)), path].join(delimiter);
}

/** Lets the planner of this process start agents on Linux and macOS too. */
export function addStandIns(): void {
  process.env.PATH = pathWith("windows");
}

/** Says where the user finds the agents there: no window opens. */
export function tellWhereAgentsOpen(): void {
  if (process.platform === "win32") return;
  const isMissing = spawnSync("tmux", ["-V"]).error !== undefined;
  console.log(
    isMissing
      ? "  Agent sessions open in tmux, which isn't installed here: none can start.\n"
      : "  Agent sessions open in tmux: `tmux attach -t ombrisk` shows them.\n",
  );
}
