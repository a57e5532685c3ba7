import type { ActionResult, Doer, Session, Surface } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";

/* Call these inside `run` of `useAction`. When the work belongs on another computer, the answer says so. */

/** Where `doer` is no agent, the task's own or its project's starts. */
export const startSessionOrAsk = (
  taskId: number,
  doer: Doer | null | undefined,
  surface?: Surface | null,
): Promise<ActionResult> =>
  actions.startSessionAction(taskId, doer === "claude" || doer === "codex" ? doer : null, surface);

export const resumeSessionOrAsk = (
  session: Pick<Session, "id">,
  to?: Surface | null,
): Promise<ActionResult> => actions.resumeSessionAction(session.id, to);
