import { spawn, spawnSync } from "node:child_process";
import { openSync } from "node:fs";
import { join } from "node:path";
import { testFolder } from "../record.ts";

/** Runs a program in a new terminal window: one of tmux's session "ombrisk", or in a test one that writes a log. */
export function openWindow(title: string, folder: string, command: string[]): number {
  if (testFolder) {
    const log = openSync(join(testFolder, "windows.log"), "a");
    const [program, ...args] = command;
    spawn(program!, args, { cwd: folder, detached: true, stdio: ["ignore", log, log] }).unref();
    return 0;
  }
  const window = ["-n", title, "-c", folder, ...environment(), ...command];
  const opened = spawnSync("tmux", ["new-window", "-t", "=ombrisk:", ...window]);
  if (opened.status === 0) return 0;
  return (
    spawnSync("tmux", ["new-session", "-d", "-s", "ombrisk", ...window], { stdio: "inherit" }).status ?? 1
  );
}

/** tmux gives a window the environment of its own server, not that of who opens it. */
function environment(): string[] {
  return Object.entries(process.env).flatMap(([name, value]) => ["-e", `${name}=${value}`]);
}
