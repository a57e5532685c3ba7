import { deviceConfig } from "../device/config.ts";
import { MODE } from "../process/mode.ts";
import type { AuthState } from "./connection.ts";
import { nextStep } from "./routing.ts";

/** Whose plan is shown: an account's (its user's id), this computer's own ("local"), or none before a sign-in. */
export function planOwner(state: AuthState | null): string | null {
  if (!state && MODE === "desktop") return "local";
  return nextStep(state) ? null : state!.user.id;
}

/** Whose task notes this computer shows. Its own plan has none until somebody chose to go without an account. */
export function floatingTaskScope(state: AuthState | null): string | null {
  if (MODE !== "desktop") return null;
  return state || deviceConfig().withoutAccount ? planOwner(state) : null;
}
