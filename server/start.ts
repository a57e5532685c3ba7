import { startBackground } from "./sessions/background.ts";
import { printUnlockAddress, startedByHand } from "./unlock.ts";

/** Starts the server's own work. */
export function start(): void {
  startBackground();
  if (startedByHand()) printUnlockAddress();
}
