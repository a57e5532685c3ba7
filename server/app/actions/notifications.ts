import { usesCloud } from "../../account/connection.ts";
import { errorText } from "../../device/failures.ts";
import { shownName } from "../../domain/text.ts";
import type { ActionResult, PushSubscription } from "../../domain/types.ts";
import { ensurePushKeys, PUSH_ENDPOINT } from "../../sessions/push.ts";
import { store } from "../../store/facade.ts";
import { refreshAndAnswer, refuse, textOf } from "./guard.ts";

const NO_ACCOUNT = "Notifications on your phone and in the browser come with Tavrenly Cloud.";

/** The key with which a browser lets the account's computers notify it. */
export async function pushKeyAction(): Promise<ActionResult> {
  if (!(await usesCloud())) return refuse(NO_ACCOUNT);
  try {
    return { ok: true, publicKey: await ensurePushKeys() };
  } catch (failure) {
    return refuse(errorText(failure));
  }
}

export async function savePushSubscriptionAction(
  given: Omit<PushSubscription, "createdAt">,
): Promise<ActionResult> {
  if (!(await usesCloud())) return refuse(NO_ACCOUNT);
  const { endpoint, p256dh, auth, label } = given ?? {};
  const areKeys = typeof p256dh === "string" && typeof auth === "string";
  if (!areKeys || !PUSH_ENDPOINT.test(textOf(endpoint))) {
    return refuse("This browser's push service isn't one Tavrenly sends to.");
  }
  try {
    await store.addPushSubscription({ endpoint, p256dh, auth, label: shownName(label) });
  } catch (failure) {
    return refuse(errorText(failure));
  }
  return refreshAndAnswer({ ok: true, message: "Notifications are on in this browser." });
}

export async function removePushSubscriptionAction(endpoint: string): Promise<ActionResult> {
  if (typeof endpoint !== "string" || !(await usesCloud())) return refuse(NO_ACCOUNT);
  try {
    await store.removePushSubscription(endpoint);
  } catch (failure) {
    return refuse(errorText(failure));
  }
  return refreshAndAnswer({ ok: true, message: "Notifications are off there." });
}
