import { UNVERIFIED } from "../../account/not-signed-in.ts";
import { COOKIE_OPTIONS, type WebSession } from "../../account/session-cookies.ts";
import { type Verdict, verdicts } from "./verdict.ts";

/** Paths that need no sign-in: signing in itself, and what agents read to connect. */
const PUBLIC = [
  /^\/login(\/.*)?$/,
  /^\/auth\/.*$/,
  /^\/api\/health$/,
  /^\/api\/mcp\/?$/,
  /^\/\.well-known\/oauth-(protected-resource|authorization-server)(\/.*)?$/,
  /^\/\.well-known\/openai-apps-challenge$/,
  /^\/oauth\/consent$/,
];

/** The guard of the hosted service: its own host name, and a signed-in account for all that isn't public. */
export async function guardWeb(
  request: Request,
  readSession: (request: Request) => Promise<WebSession>,
): Promise<Verdict> {
  const { answer, pass } = verdicts("web", request);
  const host = request.headers.get("host") ?? "";
  const publicOrigin = process.env.OMBRISK_PUBLIC_ORIGIN;
  if (publicOrigin && host !== new URL(publicOrigin).host) return answer("Unknown host", 421);

  const path = new URL(request.url).pathname;
  // Whoever leaves needn't be known, which a silent service would take its time for.
  if (path === "/api/actions/signOutAction") return pass();
  const session = await readSession(request);
  if (!session.signedIn && !PUBLIC.some((open) => open.test(path))) {
    const isInDoubt = session.signedIn === null;
    if (path.startsWith("/api/")) {
      if (isInDoubt) return answer(UNVERIFIED, 503);
      return answer(JSON.stringify({ error: "Sign in first" }), 401, { "Content-Type": "application/json" });
    }
    // A page that can't tell who is signed in says so itself.
    if (!isInDoubt) return answer(null, 307, { Location: new URL("/login", request.url).href });
  }

  const verdict = pass();
  for (const [name, value] of Object.entries(session.headers)) verdict.pass.response.set(name, value);
  if (session.cookies.length > 0) {
    verdict.pass.cookies = session.cookies.map((cookie) => ({ ...cookie, ...COOKIE_OPTIONS }));
    verdict.pass.request.set("cookie", renewed(request.headers.get("cookie") ?? "", session.cookies));
  }
  return verdict;
}

/** The request's cookies with the renewed ones in place of the old, so that the page reads the new session. */
function renewed(header: string, cookies: { name: string; value: string }[]): string {
  const kept = header
    .split(/;\s*/)
    .filter((pair) => pair && !cookies.some((cookie) => pair.startsWith(`${cookie.name}=`)));
  return [...kept, ...cookies.map(({ name, value }) => `${name}=${encodeURIComponent(value)}`)].join("; ");
}
