import { isAttention, isNeutralEvent } from "../domain/attention.ts";
import { processWide } from "../process/process-wide.ts";

/** For each session that had an event since this server started: the kind for which it needs the user, or null. */
const attention = processWide("attention", () => new Map<string, string | null>());

export function noteSessionEvent(sessionId: string, kind: string): void {
  if (!isNeutralEvent(kind)) attention.set(sessionId, isAttention(kind) ? kind : null);
}

export function knownAttention(sessionId: string): string | null | undefined {
  return attention.get(sessionId);
}
