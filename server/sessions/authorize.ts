import { authState } from "../account/connection.ts";
import { cutOffSessions, type Principal, principalOf, usagePrincipalOf } from "../device/tokens.ts";
import type { Session } from "../domain/types.ts";
import { store } from "../store/facade.ts";

/**
 * Who calls, over MCP or from an agent's hook. A session's token counts only as long as the plan has that session on
 * that task: the plan may have been replaced since, and be put back later.
 */
export async function authorizeHook({ headers }: Request): Promise<Principal | null> {
  // The token may be from before somebody else signed in here.
  await authState();
  const caller = principalOf(headers);
  if (caller?.kind !== "session") return caller;
  const session = await sessionOf(caller);
  // It was closed on another computer. One that goes on after its work was checked reads "done".
  const isOver = session?.status === "closed";
  if (isOver) cutOffSessions([caller.sessionId]);
  return session && !isOver ? caller : null;
}

/** Who tells what a session used, which it does once more right after its end. */
export async function authorizeUsage(request: Request): Promise<Principal | null> {
  const caller = (await authorizeHook(request)) ?? usagePrincipalOf(request.headers);
  return caller?.kind === "session" && !(await sessionOf(caller)) ? null : caller;
}

async function sessionOf({
  sessionId,
  taskId,
}: Extract<Principal, { kind: "session" }>): Promise<Session | null> {
  const session = await store.getSession(sessionId);
  return session?.taskId === taskId ? session : null;
}
