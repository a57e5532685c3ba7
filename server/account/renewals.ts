import { type CookieMethodsServer, combineChunks } from "@supabase/ssr";
import { readJson, recordOf } from "../domain/json.ts";
import { processWide } from "../process/process-wide.ts";
import { isSigned, signingKeys } from "./signing-keys.ts";

/*
 * The service grants a host as many renewals as one computer: 30 at once, then one every two seconds. So each sign-in is
 * renewed once for all who ask, and made-up ones not at all.
 */

/** Sends a client's requests, but a renewal only for the sign-in that its cookies hold under this name. */
export const renewingOnce =
  (send: typeof fetch, name: string, cookies: CookieMethodsServer): typeof fetch =>
  async (address, request) => {
    const [service, grant] = String(address).split("/token?grant_type=");
    if (grant !== "refresh_token") return send(address, request);
    const keys = await signingKeys(`${service}/.well-known/jwks.json`, request?.headers);
    // A project with the older shared secret publishes none.
    if (keys.length > 0 && !isSigned(await keptToken(name, cookies), keys)) {
      return Response.json({ error_code: "refresh_token_not_found", msg: "made up" }, { status: 400 });
    }
    return shared(String(request?.body), () => send(address, request));
  };

/** The access token that the cookies hold, expired or not. */
async function keptToken(name: string, cookies: CookieMethodsServer): Promise<string> {
  const all = (await cookies.getAll()) ?? [];
  const kept = await combineChunks(name, (chunk) => all.find((cookie) => cookie.name === chunk)?.value);
  const session = readJson(Buffer.from(kept?.replace("base64-", "") ?? "", "base64url").toString());
  return String(recordOf(session)?.access_token);
}

/** In milliseconds. */
const HOLD = 5000;

const renewals = processWide("renewals", () => new Map<string, Promise<Response>>());

/** A browser sends many requests at once, and one that has given up leaves its answer to the next. */
async function shared(asked: string, ask: () => Promise<Response>): Promise<Response> {
  let answer = renewals.get(asked);
  if (!answer) {
    answer = ask();
    renewals.set(asked, answer);
    const forget = () => renewals.get(asked) === answer && renewals.delete(asked);
    setTimeout(forget, HOLD).unref();
    answer.then(({ ok }) => ok || forget(), forget);
  }
  return (await answer).clone();
}
