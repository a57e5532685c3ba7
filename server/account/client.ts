import { createClient, type SupabaseClient } from "@supabase/supabase-js";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import { agentToken } from "./agent-token.ts";
import { desktopClient, endKeptSignIn, keptSignIn } from "./desktop-client.ts";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";
import { supabaseConfig } from "./service.ts";
import { CLIENT_OPTIONS, inTime, patiently } from "./service-requests.ts";

const ofRequest = () => import("./web-client.ts");

/** The client for signing in: this computer's, or that of the request to the hosted service. */
export const supabase = async (): Promise<SupabaseClient> =>
  MODE === "desktop" ? desktopClient() : (await ofRequest()).requestClient();

/** Who is signed in, as the service knows them, with what the token claims. */
export const currentSignIn = async () =>
  MODE === "desktop" ? keptSignIn() : (await ofRequest()).requestSignIn();

/** Ends the sign-in on this computer or in this browser. */
export const endSignIn = async (): Promise<void> =>
  MODE === "desktop" ? endKeptSignIn() : (await ofRequest()).endRequestSignIn();

/** A client for one sign-in beside the one that is kept. Nothing of it stays. */
export function passingClient(): SupabaseClient {
  const { url, key } = supabaseConfig();
  const auth = { persistSession: false, autoRefreshToken: false, detectSessionInUrl: false };
  return createClient(url, key, { ...CLIENT_OPTIONS, auth });
}

/**
 * The client for the account's rows. It asks for each request who is signed in, so that one serves everybody. That of an
 * `owner` fails once somebody else is: what began before may still be at work.
 */
export const accountRows = (owner = "", patience = 10_000): SupabaseClient =>
  processWide(`account-rows ${owner} ${patience}`, () => {
    const { url, key } = supabaseConfig();
    return createClient(url, key, {
      // The client for signing in would ask without the user once a sign-in can't be renewed: for an empty plan.
      accessToken: async () => {
        const ofAgent = agentToken();
        if (ofAgent) return ofAgent;
        const { auth } = await supabase();
        const { data, error } = await inTime(auth.getSession());
        if (!data.session) throw new NotSignedIn(error ? UNVERIFIED : undefined);
        if (owner && data.session.user.id !== owner) throw new NotSignedIn();
        return data.session.access_token;
      },
      db: { retry: false, timeout: patience },
      global: { fetch: sendClean },
    });
  });

/** An escape in JSON. Halves of an emoji are the only surrogates that are written as one. */
const ESCAPE = /\\(?:u0000|ud[89a-f][0-9a-f]{2}|.)/g;

/** Postgres refuses a row when a text in it holds U+0000 or half an emoji. */
const sendClean: typeof fetch = async (address, request) => {
  const body = request?.body;
  const answer = await patiently(String(address).replaceAll("%00", ""), {
    ...request,
    ...(typeof body === "string" && {
      body: body.replace(ESCAPE, (sequence) => (sequence.length > 2 ? "" : sequence)),
    }),
  });
  if (answer.status !== 404) return answer;
  const text = await answer.text();
  // That is all it says of a table that isn't there to be written to. To its client nothing would mean success.
  const said = /^(\{\})?$/.test(text) ? '{"code":"PGRST205"}' : text;
  return new Response(said, answer);
};
