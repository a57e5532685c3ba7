import type { SupabaseClient } from "@supabase/supabase-js";
import { type AuthState, readAuthState } from "./connection.ts";
import { ENDED_MEANWHILE, isPassing, reasonOf } from "./refusals.ts";
import { timeHere } from "./service-clock.ts";

const CODE_METHODS = ["totp", "mfa/totp", "webauthn", "mfa/webauthn"];
const FRESH_MS = 240_000;

/** Whether the message says that the cloud wants a fresh two-factor code before it does what was asked. */
export const refusedStepUp = (message: string) => /row-level security|two-factor code first/i.test(message);

export const STEP_UP_REFUSED =
  "That needs a code from an authenticator you had before this sign-in. If you added one just now, sign out and in again, then try again.";

/**
 * Why the code isn't accepted, or null: then the sign-in has passed its second step just now. It may be that of any
 * authenticator that `counts`.
 */
export async function verifyCode(
  { auth }: SupabaseClient,
  typed: string,
  counts = (_id: string) => true,
): Promise<string | null> {
  const code = typed.replace(/\s/g, "");
  if (!/^\d{6}$/.test(code)) return "Enter the 6-digit code from your authenticator app.";
  const state = await readAuthState();
  if (!state) return ENDED_MEANWHILE;
  const authenticators = state.factors.filter(({ id, factor_type }) => factor_type === "totp" && counts(id));

  let problem = "Set up an authenticator app first.";
  for (const { id } of authenticators) {
    const { error } = await auth.mfa.challengeAndVerify({ factorId: id, code });
    if (!error) return null;
    problem = reasonOf(error);
    if (isPassing(error)) break;
  }
  return problem;
}

/** Until when the last two-factor code counts as fresh, in milliseconds since the epoch. */
export function codeFreshUntil(state: AuthState | null): number | null {
  const times = (state?.amr ?? [])
    .filter(({ method, timestamp }) => CODE_METHODS.includes(method) && Number.isFinite(timestamp))
    .map(({ timestamp }) => timestamp);
  const latest = Math.max(0, ...times);
  return latest ? timeHere(latest * 1000) + FRESH_MS : null;
}
