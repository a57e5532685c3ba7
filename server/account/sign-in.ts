import type { ActionResult } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { verifyCode } from "./codes.ts";
import { readAuthState, supabase } from "./connection.ts";
import { cleanEmail, isEmailAddress } from "./email.ts";
import { passwordProblem } from "./password.ts";
import { refusedBy } from "./refusals.ts";
import { callbackUrl, nextStep, safeNext, takeNext, withNext } from "./routing.ts";
import { supabaseConfig } from "./service.ts";

/** The page after a sign-in or its code: the step that is still due, else where the person wanted to go. */
async function goOn(next: string): Promise<ActionResult> {
  const step = nextStep(await readAuthState());
  // The app's window goes on to what a link or Google left for it, whatever the form says.
  if (MODE === "desktop") return { ok: true, redirect: step ?? takeNext() };
  return { ok: true, redirect: step ? withNext(step, next) : safeNext(next) };
}

export async function signIn(email: string, password: string, next: string): Promise<ActionResult> {
  const address = cleanEmail(email);
  if (!isEmailAddress(address) || !password) return { ok: false, error: "Enter your email and password." };
  const { auth } = await supabase();
  const { error } = await auth.signInWithPassword({ email: address, password });
  return error ? refusedBy(error) : goOn(next);
}

export async function signUp(email: string, password: string, next: string): Promise<ActionResult> {
  const address = cleanEmail(email);
  const problem = isEmailAddress(address) ? passwordProblem(password) : "Enter your email address.";
  if (problem) return { ok: false, error: problem };
  const { auth } = await supabase();
  const emailRedirectTo = callbackUrl(MODE === "desktop" ? "/today" : safeNext(next));
  const { data, error } = await auth.signUp({ email: address, password, options: { emailRedirectTo } });
  if (error) return refusedBy(error);
  if (data.session) return goOn(next);
  // Worded so that nobody learns whether the address had an account already.
  const message = `If ${address} can get an account, we sent it a link. Open it to confirm your email and start planning. You can set up two-factor sign-in later in Settings.`;
  return { ok: true, message };
}

/** Answers the address at which Google asks the person. */
export async function signInWithGoogle(next: string): Promise<ActionResult> {
  const { auth } = await supabase();
  const { data, error } = await auth.signInWithOAuth({
    provider: "google",
    options: {
      redirectTo: callbackUrl(MODE === "desktop" ? "/today" : safeNext(next), "google"),
      queryParams: { prompt: "select_account" },
      skipBrowserRedirect: true,
    },
  });
  if (error) return refusedBy(error);
  if (!data.url.startsWith(`${supabaseConfig().url}/auth/v1/authorize?`)) {
    return { ok: false, error: "Google sign-in isn't available right now." };
  }
  if (MODE === "web") return { ok: true, url: data.url };
  const message = "Finish signing in with Google in your browser; Tavrenly continues here once you have.";
  return { ok: true, url: data.url, message };
}

/** The second step, with an authenticator's code. */
export async function enterCode(code: string, factorId: string, next: string): Promise<ActionResult> {
  const problem = await verifyCode(await supabase(), code, (id) => !factorId || id === factorId);
  return problem ? { ok: false, error: problem } : goOn(next);
}

/** The second step for whoever has no authenticator at hand. */
export async function enterBackupCode(typed: string, next: string): Promise<ActionResult> {
  const code = typed.trim();
  if (code.length < 8 || code.length > 40) return { ok: false, error: "Enter one of your backup codes." };
  const { auth } = await supabase();
  const { error } = await auth.mfa.recoveryCodes.verify({ code });
  if (!error) return goOn(next);
  const isLocked = /locked/i.test(error.message);
  return {
    ok: false,
    error: isLocked
      ? "Too many wrong backup codes. Wait a while and try again."
      : "That backup code didn't work.",
  };
}
