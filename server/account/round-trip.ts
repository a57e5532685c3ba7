import { cookies } from "next/headers.js";
import { MODE } from "../process/mode.ts";
import { readAuthState, supabase } from "./connection.ts";
import { reasonOf } from "./refusals.ts";
import { nextStep, rememberNext, safeNext } from "./routing.ts";
import { readSignInFile } from "./sign-in-file.ts";

/** The page on which the browser learns how it ended. On the desktop it isn't the app's window. */
const DONE = MODE === "desktop" ? "/auth/done" : "/login";

const LINKS_OF_THE_SIGNED_IN = ["/login/new-password", "/settings/account"];

const ELSEWHERE = "Open the link in the browser where you asked for it, or ask for a new one.";

/** Whether this computer or browser asked for the e-mail whose link brings this id: it keeps a secret by that name. */
async function isAskedHere(flowId: string | null): Promise<boolean> {
  const kept =
    MODE === "desktop"
      ? Object.keys(readSignInFile() ?? {})
      : (await cookies()).getAll().map(({ name }) => name);
  return kept.some((name) => name.endsWith(`-flow-${flowId}-code-verifier`));
}

/** Signs in whoever comes back from Google or opens an e-mailed link; answers where the browser goes on. */
export async function finishRoundTrip(query: URLSearchParams): Promise<string> {
  const target = safeNext(query.get("next"));
  const isGoogle = query.get("via") === "google";
  const isRecovery = LINKS_OF_THE_SIGNED_IN.includes(target);
  const failed = (why: string) => `${DONE}?error=${encodeURIComponent(why)}`;

  const code = query.get("code");
  /** An e-mail can lead here at once, with the token that the service would have taken for the code. */
  const token = isRecovery ? query.get("token_hash") : null;
  if (!code && !token) {
    // The service also sends an empty one.
    const described = query.get("error_description")?.slice(0, 200) || undefined;
    if (isGoogle) {
      // With an `error_code` it was the service that refused, such as a new account where there are to be none.
      const isCancelled = query.get("error") === "access_denied" && !query.get("error_code");
      if (isCancelled) return failed("Signing in with Google was cancelled.");
      return failed(described ?? "Google didn't finish signing you in. Try again.");
    }
    if (query.get("error_code") !== "otp_expired") return failed(described ?? "That link is incomplete.");
    return failed(
      isRecovery
        ? "That link was already used or has expired. Ask for a new one."
        : "That link was already used or has expired. If you opened it before, your email is confirmed and you can sign in.",
    );
  }

  const { auth } = await supabase();
  const flowId = query.get("sb_flow_id");
  // Somebody else's link would sign this browser in as them. Left alone it still works where it belongs.
  if (token && !(await isAskedHere(flowId))) return failed(ELSEWHERE);
  const { error } = token
    ? await auth.verifyOtp({ token_hash: token, type: "recovery" })
    : await auth.exchangeCodeForSession(code!, flowId ? { flowId } : undefined);
  if (error) {
    if (error.status === 429) return failed(reasonOf(error));
    // Any other failure leaves the link as it was: it can be opened again.
    if (token && error.code !== "otp_expired") return failed(reasonOf(error));
    const isForeign = error.code === "pkce_code_verifier_not_found";
    if (isGoogle) {
      return failed(
        isForeign
          ? "Finish signing in with Google in the browser Tavrenly opened, or start again from its sign-in page."
          : "Google's sign-in expired or was already used. Try again.",
      );
    }
    if (isRecovery) {
      return failed(isForeign ? ELSEWHERE : "That link has expired or was already used. Ask for a new one.");
    }
    // Opening the link has confirmed the address all the same.
    return `${DONE}?confirmed=1`;
  }

  if (MODE === "desktop") {
    rememberNext(target);
    return DONE;
  }
  const step = nextStep(await readAuthState());
  return step ? `${step}?next=${encodeURIComponent(target)}` : target;
}
