import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { nowStamp } from "../domain/dates.ts";
import { processWide } from "../process/process-wide.ts";
import {
  deviceConfig,
  newOwnerToken,
  type SessionToken,
  updateDevice,
  updateDeviceAtOnce,
} from "./config.ts";
import { forgetSessionFiles } from "./session-files.ts";

/** Who presents a token: the user, or the agent of one session. */
export type Principal = { kind: "owner" } | SessionPrincipal;
type SessionPrincipal = { kind: "session"; sessionId: string; taskId: number };

const LIFETIME_MS = 24 * 60 * 60 * 1000;

/** Of so many it is known that they were a session's. */
const MOST_ENDED = 200;

/** Agents tell what they used up to half a minute later. */
const LAST_USAGE_MS = 2 * 60 * 1000;

/** The sessions of the tokens that ended a moment ago, by digest. */
const ended = processWide("ended-tokens", () => new Map<string, SessionPrincipal & { until: number }>());

/** A new token for the session's agent. The session's earlier one stops working. */
export function issueSessionToken(
  sessionId: string,
  taskId: number,
  taskEnding: string | null = null,
  doneWhen?: string[],
): string {
  const token = `tns_${randomBytes(32).toString("base64url")}`;
  const key = digest(token).toString("hex");
  const times = { issuedAt: nowStamp(), expires: Date.now() + LIFETIME_MS };
  const entry = { sessionId, taskId, taskEnding, doneWhen, ...times };
  revokeSessionTokens([sessionId]);
  updateDevice(({ sessionTokens }) => ({ sessionTokens: { ...sessionTokens, [key]: entry } }));
  return token;
}

/** The old token stops working at once: agents that have it must be connected again. */
export function rotateOwnerToken(): string {
  const ownerToken = newOwnerToken();
  updateDevice({ ownerToken });
  return ownerToken;
}

export const revokeSessionTokens = (sessionIds: readonly string[]) =>
  endTokens(({ sessionId }) => sessionIds.includes(sessionId));

export const revokeAllSessionTokens = () => endTokens(() => true);

/** The sessions' agents no longer reach the planner, and what they were started with goes. */
export function cutOffSessions(sessionIds: readonly string[]): void {
  revokeSessionTokens(sessionIds);
  forgetSessionFiles(sessionIds);
}

/** They end now, also when a full disk keeps that from being saved. */
function endTokens(ends: (token: SessionToken) => boolean): void {
  const before = Object.entries(deviceConfig().sessionTokens);
  updateDeviceAtOnce(({ sessionTokens, endedTokens = [] }) => {
    const all = Object.entries(sessionTokens);
    const kept = all.filter(([, token]) => !ends(token));
    if (kept.length === all.length) return null;
    const gone = all.flatMap(([key, token]) => (ends(token) ? [key] : []));
    return {
      sessionTokens: Object.fromEntries(kept),
      endedTokens: [...gone, ...endedTokens].slice(0, MOST_ENDED),
    };
  });
  const now = Date.now();
  for (const [key, { until }] of ended) if (until <= now) ended.delete(key);
  for (const [key, token] of before) {
    const { sessionId, taskId, expires } = token;
    const until = Math.min(now, expires) + LAST_USAGE_MS;
    if (ends(token)) ended.set(key, { kind: "session", sessionId, taskId, until });
  }
}

/** Sessions that just stopped leave tokens that nobody presents, and what they were started with. */
export function cutOffExpired(): void {
  const old = Object.values(deviceConfig().sessionTokens).filter(({ expires }) => !(expires > Date.now()));
  if (old.length > 0) cutOffSessions(old.map(({ sessionId }) => sessionId));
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
    cutOffSessions([entry.sessionId]);
    return null;
  }
  return { kind: "session", sessionId: entry.sessionId, taskId: entry.taskId };
}

/** What is noted of the session's token, as long as it has one. */
export const tokenOfSession = (sessionId?: string): SessionToken | undefined =>
  Object.values(deviceConfig().sessionTokens).find((token) => token.sessionId === sessionId);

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

/** Whether the token is a session's, or was. */
export function hasSessionToken(headers: Headers): boolean {
  const { sessionTokens, endedTokens = [] } = deviceConfig();
  const key = digest(tokenOf(headers)).toString("hex");
  return key in sessionTokens || endedTokens.includes(key);
}

const digest = (token: string) => createHash("sha256").update(token).digest();
