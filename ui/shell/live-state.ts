import { useSyncExternalStore } from "react";
import type { AppState, LaunchStatus } from "../../server/domain/types.ts";
import { send } from "./events.ts";

/** One request to start, resume or change a session on another computer. */
export type LaunchRequestView = AppState["requests"][number];

/** What the window knows of agents at work here and on other computers. Replaced at every change, never changed in place. */
export type LaunchState = {
  requests: LaunchRequestView[];
  /** Until when the last two-factor code counts as fresh. */
  codeFreshUntil: number | null;
  /** The agents' questions that wait for an answer. */
  asks: AppState["asks"];
};

const OPTIMISTIC_FOR = 60_000;
const SHOWN_AFTER = 600_000;

const EMPTY: LaunchState = { requests: [], codeFreshUntil: null, asks: [] };

let state = EMPTY;
let listed: LaunchRequestView[] = [];
/** Sent from this window and not listed by the server yet, the newest last. */
const sent = new Map<string, { view: LaunchRequestView; at: number }>();
const dismissed = new Set<string>();
const subscribers = new Set<() => void>();

function change(changes: Partial<LaunchState>) {
  state = { ...state, ...changes };
  for (const tell of subscribers) tell();
}

const merged = () => [...[...sent.values()].reverse().map(({ view }) => view), ...listed];

/** Takes what the state route answered, whatever that is. */
export function publishLaunchState(answer: Partial<AppState> | null): void {
  listed = Array.isArray(answer?.requests) ? answer.requests : [];
  const known = new Set(listed.map(({ id }) => id));
  for (const [id, { at }] of sent) if (known.has(id) || Date.now() - at > OPTIMISTIC_FOR) sent.delete(id);
  change({
    requests: merged(),
    codeFreshUntil: typeof answer?.codeFreshUntil === "number" ? answer.codeFreshUntil : null,
    asks: Array.isArray(answer?.asks) ? answer.asks : [],
  });
}

/** Shows a request that this window has just sent, and asks how it goes. */
export function noteSentRequest(view: LaunchRequestView): void {
  sent.delete(view.id);
  sent.set(view.id, { view, at: Date.now() });
  change({ requests: merged() });
  pollLaunchState();
}

/** Asks the server for the state now. */
export const pollLaunchState = () => send("tavrenly:poll-state");

export function dismissRequest(id: string): void {
  dismissed.add(id);
  change({});
}

/** A request lapses by this window's clock, also when the server hasn't been asked since. */
export function statusAt({ status, expiresAt }: LaunchRequestView, now: number): LaunchStatus {
  return status === "pending" && Date.parse(expiresAt) <= now ? "expired" : status;
}

export function requestShown(request: LaunchRequestView, now: number): boolean {
  if (dismissed.has(request.id)) return false;
  const over = Date.parse(request.decidedAt ?? request.expiresAt);
  return statusAt(request, now) === "pending" || now - over < SHOWN_AFTER;
}

function subscribe(tell: () => void): () => void {
  subscribers.add(tell);
  return () => subscribers.delete(tell);
}

export const launchState = () => state;

export const useLaunchState = () => useSyncExternalStore(subscribe, launchState, () => EMPTY);
