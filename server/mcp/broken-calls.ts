import type { RequestId } from "@modelcontextprotocol/server";
import { processWide } from "../process/process-wide.ts";
import { sessionCaller } from "./caller.ts";

/** What breaks off each call under way, by whose it is and the number that its agent gave it. */
const underWay = processWide("mcp-calls", () => new Map<string, AbortController>());

const keyOf = (id: RequestId | undefined) => `${sessionCaller()?.sessionId} ${id}`;

type Call = { id: RequestId; signal: AbortSignal };

/**
 * Runs a call, which gets a signal for when nobody waits for its answer any more. Agents of today end the connection
 * then; others keep it and say so in a request of its own.
 */
export async function whileAwaited<T>(
  { id, signal }: Call,
  run: (gone: AbortSignal) => Promise<T>,
): Promise<T> {
  const key = keyOf(id);
  const broken = new AbortController();
  underWay.set(key, broken);
  try {
    return await run(AbortSignal.any([signal, broken.signal]));
  } finally {
    if (underWay.get(key) === broken) underWay.delete(key);
  }
}

export const breakOff = (id: RequestId | undefined): void => underWay.get(keyOf(id))?.abort();
