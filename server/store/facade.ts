import { usesCloud } from "../account/connection.ts";
import { noteSessionEvent } from "./attention.ts";
import type { StoreFacade, Write } from "./contract.ts";
import { patiently, tx } from "./local/db.ts";
import { localStore } from "./local/index.ts";

/** Either store: the local one answers at once, the cloud one later. */
type AnyStore = Record<keyof StoreFacade, (...input: never[]) => unknown>;

/** The operations on the store that `choose` gives for each call: signing in or out changes it in between. */
export function storeOver(choose: () => Promise<AnyStore>): StoreFacade {
  const forwarded =
    (name: keyof StoreFacade) =>
    async (...input: never[]) =>
      (await choose())[name](...input);
  const names = Object.keys(localStore) as (keyof StoreFacade)[];
  const store = Object.fromEntries(names.map((name) => [name, forwarded(name)])) as StoreFacade;
  return {
    ...store,
    async addSessionEvent(sessionId, kind, text = "") {
      await store.addSessionEvent(sessionId, kind, text);
      noteSessionEvent(sessionId, kind);
    },
  };
}

/** The local operations, each tried again while another program holds the file. */
const patientStore = Object.fromEntries(
  Object.entries(localStore).map(([name, work]) => [
    name,
    (...input: never[]) => patiently(() => (work as (...input: never[]) => unknown)(...input)),
  ]),
) as AnyStore;

async function planInUse(): Promise<AnyStore> {
  if (await usesCloud()) throw new Error("This version of Tavrenly can't reach the plan of an account.");
  return patientStore;
}

/** The one door to stored records. */
export const store = storeOver(planInUse);

type Answers<Writes extends readonly Write[]> = {
  -readonly [At in keyof Writes]: Awaited<ReturnType<StoreFacade[Writes[At][0]]>>;
};

/**
 * Does all of the writes, in their order, or none: for what would be half done if the server were stopped or the file
 * held by another program in between.
 */
export async function together<const Writes extends readonly Write[]>(
  ...writes: Writes
): Promise<Answers<Writes>> {
  await planInUse();
  const write = ([name, ...input]: Write) => (localStore[name] as (...input: unknown[]) => unknown)(...input);
  // With nothing to write, another program's lock needn't be waited for.
  const answers = writes.length === 0 ? [] : await patiently(() => tx(() => writes.map(write)));
  for (const [name, ...input] of writes) {
    if (name === "addSessionEvent") noteSessionEvent(...(input as [sessionId: string, kind: string]));
  }
  return answers as Answers<Writes>;
}
