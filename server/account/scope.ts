import { deviceConfig } from "../device/config.ts";
import { MODE } from "../process/mode.ts";
import type { AuthState } from "./connection.ts";
import { nextStep } from "./routing.ts";

/** Whose task notes this computer shows: an account's, those of the plan without one ("local"), or nobody's. */
export function floatingTaskScope(state: AuthState | null): string | null {
  if (MODE !== "desktop") return null;
  if (state) return nextStep(state) ? null : state.user.id;
  return deviceConfig().withoutAccount ? "local" : null;
}
