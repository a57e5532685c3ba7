import { randomUUID } from "node:crypto";
import { browserHost, proofFor, startedByApp, uiKey } from "./app/guard/window-key.ts";
import { MODE } from "./process/mode.ts";

/** The desktop app names its server's port, and the hosted service its own. */
export const PORT_BY_HAND = "4320";

/** Whether somebody started this server in a terminal, to use it in a browser. */
export const startedByHand = () => MODE === "desktop" && !startedByApp();

const port = () => process.env.PORT || PORT_BY_HAND;

/** Tells who started the server by hand how a browser gets in. */
export function printUnlockAddress(): void {
  const address = `http://${browserHost()}:${port()}/unlock?key=${uiKey()}`;
  process.stdout.write(`\n  Tavrenly: open ${address} once in your browser.\n\n`);
}

/** Says so when the planner of the same data already answers on the port: it knows the same window key. */
export async function alreadyRuns(): Promise<boolean> {
  if (!startedByHand()) return false;
  const nonce = randomUUID();
  const health = await fetch(`http://127.0.0.1:${port()}/api/health?proof=${nonce}`, {
    signal: AbortSignal.timeout(5000),
  })
    .then((response) => response.json())
    .catch(() => null);
  if (health?.proof !== proofFor(nonce)) return false;
  console.log("Tavrenly already runs. To start it anew, stop it first.");
  printUnlockAddress();
  return true;
}
