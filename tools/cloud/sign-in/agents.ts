import { createHash, randomBytes } from "node:crypto";
import type { Transaction } from "@electric-sql/pglite";
import { type Answer, Refusal } from "../exchange.ts";
import { beginSession, refreshSession, type SignIn, sessionAnswer } from "./sessions.ts";
import type { Tokens } from "./tokens.ts";

/** An agent that asks for a person's leave. */
interface Request {
  authorization_id: string;
  client_id: string;
  client_name: string | null;
  user_id: string | null;
  redirect_uri: string;
  scope: string;
  state: string | null;
  code_challenge: string;
  status: "pending" | "approved" | "denied" | "expired";
}

type Fields = Partial<Record<string, string>>;

/** Where agents find all that they need to sign in; `issuer` is this service's address. */
export const discovery = (issuer: string) => ({
  issuer,
  authorization_endpoint: `${issuer}/oauth/authorize`,
  token_endpoint: `${issuer}/oauth/token`,
  registration_endpoint: `${issuer}/oauth/clients/register`,
  jwks_uri: `${issuer}/.well-known/jwks.json`,
  response_types_supported: ["code"],
  grant_types_supported: ["authorization_code", "refresh_token"],
  token_endpoint_auth_methods_supported: ["none"],
  code_challenge_methods_supported: ["S256"],
  scopes_supported: ["openid", "profile", "email"],
});

export async function register(tx: Transaction, body: Record<string, unknown>): Promise<Answer> {
  const { client_name = null, redirect_uris } = body;
  if (!Array.isArray(redirect_uris) || !redirect_uris.every((uri) => URL.canParse(String(uri)))) {
    throw new Refusal(400, "invalid_redirect_uri", "redirect_uris must be a list of addresses");
  }
  const { rows } = await tx.query<{ id: string }>(
    "insert into auth.oauth_clients (client_name, redirect_uris) values ($1, $2) returning id",
    [client_name, redirect_uris.join(",")],
  );
  const client = { client_id: rows[0]!.id, client_name, redirect_uris, token_endpoint_auth_method: "none" };
  return { status: 201, body: client };
}

/** Sends the browser of whoever connects the agent to the page on which they allow it. */
export async function askForLeave(tx: Transaction, query: URLSearchParams, site: string): Promise<Answer> {
  const asked = (name: string) => query.get(name) ?? "";
  const { rows } = await tx.query<{ redirect_uris: string }>(
    "select redirect_uris from auth.oauth_clients where id::text = $1",
    [asked("client_id")],
  );
  if (!rows[0]) throw new Refusal(400, "invalid_client", "client not found");
  // To the letter, the port too.
  if (!rows[0].redirect_uris.split(",").includes(asked("redirect_uri"))) {
    throw new Refusal(400, "invalid_request", "invalid redirect_uri");
  }
  if (asked("response_type") !== "code" || asked("code_challenge_method") !== "S256") {
    throw new Refusal(400, "invalid_request", "only a code with a S256 challenge is given");
  }
  const id = randomBytes(16).toString("hex");
  await tx.query(
    `insert into auth.oauth_authorizations
      (authorization_id, client_id, redirect_uri, scope, state, code_challenge, code_challenge_method)
      values ($1, $2, $3, $4, $5, $6, 'S256')`,
    [
      id,
      asked("client_id"),
      asked("redirect_uri"),
      asked("scope") || "email",
      query.get("state"),
      asked("code_challenge"),
    ],
  );
  return { status: 302, headers: { Location: new URL(`/oauth/consent?authorization_id=${id}`, site).href } };
}

/** The request, which from now on only this person can answer. */
async function openRequest(tx: Transaction, id: string, { user_id }: SignIn): Promise<Request> {
  const { rows } = await tx.query<Request & { is_over: boolean }>(
    `update auth.oauth_authorizations asked set user_id = $2
      from auth.oauth_clients client
      where authorization_id = $1 and client.id = client_id and coalesce(user_id, $2) = $2
      returning asked.*, client_name, expires_at < now() as is_over`,
    [id, user_id],
  );
  if (!rows[0]) throw new Refusal(404, "oauth_authorization_not_found", "authorization not found");
  if (rows[0].is_over) throw new Refusal(400, "validation_failed", "authorization request has expired");
  if (rows[0].status !== "pending") {
    throw new Refusal(400, "validation_failed", "authorization request cannot be processed");
  }
  return rows[0];
}

/** A client that was allowed before gets its code at once: whoever reads this a second time reads nothing. */
export async function describeRequest(tx: Transaction, id: string, signIn: SignIn): Promise<object> {
  const request = await openRequest(tx, id, signIn);
  const { authorization_id, client_id, client_name, redirect_uri, scope } = request;
  const known = await tx.query("select from auth.oauth_consents where user_id = $1 and client_id = $2", [
    signIn.user_id,
    client_id,
  ]);
  if (known.rows.length > 0) return approve(tx, request);
  return { authorization_id, redirect_uri, scope, client: { id: client_id, name: client_name ?? "" } };
}

export async function answerRequest(tx: Transaction, id: string, signIn: SignIn, action: unknown) {
  const request = await openRequest(tx, id, signIn);
  if (action !== "approve") {
    await tx.query("update auth.oauth_authorizations set status = 'denied' where authorization_id = $1", [
      id,
    ]);
    return backTo(request, { error: "access_denied", error_description: "User denied the request" });
  }
  await tx.query("insert into auth.oauth_consents values ($1, $2) on conflict do nothing", [
    signIn.user_id,
    request.client_id,
  ]);
  return approve(tx, request);
}

async function approve(tx: Transaction, request: Request) {
  const code = randomBytes(16).toString("hex");
  await tx.query(
    `update auth.oauth_authorizations set status = 'approved', approved_at = now(), authorization_code = $2
      where authorization_id = $1`,
    [request.authorization_id, code],
  );
  return backTo(request, { code });
}

function backTo({ redirect_uri, state }: Request, news: Record<string, string>) {
  const address = new URL(redirect_uri);
  for (const [name, value] of Object.entries(news)) address.searchParams.set(name, value);
  if (state !== null) address.searchParams.set("state", state);
  return { redirect_url: address.href };
}

/** Agents read refusals of this one in words of their own standard. */
const refused = (error: string, error_description: string): Answer => ({
  status: 400,
  body: { error, error_description },
});

export async function giveToken(tx: Transaction, tokens: Tokens, body: Fields): Promise<Answer> {
  const { grant_type, client_id = "" } = body;
  let session: string | null = null;
  if (grant_type === "refresh_token") {
    const { rows } = await tx.query(
      `select from auth.refresh_tokens join auth.sessions on sessions.id = session_id
        where token = $1 and oauth_client_id::text = $2`,
      [body.refresh_token, client_id],
    );
    session = rows.length > 0 ? await refreshSession(tx, body.refresh_token) : null;
  } else if (grant_type === "authorization_code") {
    const { rows } = await tx.query<Request>(
      `update auth.oauth_authorizations set authorization_code = null
        where authorization_code = $1 and client_id::text = $2 and redirect_uri = $3 and expires_at > now()
        returning *`,
      [body.code, client_id, body.redirect_uri],
    );
    const proof = createHash("sha256")
      .update(body.code_verifier ?? "")
      .digest("base64url");
    if (rows[0]?.code_challenge === proof) {
      session = (await beginSession(tx, rows[0].user_id!, "oauth_provider/authorization_code", client_id)).id;
    }
  } else return refused("unsupported_grant_type", "grant_type must be authorization_code or refresh_token");

  if (!session) return refused("invalid_grant", "This code or refresh token is of no use any more");
  const { access_token, token_type, expires_in, refresh_token } = await sessionAnswer(tx, tokens, session);
  return { status: 200, body: { access_token, token_type, expires_in, refresh_token } };
}
