import { headers } from "next/headers.js";
import { processWide } from "../process/process-wide.ts";
import { oncePerRequest } from "../process/request.ts";

/** In milliseconds. */
const PERIOD = 5 * 60_000;
const MOST = 10;

/** Where the service says whether a password, a code or what a link brings is right. */
const JUDGES = /\/auth\/v1\/(token\?grant_type=(password|pkce)|verify|user|factors\/[^/]+\/verify)\b/;
/** What else counts: e-mails, and the question that comes before a code. */
const ASKS = /\/auth\/v1\/(recover|signup|factors\/[^/]+\/challenge)\b/;

export const isTry = (address: string, { method = "GET" }: RequestInit = {}) =>
  method !== "GET" && (JUDGES.test(address) || ASKS.test(address));

/** The tries of each visitor. */
const tries = processWide("tries", () => new Map<string, Set<symbol>>());

/** One for each request, since a code may be compared with several authenticators. */
const tryOfRequest = oncePerRequest(async () => Symbol());

/**
 * Asks the service unless this visitor of the host has tried too often. To the service all of them come from one address:
 * one who guesses would lock out everybody.
 */
export async function tryOnce(address: string, ask: () => Promise<Response>): Promise<Response> {
  const [one, request] = await Promise.all([tryOfRequest(), headers()]);
  const visitor = networkOf(request.get("x-forwarded-for")?.split(",").at(-1)?.trim() ?? "");
  const own = tries.get(visitor) ?? new Set();
  if (own.size >= MOST && !own.has(one)) {
    return Response.json({ msg: "too many tries: locked for a while" }, { status: 429 });
  }
  // Many may come at once: each counts before its answer is there.
  tries.set(visitor, own.add(one));
  const forget = () => {
    own.delete(one);
    if (own.size === 0 && tries.get(visitor) === own) tries.delete(visitor);
  };
  setTimeout(forget, PERIOD).unref();
  const answer = await ask();
  if (answer.ok && JUDGES.test(address)) forget();
  return answer;
}

/** Of an IPv6 address its first half: a visitor has all that begin with it. */
function networkOf(address: string): string {
  const [plain] = /\d+(\.\d+){3}/.exec(address) ?? [];
  if (plain) return plain;
  const [start = [], end = []] = address.split("::").map((part) => part.split(":").filter(Boolean));
  const zeros = Array<string>(Math.max(0, 8 - start.length - end.length)).fill("0");
  return [...start, ...zeros, ...end].slice(0, 4).join(":");
}
