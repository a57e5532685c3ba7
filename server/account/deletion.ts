import type { SupabaseClient } from "@supabase/supabase-js";
import type { ActionResult } from "../domain/types.ts";
import { refusedStepUp, STEP_UP_REFUSED, verifyCode } from "./codes.ts";
import { requirePlannerAccess, supabase } from "./connection.ts";
import { cleanEmail } from "./email.ts";
import { authErrorText, refusedBy } from "./refusals.ts";
import { callbackUrl } from "./routing.ts";
import { signOut } from "./sign-out.ts";

const WRONG_PASSWORD = "That password didn't work. You can confirm by email instead.";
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

  const problem = mfaEnabled ? await verifyCode(await supabase(), proof) : null;
  if (problem) return { ok: false, error: problem };
  const { accountRows, passingClient } = await import("./client.ts");
  const refusal =
    mfaEnabled || !proof
      ? await erase(accountRows())
      : await eraseByPassword(passingClient(), user.id, email, proof);
  if (!refusal) return signOut();
  if (refusal === WRONG_PASSWORD) return { ok: false, error: refusal };
  if (refusedStepUp(refusal) || /fresh|recent|authentication/i.test(refusal)) {
    return { ok: false, error: mfaEnabled ? STEP_UP_REFUSED : NOT_RECENT };
  }
  return { ok: false, error: authErrorText(refusal) };
}

const erase = async (client: SupabaseClient) => (await client.rpc("delete_account")).error?.message;

/** The password signs in once more, beside the sign-in here, since only a new sign-in may delete. */
async function eraseByPassword(
  client: SupabaseClient,
  userId: string,
  email: string,
  password: string,
): Promise<string | undefined> {
  try {
    const { data } = await client.auth.signInWithPassword({ email, password });
    return data.user?.id === userId ? await erase(client) : WRONG_PASSWORD;
  } finally {
    await client.auth.signOut({ scope: "local" });
  }
}
