import { once } from "node:events";
import type { Server } from "node:http";
import { type AddressInfo, createServer, type Server as Listener } from "node:net";

/** What the system answers where it has no such addresses. */
const WITHOUT_IPV6 = ["EADDRNOTAVAIL", "EAFNOSUPPORT"];

async function take(listener: Listener, port: number, host: string): Promise<number> {
  await once(listener.listen(port, host), "listening");
  return (listener.address() as AddressInfo).port;
}

/**
 * Has the server answer on both of this computer's own addresses, on the same port; any free one for 0. A browser asks
 * `[::1]` first for the planner's own host, and would give its key to another program there.
 */
export async function listenToBrowsers(server: Server, wanted: number): Promise<void> {
  const second = createServer({ allowHalfOpen: true, noDelay: true }, (socket) =>
    server.emit("connection", socket),
  );
  const port = await take(second, wanted, "::1").catch((failure: NodeJS.ErrnoException) => {
    if (!WITHOUT_IPV6.includes(failure.code ?? "")) throw failure;
    return wanted;
  });
  try {
    await take(server, port, "127.0.0.1");
  } catch (failure) {
    second.close();
    // The port was free at the other address only.
    if (port !== wanted) return listenToBrowsers(server, wanted);
    throw failure;
  }
}
