import { type CookieMethodsServer, combineChunks, isChunkLike } from "@supabase/ssr";
import { processWide } from "../process/process-wide.ts";
import { tokenIn } from "./session-cookies.ts";
import { isMadeUp } from "./signing-keys.ts";

/*
 * The service grants a host as many renewals as one computer: 30 at once, then one every two seconds. So each sign-in is
 * renewed once for all who ask, and made-up ones not at all.
 */

/** A request's cookies. A made-up sign-in that they hold under this name is empty: its client asks nothing about it. */
export function withoutMadeUp(name: string, cookies: CookieMethodsServer): CookieMethodsServer {
  const read = async () => (await cookies.getAll()) ?? [];
  const isEmpty = read()
    .then((all) => combineChunks(name, (chunk) => all.find((cookie) => cookie.name === chunk)?.value))
    .then((kept) => kept !== null && isMadeUp(tokenIn(kept)))
    // While nobody can tell, the service has to.
    .catch(() => false);
  return {
    ...cookies,
    async getAll() {
      const [all, empty] = await Promise.all([read(), isEmpty]);
      // The next sign-in clears away what it finds by its name.
      return all.map((cookie) =>
        empty && isChunkLike(cookie.name, name) ? { ...cookie, value: "" } : cookie,
      );
    },
  };
}

/** In milliseconds. */
const HOLD = 5000;

const renewals = processWide("renewals", () => new Map<string, Promise<Response>>());

/** A browser sends many requests at once, and one that has given up leaves its answer to the next. */
export const renewingOnce =
  (send: typeof fetch): typeof fetch =>
  async (address, request) => {
    if (!String(address).endsWith("?grant_type=refresh_token")) return send(address, request);
    const asked = String(request?.body);
    let answer = renewals.get(asked);
    if (!answer) {
      answer = send(address, request);
      renewals.set(asked, answer);
      const forget = () => renewals.get(asked) === answer && renewals.delete(asked);
      setTimeout(forget, HOLD).unref();
      answer.then(({ ok }) => ok || forget(), forget);
    }
    return (await answer).clone();
  };
