import type { RenewedCookie } from "../../account/session-cookies.ts";
import type { Mode } from "../../process/mode.ts";
import { newNonce, securityHeaders } from "./headers.ts";

/** What the guard decides: an answer of its own, or the request goes on to its page. */
export type Verdict = { answer: Response } | { pass: Pass };

export type Pass = {
  /** The request's headers as the page sees them. */
  request: Headers;
  /** What the page's answer carries besides its own headers. */
  response: Headers;
  cookies: RenewedCookie[];
};

/** The two ways to decide about one request; both carry the security headers. */
export function verdicts(mode: Mode, request: Request) {
  const nonce = newNonce();
  const security = securityHeaders(mode, new URL(request.url).pathname, nonce);
  return {
    answer(body: string | null, status: number, headers: Record<string, string> = {}): Verdict {
      const response = new Response(body, { status, headers: security });
      for (const [name, value] of Object.entries(headers)) response.headers.set(name, value);
      return { answer: response };
    },
    pass(): { pass: Pass } {
      const forwarded = new Headers(request.headers);
      forwarded.set("x-nonce", nonce);
      // The framework reads the nonce for its own scripts from the policy.
      forwarded.set("Content-Security-Policy", security.get("Content-Security-Policy") ?? "");
      return { pass: { request: forwarded, response: new Headers(security), cookies: [] } };
    },
  };
}
