import type { PGlite, Transaction } from "@electric-sql/pglite";
import { accountOf, confirmAddress, createAccount } from "./accounts.ts";
import { newSecret } from "./codes.ts";
import { beginSession, raiseSession, sessionAnswer } from "./sessions.ts";
import type { Tokens } from "./tokens.ts";

const PASSWORD = "a lake, a lamp, a ladder";

export interface PersonOptions {
  email?: string;
  /** The account has an authenticator, whose code was given at this sign-in or is still due. */
  code?: "given" | "due";
  backupCodes?: string[];
  /** When the sign-in and its code were. */
  minutesAgo?: number;
  /** Its access token has to be renewed before it is of any use. */
  expired?: boolean;
}

/** Signs a test person in on one more computer, with a new account at the first time. */
export async function signInPerson(database: PGlite, tokens: Tokens, options: PersonOptions) {
  const { email = "ada@example.com", code, backupCodes, minutesAgo = 0, expired = false } = options;
  return database.transaction(async (tx) => {
    const { id } = (await accountOf(tx, email)) ?? (await createAccount(tx, email, PASSWORD));
    await confirmAddress(tx, id);
    const factor = code && (await oldFactor(tx, id, "totp", newSecret()));
    if (backupCodes) await oldFactor(tx, id, "recovery_code", backupCodes.join(" "));
    const signIn = await beginSession(tx, id, "password");
    if (factor && code === "given") await raiseSession(tx, signIn, factor.id, "totp");
    await tx.query(
      `with session as (
          update auth.sessions set created_at = now() - $2 * interval '1 minute' where id = $1
        )
        update auth.mfa_amr_claims set updated_at = now() - $2 * interval '1 minute' where session_id = $1`,
      [signIn.id, minutesAgo],
    );
    const session = await sessionAnswer(tx, tokens, signIn.id, expired ? -60 : undefined);
    return { id, email, password: PASSWORD, secret: factor?.secret ?? null, session };
  });
}

/** One that the account had long before. */
async function oldFactor(tx: Transaction, userId: string, type: "totp" | "recovery_code", secret: string) {
  const { rows } = await tx.query<{ id: string; secret: string }>(
    `with fresh as (
        insert into auth.mfa_factors (user_id, friendly_name, factor_type, status, secret, created_at)
        select $1, 'Authenticator 1 · test', $2, 'verified', $3, now() - interval '1 day'
        where not exists (select from auth.mfa_factors where user_id = $1 and factor_type = $2)
        returning id, secret
      )
      select * from fresh union all select id, secret from auth.mfa_factors where user_id = $1 and factor_type = $2`,
    [userId, type, secret],
  );
  return rows[0]!;
}
