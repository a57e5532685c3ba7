import { IncomingMessage } from "node:http";
import { isUiKey, presentedKey } from "./app/guard/window-key.ts";
import { usagePrincipalOf } from "./device/tokens.ts";

/** Whether the request comes from the planner's window or brings a token of this computer, if one that just ended. */
function isKnown(headers: Headers): boolean {
  try {
    return isUiKey(presentedKey(headers)) || usagePrincipalOf(headers) !== null;
  } catch {
    // What keeps the keys can't be read now: whoever answers the request says so.
    return false;
  }
}

/**
 * The request as it may go on. The framework keeps a whole body in memory before it asks the guard, and any program
 * on this computer can send many: those who aren't known are refused as if they had sent none.
 */
export function withoutStrangersBody(request: IncomingMessage): IncomingMessage {
  const { "content-length": length, "transfer-encoding": coding, ...headers } = request.headers;
  if (length === undefined && coding === undefined) return request;
  const given = new Headers();
  for (const name of ["authorization", "cookie", "x-tavrenly-ui"]) {
    const value = headers[name];
    if (typeof value === "string") given.set(name, value);
  }
  if (isKnown(given)) return request;
  const bare = Object.assign(new IncomingMessage(request.socket), {
    method: request.method,
    url: request.url,
    httpVersion: request.httpVersion,
    headers,
    // Its end would otherwise count as that of the connection.
    complete: true,
  });
  bare.push(null);
  return bare;
}
