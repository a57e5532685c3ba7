import { processWide } from "./process-wide.ts";

/** What wants to give its answer before this process ends, each by what has it do so. */
export const lastAnswers = processWide("last-answers", () => new Set<() => void>());

const ending = processWide("ending", () => ({ isNear: false }));

export const isEnding = () => ending.isNear;

/** Until then the answers are on their way. */
const ANSWERING_MS = 1000;

/** Ends this process. A terminal that closes asks for that several times. */
export function stop(): void {
  if (ending.isNear) return;
  ending.isNear = true;
  for (const answer of lastAnswers) answer();
  if (lastAnswers.size > 0) setTimeout(end, ANSWERING_MS);
  else end();
}

/**
 * An exit alone first waits for what the system is still at, which can take it minutes: a drive that is gone, a name that
 * nobody resolves.
 */
function end(): void {
  // The last listener: the others have closed what they hold.
  process.on("exit", () => {
    const isWaiting = process.getActiveResourcesInfo().some((name) => /^(FSReq|GetAddrInfo)/.test(name));
    if (isWaiting) process.kill(process.pid, "SIGKILL");
  });
  process.exit(0);
}
