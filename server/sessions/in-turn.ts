import { processWide } from "../device/process-wide.ts";

/**
 * Runs the work on a session once the work of that name that began before has ended, well or not: what is read then
 * is still so when it is written. Other sessions don't wait.
 */
export async function inTurn(name: string, sessionId: string, work: () => Promise<void>): Promise<void> {
  const newest = processWide(`${name}-in-turn`, () => new Map<string, Promise<void>>());
  const before = newest.get(sessionId);
  const own = before ? before.then(work, work) : work();
  newest.set(sessionId, own);
  try {
    await own;
  } finally {
    if (newest.get(sessionId) === own) newest.delete(sessionId);
  }
}
