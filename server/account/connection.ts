import { type DeviceConfig, deviceConfig, deviceFor, deviceOfVisitor } from "../device/config.ts";
import { byText } from "../domain/text.ts";
import { MODE } from "../process/mode.ts";
import { oncePerRequest } from "../process/request.ts";
import { NotSignedIn } from "./not-signed-in.ts";
import { hasHost } from "./service.ts";
import { readSignInFile } from "./sign-in-file.ts";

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

/** Another text once somebody may see another plan. A sign-in that has ended, or needs a new code, reads an empty one. */
export function standingOf(state: AuthState | null): string {
  const proofs = state?.amr.map(({ timestamp }) => timestamp) ?? [];
  return [state?.user.id, state?.sessionId, state?.aal, ...proofs].join();
}

const CODE_PENDING = "Finish signing in with your two-factor code first.";

const COMPUTER_MFA_REQUIRED =
  "Set up two-factor sign-in in Settings → Security to start sessions or control computers. " +
  "Your planner and MCP connections are available without it.";

/** A planner without an account doesn't carry the cloud's client. */
const client = () => import("./client.ts");

export const supabase = async () => (await client()).supabase();

/** Who is signed in, read once for each request. */
export const authState = oncePerRequest(async (): Promise<AuthState | null> => {
  if (MODE === "desktop" && !readSignInFile()) return null;
  const signIn = await (await client()).currentSignIn();
  const state = signIn && stateOf(signIn.user, signIn.claims);
  // From then on the agents of whoever was signed in before are strangers here.
  if (MODE === "desktop" && canUsePlanner(state)) deviceFor(state!.user.id);
  return state;
});

/** Who is signed in as of now, for code that has just changed it. What follows in its request knows it too. */
export const readAuthState = () => authState.anew();

function stateOf(user: AuthState["user"], claims: Record<string, unknown>): AuthState {
  const verified = (user.factors ?? []).filter(({ status }) => status === "verified");
  return {
    user,
    aal: claims.aal === "aal2" ? "aal2" : "aal1",
    sessionId: typeof claims.session_id === "string" ? claims.session_id : null,
    // The service puts the one that was used last at another place.
    factors: verified
      .filter(({ factor_type: type }) => type === "totp" || type === "webauthn")
      .sort((one, other) => byText(one.created_at, other.created_at)),
    hasRecoveryCodes: verified.some(({ factor_type: type }) => type === "recovery_code"),
    mfaEnabled: verified.length > 0,
    amr: Array.isArray(claims.amr) ? claims.amr : [],
    clientId: typeof claims.client_id === "string" && claims.client_id ? claims.client_id : null,
  };
}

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
  // Why a request failed is no matter here: nobody starts anything then.
  const { data, error } = await (await client()).accountRows().rpc("can_control_computers");
  if (error) return "Couldn't verify access to computers. Try again in a moment.";
  if (data === true) return null;
  return state.clientId
    ? "This connection has planner access only. Set up two-factor sign-in, sign in again, then reconnect it to control computers."
    : "To control computers after setting up two-factor sign-in, sign out and sign in again with your code.";
});

/**
 * Another text after each change in the account, but for its computers' signs of life, and whenever the sign-in here is
 * another or was renewed. Null when the account doesn't answer, or no longer to this sign-in.
 */
export async function accountVersion(): Promise<string | null> {
  if (!readSignInFile()) return null;
  try {
    const token = await (await import("./desktop-client.ts")).keptToken();
    const rows = (await client()).accountRows();
    const { data } = await rows.from("user_state").select("version").maybeSingle();
    return token && data && `${token} ${data.version}`;
  } catch {
    return null;
  }
}

/** Whether stored records are the cloud account's rather than this computer's. */
export async function usesCloud(): Promise<boolean> {
  return MODE === "web" || (await authState()) !== null;
}

/** Whether agents are connected to the account's hosted planner rather than to this computer's, which serves any plan. */
export async function agentsSignIn(): Promise<boolean> {
  return MODE === "web" || (hasHost() && (await usesCloud()));
}

/** This computer's configuration as it belongs to the caller. An agent's sign-in gets it at any level. */
export async function activeDevice(): Promise<DeviceConfig> {
  const state = await authState();
  if (!state) {
    if (MODE === "web") throw new NotSignedIn();
    return deviceConfig();
  }
  if (!state.clientId && !canUsePlanner(state)) throw new NotSignedIn(CODE_PENDING);
  return MODE === "web" ? deviceOfVisitor(state.user.id) : deviceConfig();
}
