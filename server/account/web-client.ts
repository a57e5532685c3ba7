import {
  type CookieMethodsServer,
  combineChunks,
  createServerClient,
  parseCookieHeader,
} from "@supabase/ssr";
import type { SupabaseClient } from "@supabase/supabase-js";
import { cookies } from "next/headers.js";
import { tokenOf } from "../device/tokens.ts";
import { readJson, recordOf } from "../domain/json.ts";
import { oncePerRequest } from "../process/request.ts";
import { agentToken } from "./agent-token.ts";
import { isNotSignedIn } from "./not-signed-in.ts";
import { answerOf, CLIENT_OPTIONS, inTime, supabaseConfig } from "./service.ts";
import { COOKIE_OPTIONS, type RenewedCookie, type WebSession } from "./session-cookies.ts";
import { isSigned, signingKeys } from "./signing-keys.ts";

function clientOver(cookies: CookieMethodsServer): SupabaseClient {
  const { url, key } = supabaseConfig();
  /** As the client would call it too. */
  const storageKey = `sb-${new URL(url).hostname.split(".")[0]}-auth-token`;
  const { auth, global } = CLIENT_OPTIONS;
  // Made-up cookies would use up the renewals that the service grants the whole host.
  const sendGenuine: typeof fetch = async (address, request) => {
    const isRenewal = String(address).includes("grant_type=refresh_token");
    if (!isRenewal || (await isGenuine(await keptToken(storageKey, cookies), request))) {
      return global.fetch(address, request);
    }
    return Response.json({ error_code: "refresh_token_not_found", msg: "made up" }, { status: 400 });
  };
  return createServerClient(url, key, {
    auth: { ...auth, storageKey },
    global: { fetch: sendGenuine },
    cookieOptions: COOKIE_OPTIONS,
    cookies,
  });
}

/** The access token that the cookies hold, expired or not. */
async function keptToken(name: string, cookies: CookieMethodsServer): Promise<string> {
  const all = (await cookies.getAll()) ?? [];
  const kept = await combineChunks(name, (chunk) => all.find((cookie) => cookie.name === chunk)?.value);
  const session = readJson(Buffer.from(kept?.replace("base64-", "") ?? "", "base64url").toString());
  return String(recordOf(session)?.access_token);
}

/** Whether the project has signed the token. One that publishes no keys is asked for each. */
async function isGenuine(token: string, { headers }: RequestInit = {}): Promise<boolean> {
  const keys = await signingKeys(`${supabaseConfig().url}/auth/v1/.well-known/jwks.json`, headers);
  return keys.length === 0 || isSigned(token, keys);
}

/** The client over the cookies of the request that is being answered. */
export const requestClient = oncePerRequest(async () => {
  const jar = await cookies();
  return clientOver({
    getAll: () => jar.getAll(),
    setAll(changed) {
      try {
        for (const { name, value, options } of changed)
          jar.set(name, value, { ...options, ...COOKIE_OPTIONS });
      } catch {
        // A page that is being drawn can't set any. The guard has renewed them before it.
      }
    },
  });
});

/** The sign-in of an agent's token, or else of the request's cookies. Raises while the service is out of reach. */
export async function requestSignIn() {
  const token = agentToken();
  const { auth } = await requestClient();
  const { user } = await answerOf(auth.getUser(token));
  const verified = user && (await answerOf(auth.getClaims(token)));
  return verified && { user, claims: verified.claims };
}

/** Ends the sign-in in this browser, also while the service is out of reach. */
export async function endRequestSignIn(): Promise<void> {
  const { auth } = await requestClient();
  await inTime(auth.signOut({ scope: "local" })).catch(() => {});
  const jar = await cookies();
  for (const { name } of jar.getAll()) {
    if (name.startsWith("sb-")) jar.set(name, "", { ...COOKIE_OPTIONS, maxAge: 0 });
  }
}

/** The sign-in that a request's cookies carry, renewed when it is due. */
export async function readWebSession({ headers: given }: Pick<Request, "headers">): Promise<WebSession> {
  const renewed = new Map<string, RenewedCookie>();
  const headers: Record<string, string> = {};
  const { auth } = clientOver({
    getAll: () => parseCookieHeader(given.get("cookie") ?? ""),
    setAll(changed, asked) {
      for (const { name, value, options } of changed) {
        renewed.set(name, { name, value, maxAge: options.maxAge, expires: options.expires });
      }
      Object.assign(headers, asked);
    },
  });
  return { signedIn: await areGood(auth.getClaims()), cookies: [...renewed.values()], headers };
}

/** Null while nobody can tell. */
const areGood = (claims: ReturnType<SupabaseClient["auth"]["getClaims"]>): Promise<boolean | null> =>
  answerOf(claims).then(
    (data) => data !== null,
    (failure) => (isNotSignedIn(failure) ? null : false),
  );

/** Whether a person who is signed in sends a request with these headers, or an agent that is. */
export async function isSignedIn(headers: Headers): Promise<boolean> {
  const token = tokenOf(headers);
  if (!token) return (await readWebSession({ headers })).signedIn === true;
  return (await areGood(clientOver({ getAll: () => [], setAll() {} }).auth.getClaims(token))) === true;
}
