import { spawn } from "node:child_process";
import { once } from "node:events";
import { join, resolve } from "node:path";

const root = join(import.meta.dirname, "..");

type Outcome = { succeeded: boolean; output: string };

/** Runs a program of an installed package, given by its file in `node_modules`, or npm. With `quiet` it prints nothing. */
export async function runPackage(
  [program, ...args]: string[],
  {
    quiet = false,
    cwd = root,
    env = {},
  }: { quiet?: boolean; cwd?: string; env?: Record<string, string> } = {},
): Promise<Outcome> {
  const child = spawn(process.execPath, [resolve(root, "node_modules", program!), ...args], {
    cwd,
    stdio: quiet ? ["ignore", "pipe", "pipe"] : "inherit",
    env: { ...process.env, ...env },
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding("utf8").on("data", (text: string) => {
      output += text;
    });
  }
  const stop = () => child.kill();
  process.once("SIGTERM", stop);
  const [code] = await once(child, "close");
  process.off("SIGTERM", stop);
  return { succeeded: code === 0, output };
}
