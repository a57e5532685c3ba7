import { usesCloud } from "../account/connection.ts";
import { ATTENTION_KINDS, attentionWords } from "../domain/attention.ts";
import { cut } from "../domain/text.ts";
import type { EventKind, Outcome, PushKeyPair, PushSubscription, Task } from "../domain/types.ts";
import { WEBSITE } from "../domain/website.ts";
import { MODE } from "../process/mode.ts";
import { asOneRequest } from "../process/request.ts";
import { store } from "../store/facade.ts";

/* Notifications in the browsers of the account, phones included, about the sessions on this computer. */

const PUSH_KINDS: readonly EventKind[] = [...ATTENTION_KINDS, "finished"];

/** The push services of Chrome, Firefox, Safari and Edge. A message is sent to no other address. */
export const PUSH_ENDPOINT =
  /^https:\/\/(fcm\.googleapis\.com|(updates\.)?push\.services\.mozilla\.com|([a-z0-9-]+\.)+(push\.apple|notify\.windows)\.com)\/[\w:%./=+?&-]+$/;

/** Tells the user's browsers of a session's event, if it is one that the user has to know of. */
export async function pushEvent(sessionId: string, kind: EventKind, text: string): Promise<void> {
  if (MODE !== "desktop" || !PUSH_KINDS.includes(kind)) return;
  try {
    await asOneRequest(() => push(sessionId, kind, text));
  } catch (failure) {
    console.error("[ombrisk] push", failure);
  }
}

async function push(sessionId: string, kind: EventKind, text: string): Promise<void> {
  if (!(await usesCloud())) return;
  const [keys, subscriptions] = await Promise.all([store.pushKeys(), store.listPushSubscriptions()]);
  if (!keys || subscriptions.length === 0) return;
  const session = await store.getSession(sessionId);
  if (!session) return;
  const [task, report] = await Promise.all([
    store.getTask(session.taskId),
    kind === "finished" ? store.latestSessionReport(sessionId) : null,
  ]);
  const payload = JSON.stringify({
    ...pushWords(task, kind, text, report?.outcome),
    tag: `session-${sessionId}`,
    path: `/sessions?s=${sessionId}`,
  });
  const known = subscriptions.filter(({ endpoint }) => PUSH_ENDPOINT.test(endpoint));
  await Promise.all(known.map((subscription) => send(payload, subscription, keys)));
}

const DOES: Readonly<Partial<Record<EventKind, string>>> = {
  permission: "asks for your permission",
  question: "has a question for you",
  input: "has a question for you",
  waiting: "is waiting for you",
  limit: "stopped at a usage limit",
};

const ENDED: Readonly<Record<Outcome, string>> = {
  blocked: "is blocked",
  partial: "is partly done",
  done: "is finished",
};

const MOST_BODY = 240;

/** What a notification says. In a Polish browser `sw.js` has other words for how its title ends. */
export function pushWords(
  task: Pick<Task, "key" | "title"> | null,
  kind: EventKind,
  text: string,
  outcome: Outcome = "done",
) {
  const key = task?.key ?? "A session";
  const does = kind === "finished" ? ENDED[outcome] : DOES[kind];
  const body = [task?.title, text].filter(Boolean).join(" · ").replace(/\s+/g, " ").trim();
  return {
    title: does ? `${key} ${does}` : `${key} · ${attentionWords(kind)}`,
    body: body.length > MOST_BODY ? `${cut(body, MOST_BODY).trimEnd()}…` : body,
  };
}

/** Neither the message nor the browser's address may get into a log. */
async function send(payload: string, { endpoint, p256dh, auth }: PushSubscription, keys: PushKeyPair) {
  const { sendNotification } = await import("web-push");
  try {
    await sendNotification({ endpoint, keys: { p256dh, auth } }, payload, {
      vapidDetails: { subject: WEBSITE, ...keys },
      TTL: 3600,
      urgency: "high",
      timeout: 10_000,
    });
  } catch (failure) {
    const { statusCode, message } = failure as Error & { statusCode?: number };
    const isGone = statusCode === 404 || statusCode === 410;
    if (isGone) await store.removePushSubscription(endpoint).catch(() => {});
    else console.error("[ombrisk] push failed", statusCode ?? message);
  }
}

/** The public key with which browsers subscribe: the account's, made by whoever needs it first. */
export async function ensurePushKeys(): Promise<string> {
  const kept = await store.pushKeys();
  if (kept) return kept.publicKey;
  const { generateVAPIDKeys } = await import("web-push");
  const made = generateVAPIDKeys();
  await store.savePushKeys(made);
  // Another computer may have been quicker.
  return ((await store.pushKeys()) ?? made).publicKey;
}
