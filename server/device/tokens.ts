import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { nowStamp } from "../domain/dates.ts";
import { deviceConfig, newOwnerToken, type SessionToken, updateDevice } from "./config.ts";

/** Who presents a token: the user, or the agent of one session. */
export type Principal = { kind: "owner" } | { kind: "session"; sessionId: string; taskId: number };

const LIFETIME_MS = 24 * 60 * 60 * 1000;

/** A new token for the session's agent. The session's earlier one stops working. */
export function issueSessionToken(sessionId: string, taskId: number): string {
  const token = `tns_${randomBytes(32).toString("base64url")}`;
  const entry = { sessionId, taskId, issuedAt: nowStamp(), expires: Date.now() + LIFETIME_MS };
  updateDevice({ sessionTokens: { ...tokensBut([sessionId]), [digest(token).toString("hex")]: entry } });
  return token;
}

/** The old token stops working at once: agents that have it must be connected again. */
export function rotateOwnerToken(): string {
  const ownerToken = newOwnerToken();
  updateDevice({ ownerToken });
  return ownerToken;
}

export function revokeSessionTokens(sessionIds: string[]): void {
  const kept = tokensBut(sessionIds);
  const { sessionTokens } = deviceConfig();
  if (Object.keys(kept).length < Object.keys(sessionTokens).length) updateDevice({ sessionTokens: kept });
}

export function revokeAllSessionTokens(): void {
  if (Object.keys(deviceConfig().sessionTokens).length > 0) updateDevice({ sessionTokens: {} });
}

export function principalFor(token: string): Principal | null {
  if (!token || token.length > 200) return null;
  const { ownerToken, sessionTokens } = deviceConfig();
  const presented = digest(token);
  // Digests have one length, and comparing them takes as long wherever they differ.
  if (ownerToken && timingSafeEqual(presented, digest(ownerToken))) return { kind: "owner" };
  const entry = sessionTokens[presented.toString("hex")];
  if (!entry) return null;
  if (!(entry.expires > Date.now())) {
    revokeSessionTokens([entry.sessionId]);
    return null;
  }
  return { kind: "session", sessionId: entry.sessionId, taskId: entry.taskId };
}

/** Who sends a request, by its bearer token. */
export function principalOf(headers: Headers): Principal | null {
  const [, token = ""] = /^Bearer +(\S+)$/i.exec(headers.get("authorization") ?? "") ?? [];
  return principalFor(token);
}

function tokensBut(sessionIds: string[]): Record<string, SessionToken> {
  const entries = Object.entries(deviceConfig().sessionTokens);
  return Object.fromEntries(entries.filter(([, { sessionId }]) => !sessionIds.includes(sessionId)));
}

const digest = (token: string) => createHash("sha256").update(token).digest();
