import { type Principal, principalOf, usagePrincipalOf } from "../device/tokens.ts";
import { store } from "../store/facade.ts";

/**
 * Who calls, over MCP or from an agent's hook. A session's token counts only as long as the plan has that session on
 * that task: the plan may have been replaced since, and be put back later.
 */
export const authorizeHook = ({ headers }: Request) => inThisPlan(principalOf(headers));

/** Who tells what a session used. */
export const authorizeUsage = ({ headers }: Request) => inThisPlan(usagePrincipalOf(headers));

async function inThisPlan(caller: Principal | null): Promise<Principal | null> {
  if (caller?.kind !== "session") return caller;
  const session = await store.getSession(caller.sessionId);
  return session?.taskId === caller.taskId ? caller : null;
}
