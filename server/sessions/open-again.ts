import { deviceConfig } from "../device/config.ts";
import { isOpenAgain } from "../domain/attention.ts";
import { isLiveSession } from "../domain/sessions.ts";
import type { Session } from "../domain/types.ts";
import { store } from "../store/facade.ts";

// A session that was handed back and then resumed stays with the user's check, but its agent may ask for permissions.

/** Whether the session's agent may need its user. */
export const mayAsk = async (session: Session): Promise<boolean> =>
  isLiveSession(session) || (isHandedBack(session) && isOpenAgain(await store.sessionEvents(session.id)));

export const isHandedBack = ({ status }: Session) => status === "finished" || status === "done";

/** Those beside the live ones, out of the given ones and those whose agents run on this computer: they have a token. */
export async function reopenedSessions(
  live: readonly Session[],
  others: readonly string[] = [],
): Promise<Session[]> {
  const here = Object.values(deviceConfig().sessionTokens).map(({ sessionId }) => sessionId);
  const ids = [...new Set([...here, ...others])].filter((id) => !live.some((session) => session.id === id));
  const sessions = await Promise.all(ids.map((id) => store.getSession(id)));
  const asking = await Promise.all(sessions.map((session) => session !== null && mayAsk(session)));
  return sessions.filter((session, at) => session !== null && asking[at]) as Session[];
}
