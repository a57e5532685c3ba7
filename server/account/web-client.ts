import { createServerClient, parseCookieHeader } from "@supabase/ssr";
import type { SupabaseClient } from "@supabase/supabase-js";
import { cookies } from "next/headers.js";
import { tokenOf } from "../device/tokens.ts";
import { oncePerRequest } from "../process/request.ts";
import { agentToken } from "./agent-token.ts";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";
import { CLIENT_OPTIONS, inTime, supabaseConfig } from "./service.ts";
import { COOKIE_OPTIONS, type RenewedCookie, type WebSession } from "./session-cookies.ts";

type Cookies = Parameters<typeof createServerClient>[2]["cookies"];

function clientOver(cookies: Cookies): SupabaseClient {
  const { url, key } = supabaseConfig();
  return createServerClient(url, key, { ...CLIENT_OPTIONS, cookieOptions: COOKIE_OPTIONS, cookies });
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

/** Nobody, when a person's sign-in can't be verified: the guard then asks for a new one. */
export async function requestSignIn() {
  const token = agentToken();
  // Told that it isn't signed in, an agent would ask its user to sign in.
  return token ? verifiedSignIn(token) : verifiedSignIn().catch(() => null);
}

/** The sign-in of an agent's token, or else of the request's cookies. Raises while the service is out of reach. */
export async function verifiedSignIn(token?: string) {
  const { auth } = await requestClient();
  const { data, error } = await inTime(auth.getUser(token));
  if (error && !(error.status && error.status < 500)) throw new NotSignedIn(UNVERIFIED);
  const verified = data.user && (await inTime(auth.getClaims(token))).data;
  return verified && { user: data.user!, claims: verified.claims };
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

const areGood = (claims: ReturnType<SupabaseClient["auth"]["getClaims"]>): Promise<boolean> =>
  inTime(claims).then(
    ({ data }) => data !== null,
    () => false,
  );

/** Whether a person who is signed in sends a request with these headers, or an agent that is. */
export async function isSignedIn(headers: Headers): Promise<boolean> {
  const token = tokenOf(headers);
  if (!token) return (await readWebSession({ headers })).signedIn;
  return areGood(clientOver({ getAll: () => [], setAll() {} }).auth.getClaims(token));
}
