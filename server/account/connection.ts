import { join } from "node:path";
import { type DeviceConfig, deviceConfig, deviceFor } from "../device/config.ts";
import { dataDir } from "../device/data-dir.ts";
import { readSecureJson } from "../device/protected-files.ts";
import { MODE } from "../process/mode.ts";
import { oncePerRequest } from "../process/request.ts";

/** The cloud service. Its product addresses end in `.example`, which reaches nobody, until the service exists. */
export const supabaseConfig = () => ({
  url: process.env.SUPABASE_URL || "https://cloud.tavrenly.example",
  key: process.env.SUPABASE_PUBLISHABLE_KEY || "publishable-key",
});

/** Where the hosted app answers, without a final "/". */
export function cloudOrigin(): string {
  const { OMBRISK_PUBLIC_ORIGIN, OMBRISK_CLOUD_ORIGIN } = process.env;
  return (OMBRISK_PUBLIC_ORIGIN || OMBRISK_CLOUD_ORIGIN || "https://app.tavrenly.example").replace(
    /\/+$/,
    "",
  );
}

/** The hosted MCP endpoint, to which a signed-in desktop connects its agents. */
export const cloudMcpUrl = () => `${cloudOrigin()}/api/mcp`;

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
class NotSignedIn extends Error {
  override name = "NotSignedIn";
  constructor(message = "Sign in to Tavrenly first.") {
    super(message);
  }
}

const CODE_PENDING = "Finish signing in with your two-factor code first.";
const UNVERIFIED = "Couldn't verify your Tavrenly sign-in. Try again in a moment, or sign out.";

const COMPUTER_MFA_REQUIRED =
  "Set up two-factor sign-in in Settings → Security to start sessions or control computers. " +
  "Your planner and MCP connections are available without it.";

/** Who is signed in as of now. Code that has just changed the sign-in asks here; all else asks `authState`. */
async function readAuthState(): Promise<AuthState | null> {
  if (MODE === "web") return null;
  // A sign-in that can't be verified must not open this computer's own planner in the account's place.
  if (readSecureJson(join(dataDir(), "session.json")) !== null) throw new NotSignedIn(UNVERIFIED);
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
