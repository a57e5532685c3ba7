import { deviceConfig } from "../device/config.ts";
import { MODE } from "../process/mode.ts";
import type { AuthState } from "./connection.ts";
import { nextStep } from "./routing.ts";

/** Whose plan is shown: an account's (its user's id), this computer's own ("local"), or none before a sign-in. */
export function planOwner(state: AuthState | null): string | null {
  if (!state && MODE === "desktop") return "local";
  return nextStep(state) ? null : state!.user.id;
}

/** Whether nobody is signed in on this computer, nor has chosen to go without an account: no plan is shown then. */
export const isNobodyIn = (state: AuthState | null): boolean =>
  MODE === "desktop" && !state && !deviceConfig().withoutAccount;

/** Whose task notes this computer shows. */
export const floatingTaskScope = (state: AuthState | null): string | null =>
  MODE !== "desktop" || isNobodyIn(state) ? null : planOwner(state);
