import { createECDH, randomBytes } from "node:crypto";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer as createProxy } from "node:http";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import ece from "http_ece";

const CERTIFICATE = join(import.meta.dirname, "push-service.pem");

/** What the service says to a browser's messages. "nothing" leaves whoever sends them without an answer. */
type Answer = 201 | 410 | 500 | "nothing";

/**
 * The push service of Chrome, for the planners that get its `env`: they send to its real address by way of a proxy,
 * which leads here.
 */
export async function startPushService() {
  const pem = readFileSync(CERTIFICATE);
  const browsers = new Map<string, { answer: Answer; take: (body: Buffer, headers: object) => void }>();
  const service = createServer({ key: pem, cert: pem }, async (request, response) => {
    const browser = browsers.get(request.url!)!;
    browser.take(await buffer(request), request.headers);
    if (browser.answer !== "nothing") response.writeHead(browser.answer).end();
  });
  const proxy = createProxy().on("connect", (_, socket) => {
    socket.write("HTTP/1.1 200 Connected\r\n\r\n");
    service.emit("connection", socket);
  });
  await once(proxy.listen(0, "127.0.0.1"), "listening");
  const { port } = proxy.address() as AddressInfo;

  return {
    env: {
      NODE_USE_ENV_PROXY: "1",
      HTTPS_PROXY: `http://127.0.0.1:${port}`,
      NODE_EXTRA_CA_CERTS: CERTIFICATE,
    },

    /** One more browser that can be notified, with what it was told so far. */
    browser(label: string, answer: Answer = 201) {
      const path = `/fcm/send/${randomBytes(8).toString("hex")}`;
      const privateKey = createECDH("prime256v1");
      const p256dh = privateKey.generateKeys("base64url");
      const authSecret = randomBytes(16).toString("base64url");
      const told: { title: string; body: string; tag: string; path: string }[] = [];
      const headers: object[] = [];
      browsers.set(path, {
        answer,
        take(body, sent) {
          told.push(JSON.parse(ece.decrypt(body, { privateKey, authSecret }).toString()));
          headers.push(sent);
        },
      });
      const subscription = { endpoint: `https://fcm.googleapis.com${path}`, p256dh, auth: authSecret, label };
      return { subscription, told, headers };
    },

    stop: () => {
      service.closeAllConnections();
      proxy.close().closeAllConnections();
    },
  };
}
