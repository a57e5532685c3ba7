import { MODE } from "../device/mode.ts";
import { processWide } from "../device/process-wide.ts";

const background = processWide("background", () => ({ started: false }));

/** Starts what the desktop's server does without being asked; only the first call in a process does anything. */
export function startBackground(): void {
  if (MODE === "web" || background.started) return;
  background.started = true;
  if (process.env.OMBRISK_EXIT_WITH_PARENT === "1") exitWithParent();
}

/** The desktop process holds the other end of our standard input and never writes: it ends when that process does. */
function exitWithParent(): void {
  const exit = () => process.exit(0);
  process.stdin.on("end", exit).on("error", exit).resume();
}
