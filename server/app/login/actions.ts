"use server";

import { revalidatePath } from "next/cache";
import { redirect } from "next/navigation";
import { confirmEnroll, type Enrollment, startEnroll } from "../../account/authenticators.ts";
import { readAuthState } from "../../account/connection.ts";
import { isNotSignedIn } from "../../account/not-signed-in.ts";
import { sendReset, setNewPassword } from "../../account/password.ts";
import { nextStep, withNext } from "../../account/routing.ts";
import { enterBackupCode, enterCode, signIn, signInWithGoogle, signUp } from "../../account/sign-in.ts";
import { updateDevice } from "../../device/config.ts";
import { errorText } from "../../device/failures.ts";
import type { ActionResult } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { refuse, requireDesktopWindow, textOf } from "../actions/guard.ts";

// What the sign-in forms do. An action that succeeds at it moves the page on and answers nothing.

async function carryOut<Answer extends ActionResult>(
  work: () => Promise<Answer>,
): Promise<Answer | ActionResult> {
  await requireDesktopWindow();
  const answer = await work().catch((failure) => {
    if (!isNotSignedIn(failure)) console.error("[ombrisk] signing in or out failed", failure);
    // The framework would keep its message from the browser.
    return refuse(errorText(failure));
  });
  if (!answer.redirect) return answer;
  // Pages that the window remembers were drawn for somebody else.
  revalidatePath("/", "layout");
  // An agent's request can be read only once, and the framework may ask for the next page twice.
  if (answer.redirect.startsWith("/oauth/")) return answer;
  redirect(answer.redirect);
}

export async function signInAction(email: string, password: string, next?: string): Promise<ActionResult> {
  return carryOut(() => signIn(textOf(email), textOf(password), textOf(next)));
}

/** The answer's message says that an e-mail is under way. */
export async function signUpAction(email: string, password: string, next?: string): Promise<ActionResult> {
  return carryOut(() => signUp(textOf(email), textOf(password), textOf(next)));
}

/** The answer's `url` is where the page goes on. */
export async function signInWithGoogleAction(next?: string): Promise<ActionResult> {
  return carryOut(() => signInWithGoogle(textOf(next)));
}

export async function sendResetAction(email: string): Promise<ActionResult> {
  return carryOut(() => sendReset(textOf(email)));
}

/** Without a `factorId` the code may be any authenticator's of the account. */
export async function verifyAction(code: string, factorId?: string, next?: string): Promise<ActionResult> {
  return carryOut(() => enterCode(textOf(code), textOf(factorId), textOf(next)));
}

export async function recoveryCodeAction(code: string, next?: string): Promise<ActionResult> {
  return carryOut(() => enterBackupCode(textOf(code), textOf(next)));
}

/** The first authenticator takes no code, any other one that the account has already. */
export async function startEnrollAction(code?: string): Promise<ActionResult & { enrollment?: Enrollment }> {
  return carryOut(() => startEnroll(textOf(code)));
}

/**
 * After the first authenticator a page of its own says that two-factor sign-in is on: the one with the form is read
 * again meanwhile, and sends away whoever has an authenticator.
 */
export async function confirmEnrollAction(
  factorId: string,
  code: string,
  next?: string,
): Promise<ActionResult> {
  return carryOut(async () => {
    const answer = await confirmEnroll(textOf(factorId), textOf(code));
    if (!answer.ok) return answer;
    const isFirst = (await readAuthState())?.factors.length === 1;
    return {
      ok: true,
      redirect: isFirst ? withNext("/login/setup/done", textOf(next)) : "/settings/security",
    };
  });
}

export async function setNewPasswordAction(password: string): Promise<ActionResult> {
  return carryOut(() => setNewPassword(textOf(password)));
}

/** The plan stays on this computer until the user signs in. */
export async function continueWithoutAccountAction(): Promise<void> {
  await carryOut(async () => {
    const state = await readAuthState();
    const isIn = state || MODE === "web";
    if (!isIn) updateDevice({ withoutAccount: true });
    return { ok: true, redirect: (isIn && nextStep(state)) || "/today" };
  });
}
