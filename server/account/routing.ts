import { localOrigin } from "../process/address.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import type { AuthState } from "./connection.ts";
import { isRequestId } from "./return-address.ts";
import { cloudOrigin, supabaseConfig } from "./service.ts";

const HOME = "/today";
const TARGETS = [HOME, "/login/new-password", "/settings/security", "/settings/account"];
const CONSENT = "/oauth/consent?authorization_id=";

/** The page that a sign-in still has to pass, or none when it is complete. */
export function nextStep(state: AuthState | null): "/login" | "/login/verify" | null {
  // An agent's sign-in is none for pages.
  if (!state || state.clientId) return "/login";
  return state.mfaEnabled && state.aal !== "aal2" ? "/login/verify" : null;
}

const isConsent = (target: string) => target.startsWith(CONSENT) && isRequestId(target.slice(CONSENT.length));

/** Where to go after a sign-in. Targets come from outside, so only known ones are followed. */
export function safeNext(target: string | null | undefined): string {
  return target && (TARGETS.includes(target) || isConsent(target)) ? target : HOME;
}

/** The same for who wants to go elsewhere than everybody. */
export function ownNext(target: string | null | undefined): string | undefined {
  const next = safeNext(target);
  return next === HOME ? undefined : next;
}

export function withNext(path: string, target: string | null | undefined): string {
  const next = ownNext(target);
  return next ? `${path}?next=${encodeURIComponent(next)}` : path;
}

/** Where an e-mailed link or Google sends the browser back to. */
export function callbackUrl(target: string, via?: "google"): string {
  const origin = MODE === "desktop" ? localOrigin() : process.env.OMBRISK_PUBLIC_ORIGIN && cloudOrigin();
  if (!origin) throw new Error("Set OMBRISK_PUBLIC_ORIGIN for the hosted app (see .env.example).");
  return `${origin}/auth/callback?next=${encodeURIComponent(target)}${via ? `&via=${via}` : ""}`;
}

/**
 * A sign-in that finishes in the system browser goes on in the app's window: the browser's return leaves the
 * target here, and the window takes it.
 */
const afterSignIn = processWide<{ kept: { next: string; at: number } | null }>("afterSignIn", () => ({
  kept: null,
}));
const TARGET_LIFE = 30 * 60_000;

export function rememberNext(target: string | null | undefined): void {
  afterSignIn.kept = { next: safeNext(target), at: Date.now() };
}

export function takeNext(): string {
  const { kept } = afterSignIn;
  afterSignIn.kept = null;
  return kept && Date.now() - kept.at < TARGET_LIFE ? kept.next : HOME;
}

const google = processWide<{ checked: { on: boolean; at: number } | null }>("google", () => ({
  checked: null,
}));
const GOOGLE_LIFE = 5 * 60_000;

/** Whether the cloud service offers Google sign-in. An unanswered question is a no that is asked again. */
export async function googleSignIn(): Promise<boolean> {
  const { checked } = google;
  if (checked && Date.now() - checked.at < GOOGLE_LIFE) return checked.on;
  const { url, key } = supabaseConfig();
  try {
    const response = await fetch(`${url}/auth/v1/settings`, {
      headers: { apikey: key },
      signal: AbortSignal.timeout(4_000),
    });
    const settings = response.ok ? await response.json() : null;
    google.checked = { on: settings?.external?.google === true, at: Date.now() };
    return google.checked.on;
  } catch {
    return false;
  }
}
