import { oncePerRequest } from "../device/request.ts";

export type Mode = "desktop" | "web";

/** Where this server runs: on its user's computer, or as the hosted service. */
export const MODE: Mode = process.env.OMBRISK_MODE === "web" ? "web" : "desktop";

/** Laid over whatever the cloud client asks for, so a session cookie never reaches a script or a plain connection. */
export const COOKIE_OPTIONS = { httpOnly: true, secure: true, sameSite: "lax", path: "/" } as const;

export type RenewedCookie = {
  name: string;
  value: string;
  maxAge?: number;
  expires?: Date;
} & Partial<typeof COOKIE_OPTIONS>;

/** What a request's session cookies say; reading them may renew them. */
export type WebSession = { signedIn: boolean; cookies: RenewedCookie[]; headers: Record<string, string> };

export type Factor = {
  id: string;
  factor_type: string;
  status: string;
  created_at: string;
  friendly_name?: string;
};

/** Who is signed in and how far. Nobody signed in is null. */
export type AuthState = {
  user: { id: string; email?: string; factors?: Factor[] };
  aal: "aal1" | "aal2";
  sessionId: string | null;
  /** Verified authenticators and security keys; backup codes are not among them. */
  factors: Factor[];
  hasRecoveryCodes: boolean;
  mfaEnabled: boolean;
  amr: { method: string; timestamp: number }[];
  /** Set when an agent's own sign-in is used instead of the person's. */
  clientId: string | null;
};

/** Told apart by its name: the framework loads this module more than once. */
export class NotSignedIn extends Error {
  override name = "NotSignedIn";
  constructor(message = "Sign in to Tavrenly first.") {
    super(message);
  }
}

const CODE_PENDING = "Finish signing in with your two-factor code first.";

export async function readAuthState(): Promise<AuthState | null> {
  return null;
}

/** Who is signed in, read once for each request. */
export const authState = oncePerRequest(readAuthState);

export function canUsePlanner(state: AuthState | null): boolean {
  return state !== null && !state.clientId && (state.aal === "aal2" || !state.mfaEnabled);
}

export async function requirePlannerAccess(): Promise<AuthState> {
  const state = await authState();
  if (state && canUsePlanner(state)) return state;
  throw new NotSignedIn(state ? CODE_PENDING : undefined);
}

/** Stricter than planner access: an account without a second factor is refused too. */
export async function requireAal2(): Promise<AuthState> {
  const state = await authState();
  if (!state) throw new NotSignedIn();
  if (state.clientId || state.aal !== "aal2") throw new NotSignedIn(CODE_PENDING);
  return state;
}

/** Whether stored records are the cloud account's rather than this computer's. */
export async function usesCloud(): Promise<boolean> {
  return MODE === "web" || (await authState()) !== null;
}

/** Reads, and renews when it is due, the sign-in that a request's cookies carry. */
export async function readWebSession(_request: Request): Promise<WebSession> {
  return { signedIn: false, cookies: [], headers: {} };
}
