import type { Translator } from "../../server/domain/translate.ts";

/* Notifications in the browser that shows the page. */

export type PushState = "checking" | "unsupported" | "install" | "blocked" | "off" | "on";

type Facts = {
  /** The desktop app's window, where the app itself notifies. */
  isApp: boolean;
  /** Whether the browser offers pages what push takes. */
  canPush: boolean;
  userAgent: string;
  /** The page was opened from the phone's Home Screen. */
  isInstalled: boolean;
  permission: NotificationPermission;
  /** The address at which the browser can be pushed to, and those that the account knows. */
  endpoint: string | null;
  known: readonly string[];
};

export function pushState(facts: Facts): PushState {
  const { isApp, canPush, userAgent, isInstalled, permission, endpoint, known } = facts;
  if (isApp) return "unsupported";
  if (!canPush) return /iPhone|iPad/.test(userAgent) && !isInstalled ? "install" : "unsupported";
  if (endpoint !== null && known.includes(endpoint)) return "on";
  return permission === "denied" ? "blocked" : "off";
}

const SYSTEMS = /* not translated */ [
  ["iPhone", "iPhone"],
  ["iPad", "iPad"],
  ["Android", "Android"],
  ["Mac OS X", "Mac"],
  ["Windows", "Windows"],
  ["Linux", "Linux"],
] as const;

/** Most browsers also name those that they want to be taken for, so the order counts. */
const BROWSERS = /* not translated */ [
  ["Edg/", "Edge"],
  ["Firefox/", "Firefox"],
  ["Chrome/", "Chrome"],
  ["CriOS/", "Chrome"],
  ["Safari/", "Safari"],
] as const;

/** What the account's other browsers call this one. */
export function browserLabel(userAgent: string, t: Translator): string {
  const named = (names: readonly (readonly [string, string])[]) =>
    names.find(([part]) => userAgent.includes(part))?.[1];
  const [browser, system] = [named(BROWSERS) ?? t("Browser"), named(SYSTEMS)];
  return system ? t("{0} on {1}", [browser, system]) : browser;
}

export const canPush = () =>
  "serviceWorker" in navigator && "PushManager" in globalThis && "Notification" in globalThis;

/** Lets whoever has the account's keys notify this browser. */
export async function subscribe(publicKey: string): Promise<PushSubscription> {
  await navigator.serviceWorker.register("/sw.js", { scope: "/" });
  const { pushManager } = await navigator.serviceWorker.ready;
  const key = Uint8Array.from(atob(publicKey.replaceAll("-", "+").replaceAll("_", "/")), (character) =>
    character.charCodeAt(0),
  );
  const standing = await pushManager.getSubscription();
  const itsKey = standing?.options.applicationServerKey;
  if (standing && (!itsKey || String(new Uint8Array(itsKey)) === String(key))) return standing;
  // It was made for another account.
  await standing?.unsubscribe();
  return pushManager.subscribe({ userVisibleOnly: true, applicationServerKey: key });
}
