import { randomUUID } from "node:crypto";
import type { PGlite, Transaction } from "@electric-sql/pglite";
import { renderSVG } from "uqr";
import { Refusal } from "../exchange.ts";
import { codeOf, isCodeOf, newSecret } from "./codes.ts";
import { raiseSession, type SignIn } from "./sessions.ts";

interface Factor {
  id: string;
  status: "verified" | "unverified";
  secret: string;
}

/** Questions for a code, each answered once. */
const challenges = new Map<string, string>();

/** Begins the set-up of an authenticator; its first code ends it. */
export async function enroll(tx: Transaction, signIn: SignIn, body: Record<string, string>) {
  await needsSecondStep(tx, signIn, "AAL2 required to enroll a new factor");
  const { friendly_name = "", issuer = "" } = body;
  const secret = newSecret();
  const { rows } = await tx.query<{ id: string; email: string }>(
    `insert into auth.mfa_factors (user_id, friendly_name, factor_type, secret)
      select $1, $2, 'totp', $3
      where not exists (select from auth.mfa_factors where user_id = $1 and friendly_name = $2)
      returning id, (select email from auth.users where id = $1)`,
    [signIn.user_id, friendly_name, secret],
  );
  const [factor] = rows;
  if (!factor) {
    const message = `A factor with the friendly name "${friendly_name}" for this user already exists`;
    throw new Refusal(422, "mfa_factor_name_conflict", message);
  }
  const label = [issuer, factor.email].filter(Boolean).map(encodeURIComponent).join(":");
  const uri = `otpauth://totp/${label}?${new URLSearchParams({ secret, issuer })}`;
  return { id: factor.id, type: "totp", friendly_name, totp: { qr_code: renderSVG(uri), secret, uri } };
}

export async function challenge(tx: Transaction, signIn: SignIn, factorId: string) {
  await factorOf(tx, signIn, factorId);
  const id = randomUUID();
  challenges.set(id, factorId);
  return { id, type: "totp", expires_at: Math.floor(Date.now() / 1000) + 300 };
}

export async function verify(
  tx: Transaction,
  signIn: SignIn,
  factorId: string,
  body: Record<string, string>,
) {
  const factor = await factorOf(tx, signIn, factorId);
  const { challenge_id = "", code } = body;
  if (challenges.get(challenge_id) !== factorId) {
    throw new Refusal(422, "mfa_challenge_expired", `MFA challenge ${challenge_id} has expired`);
  }
  if (!isCodeOf(factor.secret, code)) {
    throw new Refusal(422, "mfa_verification_failed", "Invalid TOTP code entered");
  }
  challenges.delete(challenge_id);
  await tx.query("update auth.mfa_factors set status = 'verified', updated_at = now() where id = $1", [
    factorId,
  ]);
  await tx.query("delete from auth.mfa_factors where user_id = $1 and status = 'unverified'", [
    signIn.user_id,
  ]);
  await raiseSession(tx, signIn, factorId, "totp");
}

/** Backup codes stand in one factor, with spaces between them. Each works once. */
export async function verifyBackupCode(tx: Transaction, signIn: SignIn, code: string) {
  const { rows } = await tx.query<{ id: string }>(
    `update auth.mfa_factors set secret = array_to_string(array_remove(string_to_array(secret, ' '), $2), ' ')
      where user_id = $1 and factor_type = 'recovery_code' and $2 = any (string_to_array(secret, ' '))
      returning id`,
    [signIn.user_id, code],
  );
  if (!rows[0]) throw new Refusal(422, "mfa_verification_failed", "Invalid recovery code entered");
  await raiseSession(tx, signIn, rows[0].id, "mfa/recovery_code");
}

export async function unenroll(tx: Transaction, signIn: SignIn, factorId: string) {
  const factor = await factorOf(tx, signIn, factorId);
  if (factor.status === "verified") {
    await needsSecondStep(tx, signIn, "AAL2 required to unenroll verified factor");
  }
  await tx.query("delete from auth.mfa_factors where id = $1", [factorId]);
  // Sign-ins that its codes raised need one of another authenticator.
  await tx.query("update auth.sessions set aal = 'aal1', factor_id = null where factor_id = $1", [factorId]);
  return { id: factorId };
}

/** An account with an authenticator changes what protects it only after a code. */
export async function needsSecondStep(tx: Transaction, signIn: SignIn, message: string) {
  const { rows } = await tx.query("select from auth.mfa_factors where user_id = $1 and status = 'verified'", [
    signIn.user_id,
  ]);
  if (rows.length && signIn.aal !== "aal2") throw new Refusal(403, "insufficient_aal", message);
}

async function factorOf(tx: Transaction, signIn: SignIn, id: string): Promise<Factor> {
  const { rows } = await tx.query<Factor>(
    "select id, status, secret from auth.mfa_factors where id = $1 and user_id = $2",
    [id, signIn.user_id],
  );
  if (!rows[0]) throw new Refusal(404, "mfa_factor_not_found", "Factor not found");
  return rows[0];
}

/** What everybody's authenticators show now, for whoever tries things by hand and has none. */
export async function shownCodes(database: PGlite): Promise<object> {
  const { rows } = await database.query<{ email: string; friendly_name: string; secret: string }>(
    `select email, friendly_name, secret from auth.mfa_factors join auth.users on users.id = user_id
      where factor_type = 'totp' order by mfa_factors.created_at`,
  );
  return rows.map(({ email, friendly_name, secret }) => ({ email, friendly_name, code: codeOf(secret) }));
}
