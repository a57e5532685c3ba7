import { isNotSignedIn } from "../account/not-signed-in.ts";
import { type Decision, deviceConfig, updateDevice } from "../device/config.ts";
import { momentOf } from "../domain/dates.ts";
import type { FolderRequest, LaunchRequest } from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";
import { store } from "../store/facade.ts";

// What is asked of this computer through the account is taken up once. What is decided on it is told to the account until
// it has heard it: whoever asked would read that nobody answered, beside a session that runs.

/** What was asked through the account, from `at` to `until`. */
export type FromElsewhere = { requestId: string; at: number; until: number };

/**
 * Whether something happened here after it was asked for, in milliseconds. Stamps leave out what is less than a second, and
 * this computer's clock may be six seconds behind the account's unnoticed: then a second press would open a second agent.
 */
export const isSince = (stamp: string, askedAt: number): boolean => momentOf(stamp) + 7000 > askedAt;

/** Those that this process has seen. */
const takenUp = processWide("taken-up", () => new Set<string>());

/** What still waits in the account is taken up anew. */
export const forgetTakenUp = (): void => takenUp.clear();

/** Has the requests that wait in the account decided, each once. They come newest first. */
export async function takeUp<Request extends LaunchRequest | FolderRequest>(
  of: Decision["of"],
  requests: readonly Request[],
  decide: (request: Request, asked: FromElsewhere) => Promise<void>,
): Promise<void> {
  // The newer one replaces the older.
  for (const request of requests.toReversed()) {
    const { id: requestId, requestedAt, expiresAt } = request;
    const asked = { requestId, at: Date.parse(requestedAt), until: Date.parse(expiresAt) };
    if (isDecided(requestId)) continue;
    // The computer may have slept since the last line: nobody waits for what it finds then.
    const isOver = asked.until <= Date.now();
    if (isOver) tellDecision({ of, requestId, status: "expired" });
    if (isOver || takenUp.has(requestId)) continue;
    takenUp.add(requestId);
    try {
      await decide(request, asked);
    } catch (failure) {
      // Next time the account may answer again.
      takenUp.delete(requestId);
      if (!isNotSignedIn(failure)) console.error("[ombrisk] a request from elsewhere has to wait", failure);
    }
  }
}

/** Those whose sessions start, or whose folders are set, right now. */
const underWay = processWide("deciding", () => new Set<string>());

const untold = () =>
  processWide(
    "untold-decisions",
    () => new Map((deviceConfig().untold ?? []).map((decision) => [decision.requestId, decision])),
  );

/** Whether the request has its answer or is about to get it, though the account still has it as waiting. */
const isDecided = (requestId: string) => underWay.has(requestId) || untold().has(requestId);

/** `work` is to end with what it tells of the request. */
export async function deciding<T>(requestId: string | null, work: () => Promise<T>): Promise<T> {
  if (requestId) underWay.add(requestId);
  try {
    return await work();
  } finally {
    if (requestId) underWay.delete(requestId);
  }
}

/** Nobody waits for the account to hear it. */
export function tellDecision(decision: Decision): void {
  const dated = { ...decision, at: Date.now() };
  untold().set(decision.requestId, dated);
  tell(dated);
}

/** Tells what the account didn't hear before. Answers whether it has heard all by now. */
export async function tellUntold(): Promise<boolean> {
  await Promise.all([...untold().values()].map(tell));
  return untold().size === 0;
}

/** No request waits longer. */
const DAY = 24 * 60 * 60_000;

async function tell({ at, ...decision }: Decision & { at: number }): Promise<void> {
  const { requestId, sessionId, note } = decision;
  try {
    if (decision.of === "folder") await store.settleFolderRequest(requestId, decision.status, note ?? null);
    else await store.settleLaunchRequest(requestId, decision.status, { sessionId, note });
  } catch {
    if (Date.now() - at < DAY) return keepUntold();
  }
  untold().delete(requestId);
  if (deviceConfig().untold?.length) keepUntold();
}

/** For the next start. */
function keepUntold(): void {
  try {
    updateDevice({ untold: [...untold().values()] });
  } catch (failure) {
    console.error("[ombrisk] couldn't keep what was decided", failure);
  }
}
