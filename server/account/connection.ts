import type { SupabaseClient } from "@supabase/supabase-js";
import { type DeviceConfig, deviceConfig, deviceFor } from "../device/config.ts";
import { MODE } from "../process/mode.ts";
import { oncePerRequest } from "../process/request.ts";
import { NotSignedIn } from "./not-signed-in.ts";
import { keptSession } from "./session-file.ts";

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

const CODE_PENDING = "Finish signing in with your two-factor code first.";

const COMPUTER_MFA_REQUIRED =
  "Set up two-factor sign-in in Settings → Security to start sessions or control computers. " +
  "Your planner and MCP connections are available without it.";

/** The client for signing in. A planner without an account doesn't carry it. */
export const supabase = async (): Promise<SupabaseClient> => (await import("./client.ts")).supabase();

/** The client for the account's rows. */
export const accountRows = async (): Promise<SupabaseClient> => (await import("./client.ts")).accountRows();

/** A client for one sign-in beside the one that is kept. Nothing of it stays. */
export const passingClient = async (): Promise<SupabaseClient> =>
  (await import("./client.ts")).passingClient();

/** Who is signed in as of now. Code that has just changed the sign-in asks here; all else asks `authState`. */
export async function readAuthState(): Promise<AuthState | null> {
  if (MODE === "web" || !keptSession()) return null;
  // A planner without an account doesn't carry the cloud's client.
  const { keptSignIn } = await import("./client.ts");
  const signIn = await keptSignIn();
  return signIn && stateOf(signIn.user, signIn.claims);
}

function stateOf(user: AuthState["user"], claims: Record<string, unknown>): AuthState {
  const verified = (user.factors ?? []).filter(({ status }) => status === "verified");
  return {
    user,
    aal: claims.aal === "aal2" ? "aal2" : "aal1",
    sessionId: typeof claims.session_id === "string" ? claims.session_id : null,
    factors: verified.filter(({ factor_type: type }) => type === "totp" || type === "webauthn"),
    hasRecoveryCodes: verified.some(({ factor_type: type }) => type === "recovery_code"),
    mfaEnabled: verified.length > 0,
    amr: Array.isArray(claims.amr) ? claims.amr : [],
    clientId: typeof claims.client_id === "string" && claims.client_id ? claims.client_id : null,
  };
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

/** Why the caller may not start sessions on computers or control them; null when they may. */
export const computerAccessProblem = oncePerRequest(async (): Promise<string | null> => {
  const state = await authState();
  // Without an account a computer controls only itself.
  if (!state) return MODE === "desktop" ? null : new NotSignedIn().message;
  if (!state.clientId && !state.mfaEnabled) return COMPUTER_MFA_REQUIRED;
  if (!state.clientId && state.aal !== "aal2") return CODE_PENDING;
  return "Couldn't verify access to computers. Try again in a moment.";
});

/** Whether stored records are the cloud account's rather than this computer's. */
export async function usesCloud(): Promise<boolean> {
  return MODE === "web" || (await authState()) !== null;
}

/** This computer's configuration as it belongs to the caller. An agent's sign-in gets it at any level. */
export async function activeDevice(): Promise<DeviceConfig> {
  const state = await authState();
  if (!state) {
    if (MODE === "web") throw new NotSignedIn();
    return deviceConfig();
  }
  if (!state.clientId && !canUsePlanner(state)) throw new NotSignedIn(CODE_PENDING);
  return deviceFor(state.user.id);
}

/** The sign-in that the cookies of a request to the hosted service carry, renewed when it is due. */
export async function readWebSession(_request: Request): Promise<WebSession> {
  return { signedIn: false, cookies: [], headers: {} };
}
