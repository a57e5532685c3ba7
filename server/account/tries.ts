import { headers } from "next/headers.js";
import { processWide } from "../process/process-wide.ts";

/** In milliseconds. */
const PERIOD = 5 * 60_000;
const MOST = 10;

/** Where the service says whether a password, a code or what a link brings is right. */
const JUDGES = /\/auth\/v1\/(token\?grant_type=(password|pkce)|verify|user|factors\/[^/]+\/verify)\b/;
/** What else counts: e-mails, and the question that comes before a code. */
const ASKS = /\/auth\/v1\/(recover|signup|factors\/[^/]+\/challenge)\b/;

export const isTry = (address: string, { method = "GET" }: RequestInit = {}) =>
  method !== "GET" && (JUDGES.test(address) || ASKS.test(address));

/** By request, since one code may be compared with several authenticators. */
const tries = processWide("tries", () => new Map<object, { visitor: string; at: number }>());

/**
 * Asks the service unless this visitor of the host has tried too often. To the service all of them come from one address:
 * one who guesses would lock out everybody.
 */
export async function tryOnce(address: string, ask: () => Promise<Response>): Promise<Response> {
  const request = await headers();
  const visitor = networkOf(request.get("x-forwarded-for")?.split(",").at(-1)?.trim() ?? "");
  for (const [earlier, { at }] of tries) if (at < Date.now() - PERIOD) tries.delete(earlier);
  const others = [...tries].filter(([earlier, one]) => earlier !== request && one.visitor === visitor);
  if (others.length >= MOST) {
    return Response.json({ msg: "too many tries: locked for a while" }, { status: 429 });
  }
  // Many may come at once: each counts before its answer is there.
  tries.set(request, { visitor, at: Date.now() });
  const answer = await ask();
  if (answer.ok && JUDGES.test(address)) tries.delete(request);
  return answer;
}

/** Of an IPv6 address its first half: a visitor has all that begin with it. */
function networkOf(address: string): string {
  const plain = address.replace(/^::ffff:(?=\d+\.)/i, "");
  if (!plain.includes(":")) return plain;
  const [start = [], end = []] = plain.split("::").map((part) => part.split(":").filter(Boolean));
  const zeros = Array<string>(Math.max(0, 8 - start.length - end.length)).fill("0");
  return [...start, ...zeros, ...end].slice(0, 4).join(":");
}
