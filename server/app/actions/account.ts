import { removeFactor } from "../../account/authenticators.ts";
import { requireAal2 } from "../../account/connection.ts";
import { deleteAccount, sendDeletionLink } from "../../account/deletion.ts";
import { changePassword } from "../../account/password.ts";
import { signOut, signOutEverywhere } from "../../account/sign-out.ts";
import { deviceConfig } from "../../device/config.ts";
import { errorText } from "../../device/failures.ts";
import type { ActionResult } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { store } from "../../store/facade.ts";
import { refreshAndAnswer, refuse, textOf } from "./guard.ts";

/** The only action that works also when nobody can tell who is signed in. */
export async function signOutAction(): Promise<ActionResult> {
  return signOut();
}

export async function signOutEverywhereAction(): Promise<ActionResult> {
  return signOutEverywhere();
}

/** Without two-factor sign-in the code is empty. */
export async function changePasswordAction(
  current: string,
  password: string,
  code: string,
): Promise<ActionResult> {
  return refreshAndAnswer(await changePassword(textOf(current), textOf(password), textOf(code)));
}

/** The code is one of another authenticator of the account. */
export async function removeFactorAction(factorId: string, code: string): Promise<ActionResult> {
  return refreshAndAnswer(await removeFactor(textOf(factorId), textOf(code)));
}

/** Signs a computer out of the account. */
export async function revokeDeviceAction(deviceId: string): Promise<ActionResult> {
  await requireAal2();
  try {
    await store.revokeDevice(textOf(deviceId));
  } catch (failure) {
    return refuse(errorText(failure));
  }
  if (MODE === "desktop" && deviceId === deviceConfig().deviceId) return signOut();
  return refreshAndAnswer({ ok: true, message: "Signed out that computer." });
}

export async function sendDeletionLinkAction(): Promise<ActionResult> {
  return sendDeletionLink();
}

/**
 * `proof` is a code with two-factor sign-in, else the current password, or empty after the link of
 * `sendDeletionLinkAction`.
 */
export async function deleteAccountAction(proof: string, email: string): Promise<ActionResult> {
  return deleteAccount(textOf(proof), textOf(email));
}
