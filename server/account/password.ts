import type { ActionResult } from "../domain/types.ts";
import { verifyCode } from "./codes.ts";
import { requirePlannerAccess, supabase } from "./connection.ts";
import { cleanEmail, isEmailAddress } from "./email.ts";
import { isPassing, refusedBy } from "./refusals.ts";
import { callbackUrl } from "./routing.ts";
import { timeHere } from "./service-clock.ts";

/** How long after it a reset link lets somebody choose a password without the old one. */
const RESET_MS = 3600_000;

export function passwordProblem(password: string): string | null {
  if (password.length < 12) return "Use a password of at least 12 characters.";
  // The service counts bytes.
  if (Buffer.byteLength(password) > 72) return "Use a password of at most 72 characters.";
  if (new Set(password).size === 1) return "Use a password that isn't one character repeated.";
  return null;
}

/** Never tells whether the address has an account. */
export async function sendReset(email: string): Promise<ActionResult> {
  const address = cleanEmail(email);
  if (!isEmailAddress(address)) return { ok: false, error: "Enter your email address." };
  const { auth } = await supabase();
  const { error } = await auth.resetPasswordForEmail(address, {
    redirectTo: callbackUrl("/login/new-password"),
  });
  if (error && isPassing(error)) return refusedBy(error);
  return { ok: true, message: `If an account uses ${address}, we sent it a link to choose a new password.` };
}

/** After a reset link. */
export async function setNewPassword(password: string): Promise<ActionResult> {
  const { amr } = await requirePlannerAccess();
  const earliest = Date.now() - RESET_MS;
  const links = amr.filter(({ method }) => method === "recovery" || method === "otp");
  if (!links.some(({ timestamp }) => timeHere(timestamp * 1000) > earliest)) {
    return { ok: false, error: "Change your password in Settings, or ask for a new reset link." };
  }
  const problem = passwordProblem(password);
  if (problem) return { ok: false, error: problem };
  const { auth } = await supabase();
  const { error } = await auth.updateUser({ password });
  return error ? refusedBy(error) : { ok: true, redirect: "/today" };
}

export async function changePassword(current: string, password: string, code: string): Promise<ActionResult> {
  const { mfaEnabled } = await requirePlannerAccess();
  if (!current) return { ok: false, error: "Enter your current password." };
  const problem = passwordProblem(password) ?? (mfaEnabled ? await verifyCode(await supabase(), code) : null);
  if (problem) return { ok: false, error: problem };
  const { auth } = await supabase();
  const { error } = await auth.updateUser({ password, current_password: current });
  return error ? refusedBy(error) : { ok: true, message: "Password changed. Other devices were signed out." };
}
