import { codeFreshUntil, refusedStepUp, STEP_UP_REFUSED, verifyCode } from "../../account/codes.ts";
import { authState, supabase } from "../../account/connection.ts";
import { errorText } from "../../device/failures.ts";
import type { ActionResult } from "../../domain/types.ts";

/* What reaches another computer needs a two-factor code from the last few minutes. */

const NEEDS_CODE = "Enter a current two-factor code.";

const askForCode = (error: string): ActionResult => ({ ok: false, error, needCode: true });

/** Why it can't be done yet. A code that is given is used up. */
export async function stepUpProblem(code: string): Promise<ActionResult | null> {
  if (code.trim()) {
    const problem = await verifyCode(await supabase(), code);
    return problem === null ? null : askForCode(problem);
  }
  const isFresh = (codeFreshUntil(await authState()) ?? 0) > Date.now();
  return isFresh ? null : askForCode(NEEDS_CODE);
}

/** The answer when the account itself wants a fresh code; null when it failed for another reason. */
export function stepUpRefusal(failure: unknown, code: string, without = NEEDS_CODE): ActionResult | null {
  if (!refusedStepUp(errorText(failure))) return null;
  return askForCode(code.trim() ? STEP_UP_REFUSED : without);
}
