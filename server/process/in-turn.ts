import { processWide } from "./process-wide.ts";

/**
 * Runs the work on a record once the work of that name that began before has ended, well or not: what is read then is
 * still so when it is written. Other records don't wait.
 */
export async function inTurn<Result>(
  name: string,
  id: string | number,
  work: () => Promise<Result>,
): Promise<Result> {
  const newest = processWide(`${name}-in-turn`, () => new Map<string | number, Promise<unknown>>());
  const own = newest.get(id)?.then(work, work) ?? work();
  newest.set(id, own);
  try {
    return await own;
  } finally {
    if (newest.get(id) === own) newest.delete(id);
  }
}
