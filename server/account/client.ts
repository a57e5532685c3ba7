import { createClient, type SupabaseClient, type User } from "@supabase/supabase-js";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { revokeAllSessionTokens } from "../device/tokens.ts";
import { readJson, recordOf } from "../domain/json.ts";
import { processWide } from "../process/process-wide.ts";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";
import { supabaseConfig } from "./service.ts";
import { sessionFile } from "./session-file.ts";
import { signInNews } from "./sign-in-news.ts";

/** Past this the sign-in service counts as out of reach. The client itself would try for half a minute. */
const PATIENCE = 4000;

async function inTime<T>(asked: Promise<T>): Promise<T> {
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

/** This computer's client for signing in, one for the whole process. */
export const supabase = (): SupabaseClient => processWide("desktop-client", newClient);

function newClient(): SupabaseClient {
  const { url, key } = supabaseConfig();
  const client = createClient(url, key, {
    auth: {
      storage: sessionFile,
      flowType: "pkce",
      detectSessionInUrl: false,
      // It is refreshed on use.
      autoRefreshToken: false,
      experimental: { recoveryCodes: true, appendPkceFlowIdToRedirects: true },
    },
  });
  client.auth.onAuthStateChange((event) => {
    if (event === "SIGNED_OUT") {
      revokeAllSessionTokens();
      signInNews.tell("ended");
    }
    if (event === "SIGNED_IN") {
      // After a later sign-out the user is asked again.
      if (deviceConfig().withoutAccount) updateDevice({ withoutAccount: false });
      signInNews.tell("began");
    }
  });
  return client;
}

/** A client for one sign-in beside the one that is kept. Nothing of it stays. */
export function passingClient(): SupabaseClient {
  const { url, key } = supabaseConfig();
  return createClient(url, key, {
    auth: { persistSession: false, autoRefreshToken: false, detectSessionInUrl: false },
  });
}

/** This computer's client for the account's rows. */
export const accountRows = (): SupabaseClient =>
  processWide("desktop-rows", () => {
    const { url, key } = supabaseConfig();
    return createClient(url, key, {
      // The client for signing in would ask without the user once a sign-in can't be renewed: for an empty plan.
      accessToken: async () => {
        const { data } = await inTime(supabase().auth.getSession());
        if (!data.session) throw new NotSignedIn(UNVERIFIED);
        return data.session.access_token;
      },
      db: { retry: false, timeout: 10_000 },
      global: { fetch: sendClean },
    });
  });

/** An escape in JSON. Halves of an emoji are the only surrogates that are written as one. */
const ESCAPE = /\\(?:u0000|ud[89a-f][0-9a-f]{2}|.)/g;

/** Postgres refuses a row when a text in it holds U+0000 or half an emoji. */
const sendClean: typeof fetch = (address, request) => {
  const body = request?.body;
  return fetch(String(address).replaceAll("%00", ""), {
    ...request,
    ...(typeof body === "string" && {
      body: body.replace(ESCAPE, (sequence) => (sequence.length > 2 ? "" : sequence)),
    }),
  });
};

type Claims = Record<string, unknown> & { sub: string; session_id: string };

function claimsOf(token: string): Claims | null {
  const payload = Buffer.from(token.split(".")[1] ?? "", "base64url").toString();
  const claims = recordOf(readJson(payload));
  const { sub, session_id: session } = claims ?? {};
  return typeof sub === "string" && typeof session === "string" && session ? (claims as Claims) : null;
}

/** Whose sign-in this computer keeps, as the service knows them, with what the token claims. Null without one. */
export const keptSignIn = () => inTime(verify());

async function verify(): Promise<{ user: User; claims: Claims } | null> {
  const { auth } = supabase();
  const { data, error } = await auth.getSession();
  if (error) throw new NotSignedIn(UNVERIFIED);
  if (!data.session) return null;
  const claims = claimsOf(data.session.access_token);
  if (!claims) throw new NotSignedIn("Your Tavrenly sign-in could not be read. Sign out and sign in again.");
  const answer = await auth.getUser(data.session.access_token);
  if (answer.data.user?.id !== claims.sub) throw new NotSignedIn(UNVERIFIED);
  return { user: answer.data.user, claims };
}
