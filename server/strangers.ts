import { IncomingMessage } from "node:http";
import { isUiKey, presentedKey } from "./app/guard/window-key.ts";
import { usagePrincipalOf } from "./device/tokens.ts";
import { processWide } from "./process/process-wide.ts";

/*
 * The framework keeps a whole body in memory before it asks the guard, and strangers can send many: they are refused as
 * if they had sent none.
 */

/** Whether the request comes from the planner's window or brings a token of this computer, if one that just ended. */
function isKnown(headers: Headers): boolean {
  try {
    return isUiKey(presentedKey(headers)) || usagePrincipalOf(headers) !== null;
  } catch {
    // What keeps the keys can't be read now: whoever answers the request says so.
    return false;
  }
}

/** What a program on this computer sends, as it may go on. */
export function withoutStrangersBody(request: IncomingMessage): IncomingMessage {
  const { "content-length": length, "transfer-encoding": coding } = request.headers;
  const isEmpty = length === undefined && coding === undefined;
  return isEmpty || isKnown(whoSends(request)) ? request : withoutBody(request);
}

/** Whether somebody signed in sends a request with these headers. The server's start sets it: pages carry that client. */
export const hosted = processWide("hosted", () => ({ isSignedIn: async (_: Headers) => false }));

/** In bytes: more than a form for signing in sends. */
const MOST_OF_STRANGERS = 64 * 2 ** 10;

/** What somebody on the internet sends to the hosted service, as it may go on. */
export async function withoutStrangersUpload(request: IncomingMessage): Promise<IncomingMessage> {
  const { "content-length": length, "transfer-encoding": coding } = request.headers;
  const isSmall = coding === undefined && Number(length ?? 0) <= MOST_OF_STRANGERS;
  return isSmall || (await hosted.isSignedIn(whoSends(request))) ? request : withoutBody(request);
}

function whoSends({ headers }: IncomingMessage): Headers {
  const given = new Headers();
  for (const name of ["authorization", "cookie", "x-tavrenly-ui"]) {
    const value = headers[name];
    if (typeof value === "string") given.set(name, value);
  }
  return given;
}

function withoutBody(request: IncomingMessage): IncomingMessage {
  const { "content-length": _length, "transfer-encoding": _coding, ...headers } = request.headers;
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
