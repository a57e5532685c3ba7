import { spawn } from "node:child_process";
import { text } from "node:stream/consumers";

/**
 * Runs a hook's command line as an agent on Windows does: what it is about comes on its standard input. The agent
 * notices meanwhile which of its connections its server closes.
 */
export function runHook(line: string, input: string): Promise<string> {
  const { stdin, stdout } = spawn("cmd.exe", ["/d", "/s", "/c", `"${line}"`], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  stdin.on("error", () => {}); // Not every hook reads it.
  stdin.end(input);
  return text(stdout);
}
