import type { SupabaseClient } from "@supabase/supabase-js";
import type { ActionResult } from "../domain/types.ts";
import { refusedStepUp, STEP_UP_REFUSED, verifyCode } from "./codes.ts";
import { requirePlannerAccess, supabase } from "./connection.ts";
import { cleanEmail } from "./email.ts";
import { authErrorText, isPassing, NO_ANSWER, reasonOf, refusedBy } from "./refusals.ts";
import { callbackUrl } from "./routing.ts";
import { signOut } from "./sign-out.ts";

const NOT_RECENT =
  "Confirm with your current password or a new email confirmation link, then try again within five minutes.";

/** Opening the link signs in afresh, and that confirms the deletion. */
export async function sendDeletionLink(): Promise<ActionResult> {
  const { user, mfaEnabled } = await requirePlannerAccess();
  if (mfaEnabled) return { ok: false, error: "Use your authenticator code to confirm account deletion." };
  if (!user.email) return { ok: false, error: "Your account has no email address." };
  const { auth } = await supabase();
  const { error } = await auth.resetPasswordForEmail(user.email, {
    redirectTo: callbackUrl("/settings/account"),
  });
  if (error) return refusedBy(error);
  const message =
    "Open the confirmation link in your email, then return to Delete account within five minutes. You don't need to change your password.";
  return { ok: true, message };
}

/**
 * `proof` is a code when two-factor sign-in is on, else the password; an empty one relies on a sign-in of the last
 * minutes.
 */
export async function deleteAccount(proof: string, typedEmail: string): Promise<ActionResult> {
  const { user, mfaEnabled } = await requirePlannerAccess();
  const email = cleanEmail(user.email ?? "");
  if (cleanEmail(typedEmail) !== email) return { ok: false, error: "Type your account's email to confirm." };

  const { accountRows, passingClient } = await import("./client.ts");
  const problem = mfaEnabled
    ? ((await verifyCode(await supabase(), proof)) ?? (await erase(accountRows(), STEP_UP_REFUSED)))
    : proof
      ? await eraseByPassword(passingClient(), user.id, email, proof)
      : await erase(accountRows(), NOT_RECENT);
  return problem ? { ok: false, error: problem } : signOut();
}

/** Answers why the account is still there, or null. */
async function erase(client: SupabaseClient, notProven: string): Promise<string | null> {
  const { error, status } = await client.rpc("delete_account");
  if (!error) return null;
  if (!status) return NO_ANSWER;
  const { message } = error;
  const wantsProof = refusedStepUp(message) || /fresh|recent|authentication/i.test(message);
  return wantsProof ? notProven : authErrorText(message);
}

/** The password signs in once more, beside the sign-in here, since only a new sign-in may delete. */
async function eraseByPassword(
  client: SupabaseClient,
  userId: string,
  email: string,
  password: string,
): Promise<string | null> {
  try {
    const { data, error } = await client.auth.signInWithPassword({ email, password });
    if (data.user?.id === userId) return await erase(client, NOT_RECENT);
    if (error && isPassing(error)) return reasonOf(error);
    return "That password didn't work. You can confirm by email instead.";
  } finally {
    await client.auth.signOut({ scope: "local" });
  }
}
