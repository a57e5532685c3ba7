import { setTimeout as sleep } from "node:timers/promises";
import type { AuthError, SupabaseClientOptions } from "@supabase/supabase-js";
import { readJson, recordOf } from "../domain/json.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";
import { timed } from "./service-clock.ts";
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

/** What the sign-in service says. Raises when it says nothing: that is no refusal. */
export async function answerOf<Answer extends { data: unknown; error: AuthError | null }>(
  asked: Promise<Answer>,
): Promise<Answer["data"]> {
  const { data, error } = await inTime(asked);
  if (error && !(error.status && error.status < 500)) throw new NotSignedIn(UNVERIFIED);
  return data;
}

/** What a person asked for may take longer: the service sends some e-mails before it answers. */
const LONGEST_ANSWER = 10_000;

const SIGNS_IN = /\/auth\/v1\/(token|signup|verify|factors\/.+\/verify)\b/;

const send: typeof fetch = async (address, request) => {
  const url = String(address);
  if (url.endsWith("/jwks.json")) return signingKeys(address, request);
  const ask = () => timed(() => fetch(address, { ...request, signal: AbortSignal.timeout(LONGEST_ANSWER) }));
  const answer = await (MODE === "web" && isTry(url) ? tryOnce(url, ask) : patiently(ask, request));
  const isRenewal = url.includes("grant_type=refresh_token");
  const endsSignIn = isRenewal || (url.endsWith("/auth/v1/user") && isRead(request));
  if (!answer.ok) return endsSignIn && !(await isVerdict(answer)) ? tryAgain() : answer;
  if (!SIGNS_IN.test(url)) return answer;
  // By a clock that is ahead each sign-in would count as expired, and be renewed at every use.
  const { expires_at: _, ...signIn } = (await answer.json()) as Record<string, unknown>;
  return isRenewal && !signIn.access_token ? tryAgain() : Response.json(signIn, answer);
};

/** To this the client keeps its sign-in. */
const tryAgain = () => new Response(null, { status: 503 });

/**
 * Whether a refusal is the sign-in service's own word on a sign-in, which the client then forgets. A project that is
 * paused, overloaded or over its quota refuses too, and so does whatever stands before it.
 */
async function isVerdict(answer: Response): Promise<boolean> {
  if (![400, 403, 404].includes(answer.status)) return false;
  const said = recordOf(readJson(await answer.clone().text()));
  return typeof (said?.error_code || said?.code || null) === "string";
}

const isRead = ({ method = "GET" }: RequestInit = {}) => ["GET", "HEAD"].includes(method);

/** In milliseconds. */
const PAUSES = [100, 400];

/** A page takes a dozen answers. What only reads is asked again where the service hiccups. */
export async function patiently(ask: () => Promise<Response>, request?: RequestInit): Promise<Response> {
  for (const pause of isRead(request) ? PAUSES : []) {
    const answer = await ask().catch((failure: Error) => {
      if (/^(Abort|Timeout)Error$/.test(failure.name)) throw failure;
      return null;
    });
    if (answer && answer.status !== 408 && answer.status < 500) return answer;
    await sleep(pause);
  }
  return ask();
}

/** In milliseconds. */
const KEYS_HOLD = 60_000;

/** The keys that sign its tokens. They hardly ever change: those read last hold while the service gives none. */
async function signingKeys(...[address, request]: Parameters<typeof fetch>): Promise<Response> {
  const keys = processWide(`signing-keys ${address}`, () => ({ text: "", readAt: 0 }));
  if (keys.text && Date.now() - keys.readAt < KEYS_HOLD) return new Response(keys.text);
  // Whoever asks meanwhile goes by the old ones.
  keys.readAt = Date.now();
  try {
    const signal = AbortSignal.timeout(keys.text ? 1000 : LONGEST_ANSWER);
    const answer = await fetch(address, { ...request, signal });
    if (answer.ok) keys.text = await answer.text();
    else if (!keys.text) return answer;
  } catch (failure) {
    if (!keys.text) throw failure;
  }
  return new Response(keys.text);
}

/** How the clients for signing in reach the service. */
export const CLIENT_OPTIONS = {
  auth: {
    flowType: "pkce",
    experimental: { recoveryCodes: true, appendPkceFlowIdToRedirects: true },
  },
  global: { fetch: send },
} as const satisfies SupabaseClientOptions<"public">;
