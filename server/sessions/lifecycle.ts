import { MODE } from "../device/mode.ts";
import { revokeSessionTokens } from "../device/tokens.ts";
import { nowStamp } from "../domain/dates.ts";
import { isLiveSession } from "../domain/sessions.ts";
import { repeatTask } from "../plan/repeats.ts";
import { store } from "../store/facade.ts";

/** What follows once a task became done: it comes back if it repeats, and its sessions end. */
export async function afterTaskDone(taskId: number): Promise<void> {
  await repeatTask(taskId);
  const sessions = await store.listSessions({ taskId });
  const checked = sessions.filter(({ status }) => status === "finished");
  // These don't hand their work back, so they would go on for ever.
  const inCloud = sessions.filter((session) => session.surface === "cloud" && isLiveSession(session));
  for (const { id, finishedAt } of [...checked, ...inCloud]) {
    await store.updateSession(id, { status: "done", finishedAt: finishedAt ?? nowStamp() });
    await store.addSessionEvent(id, "done", "You marked it done");
  }
  if (MODE === "desktop") revokeSessionTokens(checked.map(({ id }) => id));
}
