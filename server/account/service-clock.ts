import { processWide } from "../process/process-wide.ts";

// Some computers' clocks are minutes off. What several go by, such as how long a request waits, has the service's time:
// it is told here as this computer's clock has it, and sent as the service's has it.

/** How far the service's clock is ahead of this computer's, in milliseconds. */
const clock = processWide("service-clock", () => ({ ahead: 0 }));

/** Answers tell their time in whole seconds, and take a while: else each would move all times by a bit. */
const TOLERANCE = 5000;

/** Has the answer's time set the clock. One that was under way while the computer slept tells nothing. */
export async function timed(ask: () => Promise<Response>): Promise<Response> {
  const asked = Date.now();
  const answer = await ask();
  const now = Date.now();
  const ahead = Date.parse(answer.headers.get("date") ?? "") - now;
  if (Math.abs(now - asked) < TOLERANCE && Math.abs(ahead - clock.ahead) > TOLERANCE) clock.ahead = ahead;
  return answer;
}

/** A time of the service's, in milliseconds, by this computer's clock. */
export const timeHere = (there: number): number => there - clock.ahead;

/** A time of this computer's clock as the service has it. */
export const serviceTime = (here = Date.now()): string => new Date(here + clock.ahead).toISOString();
