import {
  createClient,
  isAuthApiError,
  isAuthSessionMissingError,
  type SupabaseClient,
} from "@supabase/supabase-js";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { processWide } from "../process/process-wide.ts";
import { cutOffAgents } from "./cut-off.ts";
import { newsOfEnd } from "./ended-sign-in.ts";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";
import { supabaseConfig } from "./service.ts";
import { CLIENT_OPTIONS, inTime } from "./service-requests.ts";
import { removeSignInFile, signInFile } from "./sign-in-file.ts";
import { signInNews } from "./sign-in-news.ts";
import { claimsOf } from "./token.ts";

/** This computer's client for signing in, one for the whole process. */
export const desktopClient = (): SupabaseClient => current().client;

const desktop = processWide("desktop-client", () => ({ now: null as ReturnType<typeof newClient> | null }));

function current() {
  desktop.now ??= newClient();
  return desktop.now;
}

function newClient() {
  const { url, key } = supabaseConfig();
  const storage = { ...signInFile };
  const client = createClient(url, key, {
    ...CLIENT_OPTIONS,
    auth: {
      ...CLIENT_OPTIONS.auth,
      storage,
      detectSessionInUrl: false,
      // It is refreshed on use.
      autoRefreshToken: false,
      // Else the sign-in that a start finds would be told as a new one.
      skipAutoInitialize: true,
    },
  });
  const { data } = client.auth.onAuthStateChange((event) => {
    if (event === "SIGNED_OUT") cutOffAgents();
    if (event === "SIGNED_IN" || event === "PASSWORD_RECOVERY") began();
  });
  return {
    client,
    /** What it still tries can't touch a later sign-in. */
    abandon() {
      data.subscription.unsubscribe();
      Object.assign(storage, { getItem: () => null, setItem() {}, removeItem() {} });
    },
  };
}

function began(): void {
  if (deviceConfig().withoutAccount) {
    // They know this computer's plan, and would go on in that of the account.
    cutOffAgents("local");
    // After a later sign-out the user is asked again.
    updateDevice({ withoutAccount: false });
  }
  signInNews.tell("began");
}

/** What this computer's sign-in is proved with, renewed if it has to be. Null without one. */
export const keptToken = () => inTime(liveToken());

async function liveToken(): Promise<string | null> {
  const asked = current();
  const news = newsOfEnd();
  const { data, error } = await asked.client.auth.getSession();
  // By then the client has forgotten a sign-in that the service has ended.
  if (hasEnded(error)) {
    news.isUnread = true;
    return null;
  }
  if (error) {
    // For the next minute this client wouldn't ask again. One that still asks has to stay: two would renew one sign-in.
    if (desktop.now === asked) desktop.now = null;
    throw new NotSignedIn(UNVERIFIED);
  }
  return data.session?.access_token ?? null;
}

/** Whose sign-in this computer keeps, as the service knows them, with what the token claims. Null without one. */
export const keptSignIn = () => inTime(verify());

async function verify(isRenewed = false) {
  const { auth } = current().client;
  const news = newsOfEnd();
  const token = await liveToken();
  if (!token) return null;
  const claims = claimsOf(token);
  if (typeof claims?.sub !== "string" || !claims.session_id || typeof claims.session_id !== "string")
    throw new NotSignedIn("Your Tavrenly sign-in could not be read. Sign out and sign in again.");

  const answer = await auth.getUser(token);
  if (isAuthSessionMissingError(answer.error)) {
    news.isUnread = true;
    return null;
  }
  // By a clock that is slow it would still hold for some minutes.
  if (isAuthApiError(answer.error) && answer.error.code === "bad_jwt" && !isRenewed) {
    await auth.refreshSession();
    return verify(true);
  }
  if (isAuthApiError(answer.error) && answer.error.code === "user_not_found") {
    await endKeptSignIn();
    return null;
  }
  const { user } = answer.data;
  if (user?.id !== claims.sub) throw new NotSignedIn(UNVERIFIED);
  return { user, claims };
}

const hasEnded = (error: unknown) => isAuthApiError(error) || isAuthSessionMissingError(error);

/** Ends the sign-in on this computer, also while the service is out of reach. */
export async function endKeptSignIn(): Promise<void> {
  const { client, abandon } = current();
  try {
    await inTime(client.auth.signOut({ scope: "local" }));
  } catch {
    abandon();
    desktop.now = null;
    removeSignInFile();
  }
}
