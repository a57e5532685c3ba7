import type { ActionResult } from "../domain/types.ts";
import { verifyCode } from "./codes.ts";
import { readAuthState, requireAal2, supabase } from "./connection.ts";
import { refusedBy } from "./refusals.ts";

/** A new authenticator that its first code still has to confirm. */
export type Enrollment = { factorId: string; qr: string; secret: string; uri: string };

/** Another authenticator than the first takes a code of one that the account has. */
export async function startEnroll(code: string): Promise<ActionResult & { enrollment?: Enrollment }> {
  const state = await readAuthState();
  if (!state) return { ok: false, error: "Sign in first." };
  const client = await supabase();
  if (state.factors.length > 0) {
    if (state.aal !== "aal2") return { ok: false, error: "Enter your two-factor code first." };
    const problem = await verifyCode(client, code);
    if (problem) return { ok: false, error: problem };
  }

  const { mfa } = client.auth;
  const listed = await mfa.listFactors();
  if (listed.error) return refusedBy(listed.error);
  for (const { id, status } of listed.data.all)
    if (status === "unverified") await mfa.unenroll({ factorId: id });

  const { totp } = listed.data;
  const numbers = totp.map(({ friendly_name: name }) =>
    Number(/^Authenticator (\d+)/.exec(name ?? "")?.[1] ?? 0),
  );
  const number = Math.max(totp.length, ...numbers) + 1;
  const now = new Date();
  // The service takes no name twice; pages show none of what follows the dot.
  const friendlyName = /* not translated */ `Authenticator ${number} · ${now.toISOString().slice(0, 10)} ${now.getTime() % 10_000}`;
  const { data, error } = await mfa.enroll({ factorType: "totp", issuer: "Tavrenly", friendlyName });
  if (error) return refusedBy(error);
  const { qr_code: qr, secret, uri } = data.totp;
  return { ok: true, enrollment: { factorId: data.id, qr, secret, uri } };
}

export async function confirmEnroll(factorId: string, typed: string): Promise<ActionResult> {
  const code = typed.replace(/\s/g, "");
  if (!/^\d{6}$/.test(code)) return { ok: false, error: "Enter the 6-digit code the app shows now." };
  const { auth } = await supabase();
  const { error } = await auth.mfa.challengeAndVerify({ factorId, code });
  return error ? refusedBy(error) : { ok: true };
}

/** The code is another authenticator's: whoever removes the last one that works is locked out. */
export async function removeFactor(factorId: string, code: string): Promise<ActionResult> {
  const { factors } = await requireAal2();
  const authenticators = factors.filter(({ factor_type }) => factor_type === "totp");
  if (!authenticators.some(({ id }) => id === factorId)) {
    return { ok: false, error: "That authenticator isn't on your account." };
  }
  if (authenticators.length < 2) {
    const error =
      "Keep one authenticator to protect your account and computer access. Add a replacement before removing this one.";
    return { ok: false, error };
  }
  const client = await supabase();
  const problem = await verifyCode(client, code, (id) => id !== factorId);
  if (problem) return { ok: false, error: problem };
  const { error } = await client.auth.mfa.unenroll({ factorId });
  return error ? refusedBy(error) : { ok: true, message: "Authenticator removed." };
}
