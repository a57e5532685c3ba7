import { spawnSync } from "node:child_process";

/** Runs a hook's command line as an agent on Windows does: what it is about comes on its standard input. */
export function runHook(line: string, input: string): string {
  const { stdout } = spawnSync("cmd.exe", ["/d", "/s", "/c", `"${line}"`], {
    input,
    encoding: "utf8",
    stdio: ["pipe", "pipe", "inherit"],
  });
  return stdout;
}
