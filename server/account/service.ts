import type { SupabaseClientOptions } from "@supabase/supabase-js";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";

/** The cloud service. Its product addresses end in `.example`, which reaches nobody, until the service exists. */
export const supabaseConfig = () => ({
  url: process.env.SUPABASE_URL || "https://cloud.tavrenly.example",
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

/** What a person asked for may take longer: the service sends some e-mails before it answers. */
const LONGEST_ANSWER = 10_000;

/** The client forgets a sign-in whose renewal is refused, but not for a service that is overloaded. */
const send: typeof fetch = async (address, request) => {
  const answer = await fetch(address, { ...request, signal: AbortSignal.timeout(LONGEST_ANSWER) });
  const isTooEarly = answer.status === 429 && String(address).includes("grant_type=refresh_token");
  return isTooEarly ? new Response(null, { status: 503 }) : answer;
};

/** How the clients for signing in reach the service. */
export const CLIENT_OPTIONS = {
  auth: {
    flowType: "pkce",
    experimental: { recoveryCodes: true, appendPkceFlowIdToRedirects: true },
  },
  global: { fetch: send },
} as const satisfies SupabaseClientOptions<"public">;
