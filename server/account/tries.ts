import { headers } from "next/headers.js";
import { processWide } from "../process/process-wide.ts";

/** In milliseconds. */
const PERIOD = 5 * 60_000;
const MOST = 10;

/** What somebody can guess: passwords, codes and what a link brings. */
const GUESSES = /\/auth\/v1\/(token\?grant_type=(password|pkce)|verify|factors\/[^/]+\/verify)\b/;
const SENDS_MAIL = /\/auth\/v1\/(recover|signup)\b/;

export const isTry = (address: string) => GUESSES.test(address) || SENDS_MAIL.test(address);

const held = processWide("tries", () => ({ recent: [] as { visitor: string; at: number }[] }));

/**
 * Asks the service unless this visitor of the host has tried too often. To the service all of them come from one address:
 * one who guesses would lock out everybody.
 */
export async function tryOnce(address: string, ask: () => Promise<Response>): Promise<Response> {
  const visitor = networkOf((await headers()).get("x-forwarded-for")?.split(",").at(-1)?.trim() ?? "");
  held.recent = held.recent.filter(({ at }) => at > Date.now() - PERIOD);
  if (held.recent.filter((one) => one.visitor === visitor).length >= MOST) {
    return Response.json({ msg: "too many tries: locked for a while" }, { status: 429 });
  }
  // Many may come at once: each counts before its answer is there.
  const own = { visitor, at: Date.now() };
  held.recent.push(own);
  const answer = await ask();
  if (answer.ok && GUESSES.test(address)) held.recent = held.recent.filter((one) => one !== own);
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
