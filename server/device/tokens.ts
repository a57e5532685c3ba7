import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { nowStamp } from "../domain/dates.ts";
import { processWide } from "../process/process-wide.ts";
import { deviceConfig, newOwnerToken, type SessionToken, updateDevice } from "./config.ts";

/** Who presents a token: the user, or the agent of one session. */
export type Principal = { kind: "owner" } | SessionPrincipal;
type SessionPrincipal = { kind: "session"; sessionId: string; taskId: number };

const LIFETIME_MS = 24 * 60 * 60 * 1000;

/** Agents tell what they used up to half a minute later. */
const LAST_USAGE_MS = 2 * 60 * 1000;

/** The sessions of the tokens that ended a moment ago, by digest. */
const ended = processWide("ended-tokens", () => new Map<string, SessionPrincipal & { until: number }>());

/** A new token for the session's agent. The session's earlier one stops working. */
export function issueSessionToken(sessionId: string, taskId: number): string {
  const token = `tns_${randomBytes(32).toString("base64url")}`;
  const entry = { sessionId, taskId, issuedAt: nowStamp(), expires: Date.now() + LIFETIME_MS };
  const others = tokensBut([sessionId]);
  keepTokens({ ...others, [digest(token).toString("hex")]: entry });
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
  if (Object.keys(kept).length < Object.keys(sessionTokens).length) keepTokens(kept);
}

export function revokeAllSessionTokens(): void {
  if (Object.keys(deviceConfig().sessionTokens).length > 0) keepTokens({});
}

/** The others end. */
function keepTokens(sessionTokens: Record<string, SessionToken>): void {
  const now = Date.now();
  for (const [key, { until }] of ended) if (until <= now) ended.delete(key);
  for (const [key, { sessionId, taskId, expires }] of Object.entries(deviceConfig().sessionTokens)) {
    const until = Math.min(now, expires) + LAST_USAGE_MS;
    if (!sessionTokens[key]) ended.set(key, { kind: "session", sessionId, taskId, until });
  }
  updateDevice({ sessionTokens });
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
export const principalOf = (headers: Headers): Principal | null => principalFor(tokenOf(headers));

/** The same for what a session used, which may come when its token has just ended. */
export function usagePrincipalOf(headers: Headers): Principal | null {
  const token = tokenOf(headers);
  const current = principalFor(token);
  if (current) return current;
  const { until = 0, ...session } = ended.get(digest(token).toString("hex")) ?? {};
  return until > Date.now() ? (session as SessionPrincipal) : null;
}

export const tokenOf = (headers: Headers) =>
  /^Bearer +(\S+)$/i.exec(headers.get("authorization") ?? "")?.[1] ?? "";

/** Whether this was once a session's token: only planners make such, and they know no more of one that has ended. */
export const hasSessionToken = (headers: Headers): boolean => /^tns_[\w-]{43}$/.test(tokenOf(headers));

function tokensBut(sessionIds: string[]): Record<string, SessionToken> {
  const entries = Object.entries(deviceConfig().sessionTokens);
  return Object.fromEntries(entries.filter(([, { sessionId }]) => !sessionIds.includes(sessionId)));
}

const digest = (token: string) => createHash("sha256").update(token).digest();
