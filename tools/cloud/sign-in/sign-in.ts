import { randomUUID } from "node:crypto";
import type { PGlite, Transaction } from "@electric-sql/pglite";
import { type Answer, type Asked, Refusal } from "../exchange.ts";
import { accountByPassword, accountOf, changePassword, confirmAddress, createAccount } from "./accounts.ts";
import { answerRequest, askForLeave, describeRequest, discovery, giveToken, register } from "./agents.ts";
import { challenge, enroll, unenroll, verify, verifyBackupCode } from "./factors.ts";
import type { RoundTrips } from "./round-trips.ts";
import { beginSession, refreshSession, sessionAnswer, signInOf, userAnswer } from "./sessions.ts";
import type { Claims, Tokens } from "./tokens.ts";

/** Whoever continues with Google. */
const GOOGLE_PERSON = "grace@example.com";

interface Context {
  tx: Transaction;
  tokens: Tokens;
  trips: RoundTrips;
  claims: Claims | null;
  query: URLSearchParams;
  body: Record<string, string>;
  /** What the path names. */
  id: string;
}

/** Answered instead of thrown, so that the session which it ends stays ended. */
const USED_AGAIN: Answer = {
  status: 400,
  body: { code: 400, error_code: "refresh_token_already_used", msg: "Invalid Refresh Token: Already Used" },
};

/** `/auth/v1`, by method and path. */
const ROUTES: Record<string, (context: Context) => Promise<Answer> | Answer> = {
  "GET settings": () => ok({ external: { google: true, email: true }, disable_signup: false }),
  "GET .well-known/jwks.json": ({ tokens }) => ok(tokens.publicKeys),
  "GET .well-known/oauth-authorization-server": ({ trips }) => ok(discovery(trips.url)),

  "POST signup": async ({ tx, trips, body, query }) => {
    const { email = "", password = "", code_challenge = "" } = body;
    const account = (await accountOf(tx, email)) ?? (await createAccount(tx, email, password));
    // Nobody learns from the answer who has an account already.
    const answer = ok({ id: randomUUID(), aud: "authenticated", email: account.email });
    if (account.email_confirmed_at) return answer;
    const traveller = { userId: account.id, method: "email/signup", challenge: code_challenge } as const;
    trips.mail(account.email, "signup", traveller, query.get("redirect_to"));
    return answer;
  },
  "POST recover": async ({ tx, trips, body, query }) => {
    const account = await accountOf(tx, body.email);
    if (account) {
      const traveller = {
        userId: account.id,
        method: "recovery",
        challenge: body.code_challenge ?? "",
      } as const;
      trips.mail(account.email, "recovery", traveller, query.get("redirect_to"));
    }
    return ok({});
  },
  "GET verify": async ({ tx, trips, query }) => {
    const traveller = trips.opened(query.get("token"));
    if (traveller) await confirmAddress(tx, traveller.userId);
    return trips.back(traveller, query.get("redirect_to"));
  },
  /** The same for an e-mail that leads to the planner itself, which then brings the link's token. */
  "POST verify": async ({ tx, tokens, trips, body }) => {
    const traveller = trips.opened(body.token_hash ?? null);
    if (!traveller) throw new Refusal(403, "otp_expired", "Email link is invalid or has expired");
    await confirmAddress(tx, traveller.userId);
    return ok(await sessionAnswer(tx, tokens, (await beginSession(tx, traveller.userId, "otp")).id));
  },
  "GET authorize": async ({ tx, trips, query }) => {
    const { id } = (await accountOf(tx, GOOGLE_PERSON)) ?? (await createAccount(tx, GOOGLE_PERSON, null));
    await confirmAddress(tx, id);
    const traveller = { userId: id, method: "oauth", challenge: query.get("code_challenge") ?? "" } as const;
    return trips.back(traveller, query.get("redirect_to"));
  },

  "POST token": async ({ tx, tokens, trips, body, query }) => {
    const grant = query.get("grant_type");
    if (grant === "refresh_token") {
      const session = await refreshSession(tx, body.refresh_token);
      if (!session) return USED_AGAIN;
      return ok(await sessionAnswer(tx, tokens, session));
    }
    const { userId, method } =
      grant === "pkce"
        ? trips.arrived(body)
        : {
            userId: (await accountByPassword(tx, body.email, body.password)).id,
            method: "password" as const,
          };
    const { id } = await beginSession(tx, userId, method);
    return ok(await sessionAnswer(tx, tokens, id));
  },
  "GET user": async ({ tx, claims }) => {
    const { user_id } = await signInOf(tx, claims);
    return ok(await userAnswer(tx, user_id));
  },
  "PUT user": async ({ tx, claims, body }) => {
    const signIn = await signInOf(tx, claims);
    await changePassword(tx, signIn, body);
    return ok(await userAnswer(tx, signIn.user_id));
  },
  "POST logout": async ({ tx, claims, query }) => {
    const { id, user_id } = await signInOf(tx, claims);
    const everywhere = query.get("scope") !== "local";
    await tx.query("delete from auth.sessions where user_id = $1 and (id = $2 or $3)", [
      user_id,
      id,
      everywhere,
    ]);
    return { status: 204 };
  },

  "POST factors": async ({ tx, claims, body }) => ok(await enroll(tx, await signInOf(tx, claims), body)),
  "POST factors/ID/challenge": async ({ tx, claims, id }) =>
    ok(await challenge(tx, await signInOf(tx, claims), id)),
  "POST factors/ID/verify": async ({ tx, tokens, claims, id, body }) => {
    const signIn = await signInOf(tx, claims);
    await verify(tx, signIn, id, body);
    return ok(await sessionAnswer(tx, tokens, signIn.id));
  },
  "POST factors/recovery-codes/verify": async ({ tx, tokens, claims, body }) => {
    const signIn = await signInOf(tx, claims);
    await verifyBackupCode(tx, signIn, body.code ?? "");
    return ok(await sessionAnswer(tx, tokens, signIn.id));
  },
  "DELETE factors/ID": async ({ tx, claims, id }) => ok(await unenroll(tx, await signInOf(tx, claims), id)),

  // Agents sign in for a person, who allows it on a page of the planner's.
  "POST oauth/clients/register": ({ tx, body }) => register(tx, body),
  "GET oauth/authorize": ({ tx, trips, query }) => askForLeave(tx, query, trips.site),
  "GET oauth/authorizations/ID": async ({ tx, claims, id }) =>
    ok(await describeRequest(tx, id, await signInOf(tx, claims))),
  "POST oauth/authorizations/ID/consent": async ({ tx, claims, id, body }) =>
    ok(await answerRequest(tx, id, await signInOf(tx, claims), body.action)),
  "POST oauth/token": ({ tx, tokens, body }) => giveToken(tx, tokens, body),
};

export function signInService(database: PGlite, tokens: Tokens, trips: RoundTrips) {
  return (asked: Asked, claims: Claims | null): Promise<Answer> => {
    const [id = ""] = asked.path.match(/[\da-f]{8}(-?[\da-f]{4}){3}-?[\da-f]{12}/) ?? [];
    const route = ROUTES[`${asked.method} ${id ? asked.path.replace(id, "ID") : asked.path}`];
    if (!route) throw new Refusal(404, "not_found", "404 page not found");
    return database.transaction(async (tx) => {
      await tx.query("set local role supabase_auth_admin");
      const body = (asked.body ?? {}) as Record<string, string>;
      return route({ tx, tokens, trips, claims, query: asked.query, body, id });
    });
  };
}

function ok(body: object): Answer {
  return { status: 200, body };
}
