import { actions } from "../actions.ts";

/** What lets the account's computers notify this browser, if anything does. */
export async function subscriptionHere(): Promise<PushSubscription | null> {
  const registration = await navigator.serviceWorker?.getRegistration("/");
  return (await registration?.pushManager.getSubscription()) ?? null;
}

/** In milliseconds. A push service out of reach mustn't keep anybody signed in. */
const PATIENCE = 2000;

/** Should it fail, the account still forgets this browser. */
export async function unsubscribeHere(): Promise<void> {
  const ended = subscriptionHere().then((subscription) => subscription?.unsubscribe());
  const late = new Promise((over) => setTimeout(over, PATIENCE));
  await Promise.race([ended, late]).catch(() => {});
}

/** The account forgets the browsers of a sign-in with it: their notifications tell of tasks. */
export async function signOut() {
  await unsubscribeHere();
  return actions.signOutAction();
}
