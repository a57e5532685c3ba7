import type { ActionResult } from "../domain/types.ts";
import { hasService } from "./service.ts";

/** A right code that was entered elsewhere ends whatever still waits for its own. */
export const ENDED_MEANWHILE = "This sign-in has ended meanwhile. Sign in again.";

const TOO_MANY = /rate limit|too many|over_request/i;

/** What people read of the sign-in service's words. The first that matches counts. */
const TEXTS: readonly [RegExp, string][] = [
  [/invalid login credentials/i, "That email and password don't match an account."],
  [/current password/i, "That isn't your current password."],
  [/session missing/i, ENDED_MEANWHILE],
  [/email not confirmed/i, "Confirm your email first: open the link we sent you."],
  [TOO_MANY, "Too many tries in a short time. Wait a few minutes and try again."],
  [
    /pwned|leaked|compromised|known to be weak/i,
    "That password appears in known data breaches. Choose another one.",
  ],
  // The service says "password should" of this too.
  [/same.*password|different from the old/i, "Choose a password you haven't used here before."],
  [/weak|password should/i, "Choose a stronger password: at least 12 characters, not a common one."],
  [
    /invalid totp|invalid code|expired|challenge/i,
    "That code didn't work. Codes change every 30 seconds; enter the current one.",
  ],
  [/insufficient_aal|aal2/i, "Enter your two-factor code first."],
];

export const authErrorText = (message: string) =>
  TEXTS.find(([words]) => words.test(message))?.[1] ?? message;

export const NO_ANSWER = "Tavrenly Cloud doesn't answer. Try again in a moment.";
const NO_SERVICE = "There is no Tavrenly Cloud yet. docs/cloud.md says how to make one of your own.";

type Refusal = { name: string; message: string; status?: number };

/** Words of the service's own come with a 500 at most, such as that an e-mail couldn't be sent. */
const isSilence = ({ name, status }: Refusal) => name === "AuthRetryableFetchError" && status !== 500;

/** Whether it says nothing of what was asked: the same may well succeed later. */
export const isPassing = (refusal: Refusal) => isSilence(refusal) || TOO_MANY.test(refusal.message);

/** What to show of a refusal by the sign-in service, or of its silence. */
export function reasonOf(refusal: Refusal): string {
  if (!isSilence(refusal)) return authErrorText(refusal.message);
  return hasService() ? NO_ANSWER : NO_SERVICE;
}

export const refusedBy = (refusal: Refusal): ActionResult => ({ ok: false, error: reasonOf(refusal) });
