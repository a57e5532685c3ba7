import { AsyncLocalStorage } from "node:async_hooks";
import type { Principal } from "../device/tokens.ts";
import type { Agent } from "../domain/types.ts";

/**
 * Whose request it is: the user's own agent may do everything, the agent of a session has its own task. `agent` is the
 * one whose program sends it, when it is known.
 */
export type McpCaller = Principal & { agent?: Agent };

const callers = new AsyncLocalStorage<McpCaller>();

export function withCaller<T>(caller: McpCaller, work: () => T): T {
  return callers.run(caller, work);
}

export function currentCaller(): McpCaller {
  const caller = callers.getStore();
  if (!caller) throw new Error("MCP tool called outside a request");
  return caller;
}

/** The session whose agent calls; null for the user's own agents. */
export function sessionCaller(): Extract<McpCaller, { kind: "session" }> | null {
  const caller = currentCaller();
  return caller.kind === "session" ? caller : null;
}
