import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import type { Cloud } from "../tools/cloud/server.ts";
import { startApp } from "./app.ts";
import { reach } from "./signed-in.ts";

type Person = Parameters<Cloud["signIn"]>[0];

/** The planner as the hosted service, which the cloud service from then on takes for the project's own. */
export async function startHosted(cloud: Cloud) {
  // Links in e-mails lead to its public address, so that it has to know its port before.
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const PORT = String((server.address() as AddressInfo).port);
  await once(server.close(), "close");
  const origin = `http://127.0.0.1:${PORT}`;
  cloud.setSite(origin);
  const app = await startApp({
    env: {
      ...reach(cloud),
      OMBRISK_MODE: "web",
      HOSTNAME: "127.0.0.1",
      OMBRISK_PUBLIC_ORIGIN: origin,
      // Nobody gets in with it.
      OMBRISK_UI_SECRET: "0123456789abcdef0123456789abcdef",
      PORT,
    },
  });

  return {
    ...app,

    /** The session cookies of one more browser in which the person has signed in. */
    async signIn(person: Person) {
      const { stored, session, ...who } = await cloud.signIn(person);
      const [key] = Object.keys(stored);
      const value = `base64-${Buffer.from(JSON.stringify(session)).toString("base64url")}`;
      // As long as a browser lets one be.
      const cookies = value.match(/.{1,3000}/g)!.map((value, at) => ({ name: `${key}.${at}`, value }));
      const cookie = cookies.map(({ name, value }) => `${name}=${value}`).join("; ");
      /** What its pages ask for; with arguments, what they do. */
      const ask = (path: string, given?: unknown[]) =>
        fetch(app.url + path, {
          method: given && "POST",
          headers: { cookie, origin: app.url, "content-type": "application/json" },
          body: given && JSON.stringify(given),
          redirect: "manual",
        });
      return {
        ...who,
        ask,
        cookies: cookies.map((cookie) => ({ ...cookie, url: origin })),
        /** Lets in the agent that asks at this address, as the page there does. */
        async letIn(address: URL) {
          const asked = await fetch(address, { redirect: "manual" });
          const id = new URL(asked.headers.get("location")!).searchParams.get("authorization_id");
          const { url } = await (await ask("/api/actions/approveAgentAction", [id, null])).json();
          await fetch(url);
        },
      };
    },
  };
}
