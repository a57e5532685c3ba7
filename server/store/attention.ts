import { isAttention, isNeutralEvent } from "../domain/attention.ts";
import type { AttentionKind, EventKind } from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";

/** For each session that had an event since this server started: the kind for which it needs the user, or null. */
const attention = processWide("attention", () => new Map<string, AttentionKind | null>());

export function noteSessionEvent(sessionId: string, kind: EventKind): void {
  if (!isNeutralEvent(kind)) attention.set(sessionId, isAttention(kind) ? kind : null);
}

export function knownAttention(sessionId: string): AttentionKind | null | undefined {
  return attention.get(sessionId);
}
