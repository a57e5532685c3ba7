import { type IncomingMessage, ServerResponse } from "node:http";
import { byText } from "../domain/text.ts";
import { processWide } from "../process/process-wide.ts";
import { tokenIn } from "./session-cookies.ts";
import { claimsOf } from "./token.ts";

type Cookie = { name: string; value: string };

const holdsSignIn = ({ name }: Cookie) => /^sb-.+-auth-token(\.\d+)?$/.test(name);

/** The id of the sign-in that cookies hold, whole or in pieces. Of those that were set twice the last one counts. */
export function signInOf(cookies: readonly Cookie[]): string | null {
  const held = new Map(cookies.filter(holdsSignIn).map(({ name, value }) => [name, value]));
  const pieces = [...held].sort(([one], [other]) => byText(one, other)).map(([, value]) => value);
  const id = claimsOf(tokenIn(pieces.join("")))?.session_id;
  return typeof id === "string" ? id : null;
}

const MOST = 1000;

/** The last sign-ins that people have left on this host. */
const left = processWide("left-sign-ins", () => new Set<string>());

export function leaveSignIn(id: string | null): void {
  if (id) left.add(id);
  const [longestAgo] = left;
  if (left.size > MOST) left.delete(longestAgo!);
}

export const hasLeft = (cookies: readonly Cookie[]) => left.has(signInOf(cookies) ?? "");

function cookieOf(text: string): Cookie {
  const [, name = "", value = ""] = /^([^=]+)=([^;]*)/.exec(text) ?? [];
  return { name, value };
}

/** What an answer may still set. Of a sign-in that was left while it was under way it would bring back the cookies. */
function withoutLeft(lines: string[], sent: string): string[] {
  // A renewal sets only the pieces that it changes: the browser puts them among those that it sent.
  const kept = [...sent.split("; "), ...lines].map(cookieOf);
  return hasLeft(kept) ? lines.filter((line) => !holdsSignIn(cookieOf(line))) : lines;
}

/** An answer of the hosted service. */
export class HostedResponse<Request extends IncomingMessage> extends ServerResponse<Request> {
  override writeHead(...given: unknown[]): this {
    const cookies = this.getHeader("set-cookie");
    if (cookies) {
      const lines = [cookies].flat().map(String);
      this.setHeader("set-cookie", withoutLeft(lines, this.req.headers.cookie ?? ""));
    }
    return super.writeHead(...(given as Parameters<ServerResponse["writeHead"]>));
  }
}
