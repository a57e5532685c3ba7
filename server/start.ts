import { startedByApp, uiKey } from "./app/guard/window-key.ts";
import { localOrigin } from "./device/address.ts";
import { MODE } from "./device/mode.ts";
import { startBackground } from "./sessions/background.ts";

/** Starts the server's own work, and tells who started it by hand how a browser gets in. */
export function start(): void {
  startBackground();
  if (startedByApp() || MODE === "web") return;
  const address = `${localOrigin()}/unlock?key=${uiKey()}`;
  process.stdout.write(`\n  Tavrenly: open ${address} once in your browser.\n\n`);
}
