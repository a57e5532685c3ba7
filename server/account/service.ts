import { setTimeout as sleep } from "node:timers/promises";
import type { AuthError, SupabaseClientOptions } from "@supabase/supabase-js";
import { readJson, recordOf } from "../domain/json.ts";
import { MODE } from "../process/mode.ts";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";
import { timed } from "./service-clock.ts";
import { signingKeys } from "./signing-keys.ts";
import { isTry, tryOnce } from "./tries.ts";

/** The cloud service. Its product addresses end in `.example`, which reaches nobody, until the service exists. */
export const supabaseConfig = () => ({
  // The dashboard also shows it as that of the row interface, and people leave out its beginning.
  url: (process.env.SUPABASE_URL?.trim() || "https://cloud.tavrenly.example")
    .replace(/^(?!https?:\/\/)/i, "https://")
    .replace(/\/+(rest\/v1\/*)?$/, ""),
  key: process.env.SUPABASE_PUBLISHABLE_KEY || "publishable-key",
});

/** Where the hosted app answers, without a final "/". */
export function cloudOrigin(): string {
  const { OMBRISK_PUBLIC_ORIGIN, OMBRISK_CLOUD_ORIGIN } = process.env;
  return (OMBRISK_PUBLIC_ORIGIN || OMBRISK_CLOUD_ORIGIN || "https://app.tavrenly.example").replace(
    /\/+$/,
    "",
  );
}

const reachesNobody = (address: string) => new URL(address).hostname.endsWith(".example");

/** Whether there is a hosted app, and a service to sign in to: those of the product don't exist yet. */
export const hasHost = () => !reachesNobody(cloudOrigin());
export const hasService = () => !reachesNobody(supabaseConfig().url);

/** The hosted MCP endpoint, to which a signed-in desktop connects its agents. */
export const cloudMcpUrl = () => `${cloudOrigin()}/api/mcp`;

/** Where an agent that isn't signed in learns how to. */
export const signInGuideUrl = () => `${cloudOrigin()}/.well-known/oauth-protected-resource/api/mcp`;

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

/** What a person asked for may take longer: the service sends some e-mails before it answers. */
const LONGEST_ANSWER = 10_000;

/** The client renews once more then, and whoever asked has waited. */
const LONGEST_RENEWAL = 3000;

const SIGNS_IN = /\/auth\/v1\/(token|signup|verify|factors\/.+\/verify)\b/;

const send: typeof fetch = async (address, request) => {
  const url = String(address);
  if (url.endsWith("/jwks.json")) return Response.json({ keys: await signingKeys(url, request?.headers) });
  const isRenewal = url.includes("grant_type=refresh_token");
  const signal = AbortSignal.timeout(isRenewal ? LONGEST_RENEWAL : LONGEST_ANSWER);
  const ask = (signal: AbortSignal | null) => timed(() => fetch(address, { ...request, signal }));
  const answer = await (MODE === "web" && isTry(url, request)
    ? tryOnce(url, () => ask(signal))
    : patiently(ask, { ...request, signal }));
  const endsSignIn = isRenewal || (url.endsWith("/auth/v1/user") && isRead(request));
  if (!answer.ok) return endsSignIn && !(await isVerdict(answer)) ? tryAgain() : answer;
  if (!SIGNS_IN.test(url)) return answer;
  // By a clock that is ahead each sign-in would count as expired, and be renewed at every use.
  const { expires_at: _, ...signIn } = (await answer.json()) as Record<string, unknown>;
  return isRenewal && !signIn.access_token ? tryAgain() : Response.json(signIn, answer);
};

/** To this the client keeps its sign-in. */
const tryAgain = () => new Response(null, { status: 503 });

/** Whether a refusal is the service's own word on a sign-in, which the client then forgets. */
async function isVerdict(answer: Response): Promise<boolean> {
  if (!REFUSALS.includes(answer.status)) return false;
  const said = recordOf(readJson(await answer.clone().text()));
  return typeof (said?.error_code || said?.code || null) === "string";
}

const isRead = ({ method = "GET" }: RequestInit = {}) => ["GET", "HEAD"].includes(method);

/** How long an answer is waited for before it is asked for once more, and how long then, in milliseconds. */
const TRIES = [2000, 3000];

/**
 * A page takes a dozen answers. What only reads is asked again where the service hiccups or a connection is dead. `ask`
 * gives up when it is told to.
 */
export async function patiently(
  ask: (signal: AbortSignal | null) => Promise<Response>,
  { signal = null, ...request }: RequestInit = {},
): Promise<Response> {
  for (const longest of isRead(request) ? TRIES : []) {
    const late = new AbortController();
    const timer = setTimeout(() => late.abort(), longest);
    const answer = await ask(signal ? AbortSignal.any([signal, late.signal]) : late.signal).catch(() => null);
    clearTimeout(timer);
    if (answer && answer.status !== 408 && answer.status < 500) return answer;
    signal?.throwIfAborted();
    if (!late.signal.aborted) await sleep(longest / 10);
  }
  return ask(signal);
}

/** How the clients for signing in reach the service. */
export const CLIENT_OPTIONS = {
  auth: {
    flowType: "pkce",
    experimental: { recoveryCodes: true, appendPkceFlowIdToRedirects: true },
  },
  global: { fetch: send },
} as const satisfies SupabaseClientOptions<"public">;
