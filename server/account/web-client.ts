import { type CookieMethodsServer, createServerClient, parseCookieHeader } from "@supabase/ssr";
import type { SupabaseClient } from "@supabase/supabase-js";
import { cookies } from "next/headers.js";
import { tokenOf } from "../device/tokens.ts";
import { oncePerRequest } from "../process/request.ts";
import { agentToken } from "./agent-token.ts";
import { hasLeft, leaveSignIn, signInOf } from "./left-sign-ins.ts";
import { isNotSignedIn } from "./not-signed-in.ts";
import { renewingOnce, withoutMadeUp } from "./renewals.ts";
import { supabaseConfig } from "./service.ts";
import { answerOf, CLIENT_OPTIONS, inTime } from "./service-requests.ts";
import { COOKIE_OPTIONS, type RenewedCookie, type WebSession } from "./session-cookies.ts";

function clientOver(cookies: CookieMethodsServer): SupabaseClient {
  const { url, key } = supabaseConfig();
  const { auth, global } = CLIENT_OPTIONS;
  /** As the client would call it too. */
  const storageKey = `sb-${new URL(url).hostname.split(".")[0]}-auth-token`;
  return createServerClient(url, key, {
    auth: { ...auth, storageKey },
    global: { fetch: renewingOnce(global.fetch) },
    cookieOptions: COOKIE_OPTIONS,
    cookies: withoutMadeUp(storageKey, cookies),
  });
}

/** The client over the cookies of the request that is being answered. */
export const requestClient = oncePerRequest(async () => {
  const jar = await cookies();
  return clientOver({
    getAll: () => jar.getAll(),
    setAll(changed) {
      // Whoever left may be signed in anew by the time of the answer, which would clear that away.
      if (changed.every(({ value }) => !value) && hasLeft(jar.getAll())) return;
      try {
        for (const { name, value, options } of changed)
          jar.set(name, value, { ...options, ...COOKIE_OPTIONS });
      } catch {
        // A page that is being drawn can't set any. The guard has renewed them before it.
      }
    },
  });
});

/** For a token that the service has just taken or given: by a clock that is ahead it would count as expired. */
const AT_ANY_TIME = { allowExpired: true };

/** The sign-in of an agent's token, or else of the request's cookies. Raises while the service is out of reach. */
export async function requestSignIn() {
  const token = agentToken();
  const { auth } = await requestClient();
  const { user } = await answerOf(auth.getUser(token));
  const verified = user && (await answerOf(auth.getClaims(token, AT_ANY_TIME)));
  return verified && { user, claims: verified.claims };
}

/** Ends the sign-in in this browser, also while the service is out of reach. */
export async function endRequestSignIn(): Promise<void> {
  const jar = await cookies();
  leaveSignIn(signInOf(jar.getAll()));
  const { auth } = await requestClient();
  await inTime(auth.signOut({ scope: "local" })).catch(() => {});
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
  return {
    signedIn: await areGood(auth.getClaims(undefined, AT_ANY_TIME)),
    cookies: [...renewed.values()],
    headers,
  };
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
  const { auth } = clientOver({ getAll: () => [], setAll() {} });
  return (await areGood(auth.getClaims(token, AT_ANY_TIME))) === true;
}
