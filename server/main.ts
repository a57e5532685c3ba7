import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { HostedResponse } from "./account/left-sign-ins.ts";
import { checkSettings } from "./check-settings.ts";
import { listenToBrowsers } from "./listen.ts";
import { giveBackMemory } from "./process/memory.ts";
import { stop } from "./process/stop.ts";
import { withoutStrangersBody, withoutStrangersUpload } from "./strangers.ts";
import { alreadyRuns, PORT_BY_HAND, startedByHand } from "./unlock.ts";

checkSettings();

/**
 * The server process: `node server/main.ts`, with `--dev` for pages that reload as their source changes.
 * Only a hosted service (web mode) listens beyond this computer, and only there HOSTNAME counts.
 */
const dev = process.argv.includes("--dev");
const isHosted = process.env.OMBRISK_MODE === "web";
const host = isHosted ? process.env.HOSTNAME || "0.0.0.0" : "127.0.0.1";

// React and the framework choose between their two builds as they load.
Object.assign(process.env, { NODE_ENV: dev ? "development" : "production", NEXT_TELEMETRY_DISABLED: "1" });
const { default: next } = await import("next");

const { promise: prepared, resolve: begin } = Promise.withResolvers<RequestListener>();
/** In bytes. The cookies of a sign-in carry its person's profile three times, and Google's can have 2000 letters. */
const LONGEST_HEADERS = 32 * 1024;

const options = { maxHeaderSize: LONGEST_HEADERS, ...(isHosted && { ServerResponse: HostedResponse }) };
const server = createServer(options, async (request, response) => {
  const handle = await prepared;
  // On this computer an answer is sent sooner than it is compressed. To a phone it isn't.
  if (!isHosted) delete request.headers["accept-encoding"];
  // The framework would call its own plain port by "https".
  else delete request.headers["x-forwarded-proto"];
  handle(isHosted ? await withoutStrangersUpload(request) : withoutStrangersBody(request), response);
});

process.env.PORT ||= PORT_BY_HAND;
try {
  const wanted = Number(process.env.PORT);
  if (startedByHand()) await listenToBrowsers(server, wanted);
  else await once(server.listen(wanted, host), "listening");
} catch (failure) {
  const { code } = failure as NodeJS.ErrnoException;
  if (code === "EADDRINUSE" && (await alreadyRuns())) process.exit(0);
  if (code === "EADDRINUSE") console.error(`Another program answers on port ${process.env.PORT}.`);
  else if (code === "EACCES") console.error(`The system keeps port ${process.env.PORT} for itself.`);
  else throw failure;
  console.error("Set PORT to a free one.");
  process.exit(1);
}
// The agents that this server starts read its address from here; PORT=0 takes any free port.
const { port } = server.address() as AddressInfo;
process.env.PORT = String(port);

const app = next({ dev, dir: import.meta.dirname, hostname: host, port, httpServer: server });
await app.prepare();
begin(app.getRequestHandler());
// By hand, the address that unlocks a browser has been printed: another one would lead to a refusal.
if (!startedByHand()) console.log(`Tavrenly listens on http://${host}:${port}`);

giveBackMemory();
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, stop);
