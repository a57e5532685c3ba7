import { isAgent } from "../../server/domain/agents.ts";
import type { ActionResult, Doer, Session, Surface } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { send } from "../shell/events.ts";

/*
 * Call the first two inside `run` of `useAction`. When the work belongs on another computer, the run sheet opens to
 * ask that one.
 */

export type SessionRef = Pick<Session, "id" | "taskId" | "agent" | "surface">;

/** Nothing has happened yet that the page could show. */
const HANDED_ON: ActionResult = { ok: true, remote: true };

/** Where `doer` is no agent, the task's own or its project's starts. */
export async function startSessionOrAsk(
  taskId: number,
  doer: Doer | null | undefined,
  surface?: Surface | null,
): Promise<ActionResult> {
  const agent = isAgent(doer) ? doer : null;
  const answer = await actions.startSessionAction(taskId, agent, surface);
  if (!answer.remote) return answer;
  const { deviceId = null, pinned, missingHere } = answer;
  send("tavrenly:remote-start", { kind: "start", taskId, agent, surface, deviceId, pinned, missingHere });
  return HANDED_ON;
}

export async function resumeSessionOrAsk(session: SessionRef, to?: "desktop"): Promise<ActionResult> {
  const answer = await actions.resumeSessionAction(session.id, to);
  if (!answer.remote) return answer;
  const { deviceId = null } = answer;
  send("tavrenly:remote-start", { kind: "resume", ...goingOn(session), to: to ?? null, deviceId });
  return HANDED_ON;
}

/** For a session that takes changes only on another computer. */
export function askForChangesOn(session: SessionRef, deviceId: string, text?: string): void {
  send("tavrenly:remote-start", { kind: "changes", ...goingOn(session), to: null, deviceId, text });
}

const goingOn = ({ id, taskId, agent, surface }: SessionRef) => ({
  ...{ sessionId: id, taskId, agent },
  from: surface,
});
