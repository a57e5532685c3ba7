import { usesCloud } from "../account/connection.ts";
import type { EventKind } from "../domain/types.ts";
import { noteSessionEvent } from "./attention.ts";
import type { Store } from "./contract.ts";
import { localStore } from "./local/index.ts";
import { sessionNews } from "./session-news.ts";

/** The operations on the store that `choose` gives for each call: signing in or out changes it in between. */
export function storeOver(choose: () => Promise<Store>): Store {
  const forwarded =
    (name: keyof Store) =>
    async (...input: never[]) =>
      ((await choose())[name] as (...input: never[]) => unknown)(...input);
  const names = Object.keys(localStore) as (keyof Store)[];
  const store = Object.fromEntries(names.map((name) => [name, forwarded(name)])) as Store;
  return {
    ...store,
    async addSessionEvent(sessionId, kind, text = "") {
      await store.addSessionEvent(sessionId, kind, text);
      tell(sessionId, kind, text);
    },
    async together(...writes) {
      const answers = await store.together(...writes);
      for (const write of writes) if (write[0] === "addSessionEvent") tell(write[1], write[2], write[3]);
      return answers;
    },
  };
}

function tell(sessionId: string, kind: EventKind, text = ""): void {
  noteSessionEvent(sessionId, kind);
  sessionNews.tell(sessionId, kind, text);
}

async function planInUse(): Promise<Store> {
  if (!(await usesCloud())) return localStore;
  // A planner without an account doesn't carry the cloud's client.
  return (await import("./cloud/index.ts")).cloudStore;
}

/** The one door to stored records. */
export const { together, ...store } = storeOver(planInUse);
