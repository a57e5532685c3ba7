import { readJson, recordOf } from "../domain/json.ts";

/** Laid over whatever the cloud client asks for, so a session cookie never reaches a script or a plain connection. */
export const COOKIE_OPTIONS = { httpOnly: true, secure: true, sameSite: "lax", path: "/" } as const;

export type RenewedCookie = {
  name: string;
  value: string;
  maxAge?: number;
  expires?: Date;
} & Partial<typeof COOKIE_OPTIONS>;

/** What a request's session cookies say; reading them may renew them. */
export type WebSession = {
  /** Null while nobody can tell. */
  signedIn: boolean | null;
  cookies: RenewedCookie[];
  headers: Record<string, string>;
};

/** The access token of the sign-in that a browser keeps. */
export function tokenIn(kept: string): string {
  const session = readJson(Buffer.from(kept.replace("base64-", ""), "base64url").toString());
  return String(recordOf(session)?.access_token);
}
