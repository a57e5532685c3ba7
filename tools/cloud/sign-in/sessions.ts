import { randomBytes } from "node:crypto";
import type { Transaction } from "@electric-sql/pglite";
import { Refusal } from "../exchange.ts";
import type { Claims, Tokens } from "./tokens.ts";

const TOKEN_SECONDS = 3600;

/** How somebody proved who they are. */
export type Method =
  | "password"
  | "oauth"
  | "recovery"
  | "otp"
  | "email/signup"
  | "totp"
  | "mfa/recovery_code"
  | "oauth_provider/authorization_code";

export interface SignIn {
  id: string;
  user_id: string;
  aal: "aal1" | "aal2";
}

/** `client` is the agent that signs in for the person, if one does. */
export async function beginSession(
  tx: Transaction,
  userId: string,
  method: Method,
  client: string | null = null,
): Promise<SignIn> {
  const { rows } = await tx.query<SignIn>(
    "insert into auth.sessions (user_id, oauth_client_id) values ($1, $2) returning id, user_id, aal",
    [userId, client],
  );
  const [signIn] = rows;
  await tx.query("update auth.users set last_sign_in_at = now() where id = $1", [userId]);
  await noteMethod(tx, signIn!, method);
  await renewRefreshToken(tx, signIn!.id);
  return signIn!;
}

/** After a right code. Whoever else is signed in without one has to give theirs too. */
export async function raiseSession(tx: Transaction, signIn: SignIn, factorId: string, method: Method) {
  await tx.query("update auth.sessions set aal = 'aal2', factor_id = $2, updated_at = now() where id = $1", [
    signIn.id,
    factorId,
  ]);
  await noteMethod(tx, signIn, method);
  await renewRefreshToken(tx, signIn.id);
  await tx.query("delete from auth.sessions where user_id = $1 and aal = 'aal1'", [signIn.user_id]);
}

async function noteMethod(tx: Transaction, signIn: SignIn, method: Method) {
  await tx.query(
    `insert into auth.mfa_amr_claims (session_id, authentication_method) values ($1, $2)
      on conflict (session_id, authentication_method) do update set updated_at = now()`,
    [signIn.id, method],
  );
}

async function renewRefreshToken(tx: Transaction, sessionId: string) {
  await tx.query(
    "update auth.refresh_tokens set revoked = true, updated_at = now() where session_id = $1 and not revoked",
    [sessionId],
  );
  await tx.query("insert into auth.refresh_tokens (session_id, token) values ($1, $2)", [
    sessionId,
    randomBytes(12).toString("base64url"),
  ]);
}

/** The session that a refresh token belongs to, or null when an old one came back: then a thief may have it. */
export async function refreshSession(tx: Transaction, token: unknown): Promise<string | null> {
  const { rows } = await tx.query<{ session_id: string; revoked: boolean; old: boolean }>(
    // A browser's parallel requests all bring the same one. The answer to a renewal can get lost, too: until its token is
    // used, the one before it counts.
    `select session_id, revoked,
        updated_at < now() - interval '10 seconds' and exists (
          select from auth.refresh_tokens later
          where later.session_id = used.session_id and later.id > used.id and later.revoked
        ) as old
      from auth.refresh_tokens used where token = $1`,
    [token],
  );
  const [used] = rows;
  if (!used) {
    throw new Refusal(400, "refresh_token_not_found", "Invalid Refresh Token: Refresh Token Not Found");
  }
  if (used.revoked && used.old) {
    await tx.query("delete from auth.sessions where id = $1", [used.session_id]);
    return null;
  }
  if (!used.revoked) await renewRefreshToken(tx, used.session_id);
  return used.session_id;
}

/** The sign-in behind a token, if it still stands. */
export async function signInOf(tx: Transaction, claims: Claims | null): Promise<SignIn> {
  if (!claims) throw new Refusal(401, "no_authorization", "This endpoint requires a valid Bearer token");
  const user = await tx.query("select from auth.users where id = $1", [claims.sub]);
  if (!user.rows.length) {
    throw new Refusal(403, "user_not_found", "User from sub claim in JWT does not exist");
  }
  const { rows } = await tx.query<SignIn>("select id, user_id, aal from auth.sessions where id = $1", [
    claims.session_id,
  ]);
  if (!rows[0]) {
    throw new Refusal(403, "session_not_found", "Session from session_id claim in JWT does not exist");
  }
  return rows[0];
}

/** What a client keeps of a sign-in. */
export async function sessionAnswer(tx: Transaction, tokens: Tokens, id: string, seconds = TOKEN_SECONDS) {
  const { rows } = await tx.query<{ claims: Omit<Claims, "exp">; refresh_token: string }>(
    `select token as refresh_token, json_strip_nulls(json_build_object(
        'aud', 'authenticated', 'role', 'authenticated', 'sub', users.id, 'email', email,
        'session_id', sessions.id, 'aal', aal, 'is_anonymous', false,
        'app_metadata', raw_app_meta_data, 'user_metadata', raw_user_meta_data,
        'amr', (
          select json_agg(json_build_object(
            'method', authentication_method, 'timestamp', extract(epoch from updated_at)::int
          ) order by updated_at desc)
          from auth.mfa_amr_claims where session_id = sessions.id
        ),
        'client_id', oauth_client_id
      )) as claims
      from auth.sessions join auth.users on users.id = user_id
      join auth.refresh_tokens on session_id = sessions.id and not revoked
      where sessions.id = $1`,
    [id],
  );
  const { claims, refresh_token } = rows[0]!;
  const now = Math.floor(Date.now() / 1000);
  return {
    access_token: tokens.sign({ ...claims, iat: now, exp: now + seconds }),
    token_type: "bearer",
    expires_in: seconds,
    expires_at: now + seconds,
    refresh_token,
    user: await userAnswer(tx, claims.sub),
  };
}

export async function userAnswer(tx: Transaction, id: string): Promise<object> {
  const { rows } = await tx.query<{ answer: object }>(
    `select json_strip_nulls(json_build_object(
        'id', id, 'aud', 'authenticated', 'role', 'authenticated', 'email', email, 'phone', '',
        'email_confirmed_at', email_confirmed_at, 'last_sign_in_at', last_sign_in_at,
        'app_metadata', raw_app_meta_data, 'user_metadata', raw_user_meta_data, 'identities', '[]'::json,
        'created_at', created_at, 'updated_at', updated_at, 'is_anonymous', false,
        'factors', (
          select json_agg(json_build_object(
            'id', id, 'friendly_name', friendly_name, 'factor_type', factor_type, 'status', status,
            'created_at', created_at, 'updated_at', updated_at
          -- The one that was used last comes last.
          ) order by updated_at)
          from auth.mfa_factors where user_id = users.id
        )
      )) as answer
      from auth.users where id = $1`,
    [id],
  );
  return rows[0]!.answer;
}
