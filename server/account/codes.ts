import type { AuthState } from "./connection.ts";

const CODE_METHODS = ["totp", "mfa/totp", "webauthn", "mfa/webauthn"];
const FRESH_MS = 240_000;

/** Whether the message says that the cloud wants a fresh two-factor code before it does what was asked. */
export const refusedStepUp = (message: string) => /row-level security|two-factor code first/i.test(message);

/** Until when the last two-factor code counts as fresh, in milliseconds since the epoch. */
export function codeFreshUntil(state: AuthState | null): number | null {
  const times = (state?.amr ?? [])
    .filter(({ method, timestamp }) => CODE_METHODS.includes(method) && Number.isFinite(timestamp))
    .map(({ timestamp }) => timestamp);
  const latest = Math.max(0, ...times);
  return latest ? latest * 1000 + FRESH_MS : null;
}
