import { processWide } from "./process-wide.ts";

const HOUR = 60 * 60_000;

const last = processWide("logged-failures", () => new Map<string, { text: string; at: number }>());

/** For what is tried every few seconds: the same failure goes into the log once an hour. */
export function logFailure(of: string, failure: unknown): void {
  const before = last.get(of);
  const [text, at] = [String(failure), performance.now()];
  if (before?.text === text && at - before.at < HOUR) return;
  last.set(of, { text, at });
  console.error(`[ombrisk] ${of} failed`, failure);
}
