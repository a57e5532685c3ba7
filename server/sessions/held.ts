import { randomUUID } from "node:crypto";
import type { FromElsewhere } from "./from-elsewhere.ts";

// What somebody other than the user at this computer asks of it is held until the user allows or refuses it.

export const REQUESTER_TEXT = /* translated */ {
  elsewhere: "the web app or another computer",
  agent: "an agent over MCP",
  agentElsewhere: "an agent, from elsewhere",
};

export type Requester = keyof typeof REQUESTER_TEXT;

/** Its times are milliseconds since 1970. */
export type Held = {
  id: string;
  /** The account's request that it came from. */
  requestId: string | null;
  from: Requester;
  requestedAt: number;
  expiresAt: number;
};

export function heldFor(life: number, from: Requester, request?: FromElsewhere | null): Held {
  const requestedAt = request?.at ?? Date.now();
  return {
    id: request?.requestId ?? randomUUID(),
    requestId: request?.requestId ?? null,
    from,
    requestedAt,
    expiresAt: request?.until ?? requestedAt + life,
  };
}

export const isOver = ({ expiresAt }: Held) => expiresAt <= Date.now();

/** Those that still wait, oldest first. The others go. */
export function pendingIn<T extends Held>(all: Map<string, T>): T[] {
  for (const held of all.values()) if (isOver(held)) all.delete(held.id);
  return [...all.values()].sort((one, other) => one.requestedAt - other.requestedAt);
}

/** Takes it out before anything is waited for, so that nobody decides it twice. */
export function take<T extends Held>(all: Map<string, T>, id: string): T | null {
  const held = all.get(id) ?? null;
  all.delete(id);
  return held;
}

/** Requests that were decided elsewhere no longer wait for the user here, as little as those that are over. */
export function keepWaiting(all: Map<string, Held>, requests: readonly { id: string }[]): void {
  const waiting = new Set(requests.map(({ id }) => id));
  for (const held of all.values()) {
    if (isOver(held) || (held.requestId && !waiting.has(held.requestId))) all.delete(held.id);
  }
}
