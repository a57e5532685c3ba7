import type { AuthError, SupabaseClientOptions } from "@supabase/supabase-js";
import { readJson, recordOf } from "../domain/json.ts";
import { MODE } from "../process/mode.ts";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";
import { timed } from "./service-clock.ts";
import { noteSigner, signingKeys } from "./signing-keys.ts";
import { isTry, tryOnce } from "./tries.ts";

/** Past this the sign-in service counts as out of reach. Its client itself would try for half a minute. */
const PATIENCE = 4000;

export async function inTime<T>(asked: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new NotSignedIn(UNVERIFIED)), PATIENCE);
  });
  try {
    return await Promise.race([asked, late]);
  } finally {
    clearTimeout(timer);
  }
}

/**
 * How the sign-in service itself refuses. A project that is paused, overloaded or over its quota refuses too, and so does
 * whatever stands before it.
 */
const REFUSALS = [400, 403, 404];

/** What the sign-in service says. Raises when it says nothing: that is no refusal. */
export async function answerOf<Answer extends { data: unknown; error: AuthError | null }>(
  asked: Promise<Answer>,
): Promise<Answer["data"]> {
  const { data, error } = await inTime(asked);
  if (error && !REFUSALS.includes(error.status ?? 0)) throw new NotSignedIn(UNVERIFIED);
  return data;
}

const isRead = ({ method = "GET" }: RequestInit = {}) => ["GET", "HEAD"].includes(method);

/** By its id the account knows what it has saved already, or is still saving. */
const SAVES = /\/rpc\/save_together$/;
/** Of an agent that was let in before it is told once. A second question is refused, as if the request had expired. */
const TOLD_ONCE = /\/oauth\/authorizations\/[^/]+$/;

/** After how long without an answer it is asked for once more, and after how long then, in milliseconds. */
const TRIES = [2000, 3000];
/** What failed is asked again sooner. */
const PAUSE = 250;

const isHiccup = ({ status }: Response) => status === 408 || status === 429 || status >= 500;

/**
 * A page takes a dozen answers. What does nothing when it is asked twice is asked again where the service hiccups or a
 * connection is dead. A busy service may still answer what it was asked first: that stays open, and the first answer counts.
 */
export const patiently: typeof fetch = (address, { signal, ...request } = {}) => {
  const { promise: counting, resolve } = Promise.withResolvers<Response>();
  const mayAskAgain = isRead(request) ? !TOLD_ONCE.test(String(address)) : SAVES.test(String(address));
  const waits = mayAskAgain ? [...TRIES] : [];
  const open = new Set<AbortController>();
  let next: NodeJS.Timeout | undefined;

  async function ask() {
    const wait = waits.shift();
    next = wait ? setTimeout(ask, wait) : undefined;
    const own = new AbortController();
    open.add(own);
    const either = AbortSignal.any(signal ? [signal, own.signal] : [own.signal]);
    const answer = timed(() => fetch(address, { ...request, signal: either }));
    const given = await answer.catch(() => null);
    open.delete(own);
    if (own.signal.aborted) return;
    const isLast = signal?.aborted || (!next && open.size === 0);
    if (isLast || (given && !isHiccup(given))) {
      clearTimeout(next);
      for (const other of open) other.abort();
      resolve(answer);
      return;
    }
    // Nobody reads that refusal.
    own.abort();
    // A line that is broken now may have taken with it what is still open: that alone would be waited for in vain.
    if (next || !given) {
      clearTimeout(next);
      next = setTimeout(ask, PAUSE);
    }
  }
  ask();
  return counting;
};

/** What a person asked for may take longer: the service sends some e-mails before it answers. */
const LONGEST_ANSWER = 10_000;

/** The client renews once more then, and whoever asked has waited. */
const LONGEST_RENEWAL = 3000;

const SIGNS_IN = /\/auth\/v1\/(token|signup|verify|factors\/.+\/verify)\b/;

/** Sends what the clients for signing in ask, and keeps from them what would make them forget a sign-in. */
const send: typeof fetch = async (address, request) => {
  const url = String(address);
  if (url.endsWith("/jwks.json")) return Response.json({ keys: await signingKeys() });
  const isRenewal = url.includes("grant_type=refresh_token");
  const signal = AbortSignal.timeout(isRenewal ? LONGEST_RENEWAL : LONGEST_ANSWER);
  const ask = () => patiently(address, { ...request, signal });
  const answer = await (MODE === "web" && isTry(url, request) ? tryOnce(url, ask) : ask());
  if (!answer.ok) {
    const said = recordOf(readJson(await answer.clone().text()));
    // Not the service's own words: a project that is paused shows a page.
    if (!said || answer.status > 500) return tryAgain();
    const endsSignIn = isRenewal || (url.endsWith("/auth/v1/user") && isRead(request));
    // Only its own word on a sign-in has the client forget it.
    const isVerdict =
      REFUSALS.includes(answer.status) && typeof (said.error_code || said.code || null) === "string";
    return endsSignIn && !isVerdict ? tryAgain() : answer;
  }
  if (!SIGNS_IN.test(url)) return answer;
  // By a clock that is ahead each sign-in would count as expired, and be renewed at every use.
  const { expires_at: _, ...signIn } = (await answer.json()) as Record<string, unknown>;
  if (typeof signIn.access_token === "string") noteSigner(signIn.access_token);
  else if (isRenewal) return tryAgain();
  return Response.json(signIn, answer);
};

/** To this the client keeps its sign-in. */
const tryAgain = () => new Response(null, { status: 503 });

/** How the clients for signing in reach the service. */
export const CLIENT_OPTIONS = {
  auth: {
    flowType: "pkce",
    experimental: { recoveryCodes: true, appendPkceFlowIdToRedirects: true },
  },
  global: { fetch: send },
} as const satisfies SupabaseClientOptions<"public">;
