import { type Principal, principalOf } from "../device/tokens.ts";
import { store } from "../store/facade.ts";

/**
 * Who calls, over MCP or from an agent's hook. A session's token counts only as long as the plan has that session on
 * that task: the plan may have been replaced since, and be put back later.
 */
export async function authorizeHook({ headers }: Request): Promise<Principal | null> {
  const caller = principalOf(headers);
  if (caller?.kind !== "session") return caller;
  const session = await store.getSession(caller.sessionId);
  return session?.taskId === caller.taskId ? caller : null;
}
