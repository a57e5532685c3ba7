import { randomBytes, scryptSync, timingSafeEqual } from "node:crypto";
import type { Transaction } from "@electric-sql/pglite";
import { Refusal } from "../exchange.ts";
import { needsSecondStep } from "./factors.ts";
import type { SignIn } from "./sessions.ts";

const SHORTEST_PASSWORD = 12;

export interface Account {
  id: string;
  email: string;
  encrypted_password: string | null;
  email_confirmed_at: Date | null;
}

export async function accountOf(tx: Transaction, email: unknown): Promise<Account | undefined> {
  const { rows } = await tx.query<Account>("select * from auth.users where email = lower($1)", [email]);
  return rows[0];
}

export async function createAccount(
  tx: Transaction,
  email: string,
  password: string | null,
): Promise<Account> {
  if (password !== null) checkStrength(password);
  const { rows } = await tx.query<Account>(
    "insert into auth.users (email, encrypted_password) values (lower($1), $2) returning *",
    [email, password === null ? null : hash(password)],
  );
  return rows[0]!;
}

export async function confirmAddress(tx: Transaction, userId: string) {
  await tx.query(
    "update auth.users set email_confirmed_at = coalesce(email_confirmed_at, now()) where id = $1",
    [userId],
  );
}

export async function accountByPassword(
  tx: Transaction,
  email: unknown,
  password: unknown,
): Promise<Account> {
  const account = await accountOf(tx, email);
  if (!account || !matches(account, password)) {
    throw new Refusal(400, "invalid_credentials", "Invalid login credentials");
  }
  if (!account.email_confirmed_at) throw new Refusal(400, "email_not_confirmed", "Email not confirmed");
  return account;
}

/** Ends the account's other sign-ins. After a reset link nobody has to know the old password. */
export async function changePassword(tx: Transaction, signIn: SignIn, body: Record<string, string>) {
  const { password = "", current_password } = body;
  await needsSecondStep(
    tx,
    signIn,
    "AAL2 session is required to update email or password when MFA is enabled.",
  );
  const { rows } = await tx.query<Account & { forgotten: boolean }>(
    `select *, exists (
        select from auth.mfa_amr_claims where session_id = $2 and authentication_method in ('recovery', 'otp')
      ) as forgotten
      from auth.users where id = $1`,
    [signIn.user_id, signIn.id],
  );
  const account = rows[0]!;
  if (account.encrypted_password && !account.forgotten && !matches(account, current_password)) {
    const message = "Current password required when setting new password.";
    throw new Refusal(
      400,
      current_password ? "current_password_mismatch" : "current_password_required",
      message,
    );
  }
  checkStrength(password);
  if (matches(account, password)) {
    throw new Refusal(422, "same_password", "New password should be different from the old password.");
  }
  await tx.query("update auth.users set encrypted_password = $2, updated_at = now() where id = $1", [
    account.id,
    hash(password),
  ]);
  await tx.query("delete from auth.sessions where user_id = $1 and id <> $2", [account.id, signIn.id]);
}

function checkStrength(password: string) {
  if (password.length >= SHORTEST_PASSWORD) return;
  throw new Refusal(422, "weak_password", `Password should be at least ${SHORTEST_PASSWORD} characters.`);
}

function hash(password: string, salt = randomBytes(16).toString("hex")): string {
  // Cheap, since tests sign in all the time and nobody's real password comes here.
  return `${salt}:${scryptSync(password, salt, 32, { N: 1024 }).toString("hex")}`;
}

function matches({ encrypted_password: kept }: Account, password: unknown): boolean {
  if (!kept || typeof password !== "string") return false;
  return timingSafeEqual(Buffer.from(kept), Buffer.from(hash(password, kept.split(":")[0])));
}
