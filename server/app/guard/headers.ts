import type { Mode } from "../../process/mode.ts";

/** A new nonce for one request: the scripts that carry it are the only ones its page runs. */
export const newNonce = () => Buffer.from(crypto.randomUUID()).toString("base64");

function contentPolicy(mode: Mode, nonce: string): string {
  // The development server compiles in the browser; nothing else may.
  const development = process.env.NODE_ENV === "development" ? " 'unsafe-eval'" : "";
  const directives = [
    "default-src 'self'",
    `script-src 'self' 'nonce-${nonce}' 'strict-dynamic'${development}`,
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self' data:",
    "connect-src 'self'",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'self'",
    "frame-ancestors 'none'",
  ];
  if (mode === "web") directives.push("upgrade-insecure-requests");
  return directives.join("; ");
}

/** The headers of every answer, whether the guard gives it or a page does. */
export function securityHeaders(mode: Mode, path: string, nonce: string): Headers {
  // Consent ends in the agent's own page, which may be a window that this one opens and has to keep.
  const keepsPopups = mode === "web" && path === "/oauth/consent";
  const headers = new Headers({
    "Content-Security-Policy": contentPolicy(mode, nonce),
    "X-Content-Type-Options": "nosniff",
    "X-Frame-Options": "DENY",
    "Referrer-Policy": "no-referrer",
    "Permissions-Policy":
      "camera=(), microphone=(), geolocation=(), payment=(), usb=(), serial=(), bluetooth=()",
    "Cross-Origin-Opener-Policy": keepsPopups ? "same-origin-allow-popups" : "same-origin",
    "Cross-Origin-Resource-Policy": "same-origin",
  });
  if (mode === "web") headers.set("Strict-Transport-Security", "max-age=63072000; includeSubDomains");
  return headers;
}
