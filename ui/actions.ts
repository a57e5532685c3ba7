import type { plannerActions } from "../server/app/actions/index.ts";
import { loadPageMeant, onPageAsked } from "./shell/refresh.ts";

type Actions = typeof plannerActions;
type Caller = {
  [Name in keyof Actions]: Actions[Name] extends (...given: infer Given) => Promise<infer Answer>
    ? (...given: Given) => Promise<Answer>
    : never;
};

/**
 * The server's actions by name. Call them inside `run` of `useAction`: it shows the outcome and, when an answer
 * asked for it, has the page read its data again.
 */
export const actions = new Proxy({} as Caller, {
  get:
    (_, name: keyof Actions) =>
    (...given: unknown[]) => {
      // By the time that it is its turn, the page may show another one.
      const call = { name, given, of: plan };
      return hear(call) ? make(call) : Promise.resolve({ ok: true });
    },
});

export type Call = {
  name: keyof Actions;
  given: unknown[];
  /** The plan whose records it is about. */
  of: string;
  /** The server does what has the same one once. The browser has a cookie of this name when it is done. */
  receipt?: string;
};

/** Hears of a call before it is made, and may give it a receipt. Answers whether it is to be made now. */
type Hear = (call: Call) => boolean;

let hear: Hear = () => true;

export function hearCalls(by: Hear): void {
  hear = by;
}

/** Has `by` alone hear of the calls that `within` makes. */
export function hearCallsOf<Answer>(within: () => Answer, by: Hear): Answer {
  const before = hear;
  hear = by;
  try {
    return within();
  } finally {
    hear = before;
  }
}

/** For a call that was noted, too: it may be made again. */
export function make(call: Call): Promise<unknown> {
  const send = () => request(call);
  const turn = TURNS[call.name];
  if (turn === "at once") return send();
  return turn === "after all" ? afterAll(send) : inTurn(turn ?? recordOf(call.name, call.given[0]), send);
}

/**
 * Calls about one record, which their first argument names, go one after another, and so do those of one name about
 * several records, such as their new order. All others go side by side, but for these.
 */
const TURNS: Partial<Record<keyof Actions, "at once" | "after all" | "order of projects">> = {
  // They change nothing of the plan, and may take long.
  taskModelsAction: "at once",
  findWorkAction: "at once",
  checkDeviceAction: "at once",
  connectAgentAction: "at once",

  // An agent reads what was changed before it starts, here or on another computer.
  startSessionAction: "after all",
  resumeSessionAction: "after all",
  reopenSessionAction: "after all",
  requestChangesAction: "after all",
  approveLaunchAction: "after all",
  requestSessionAction: "after all",
  requestResumeAction: "after all",
  requestChangesRemoteAction: "after all",

  moveProjectsAction: "order of projects",
  reorderProjectsAction: "order of projects",
};

/** A task and an activity may have the same number: one then waits without need. */
const recordOf = (name: string, id: unknown) =>
  typeof id === "number" || typeof id === "string" ? String(id) : name;

/** Whether the call is about records that this page shows, too. */
export const isOfPlan = ({ of }: Call) => of === plan;

/** The last call about each record, until it is answered. */
const unanswered = new Map<string, Promise<unknown>>();

/** An answer may take long. A call that waited so long arrives later all the same. */
const LONGEST_TURN = 3_000;

/** Settles when the page is about to go: nothing can wait then. */
let leaving = nextLeave();

function nextLeave(): Promise<void> {
  return new Promise((leave) => {
    const onLeave = () => {
      leave();
      // A link that opens another program only looks like leaving.
      setTimeout(() => {
        leaving = nextLeave();
      });
    };
    for (const event of ["beforeunload", "pagehide"])
      globalThis.addEventListener?.(event, onLeave, { once: true });
  });
}

const longEnough = () => new Promise((over) => setTimeout(over, LONGEST_TURN));

/** Waits for every call before it and holds none back: a start may take long. */
function afterAll(send: () => Promise<unknown>): Promise<unknown> {
  if (unanswered.size === 0) return send();
  return Promise.race([Promise.allSettled(unanswered.values()), longEnough(), leaving]).then(send);
}

/**
 * Calls about one record go one after another: the browser sends side by side, and the first of two quick saves
 * could arrive last and be what is kept.
 */
function inTurn(record: string, send: () => Promise<unknown>): Promise<unknown> {
  const before = unanswered.get(record);
  const answer = before ? Promise.race([before, longEnough(), leaving]).then(send, send) : send();
  unanswered.set(record, answer);
  const forget = () => {
    if (unanswered.get(record) === answer) unanswered.delete(record);
  };
  answer.then(forget, forget);
  return answer;
}

let isGone = false;

globalThis.addEventListener?.("pagehide", () => (isGone = true), true);
globalThis.addEventListener?.("pageshow", () => (isGone = false), true);

/** Whether another page takes this one's place right now, or none. */
export const isPageGone = () => isGone;

let plan = "";

/** Tells whose records the page shows from now on: the server changes none of another plan. */
export function showPlan(shown = ""): void {
  plan = shown;
}

let refreshes = 0;

/** How many answers so far asked for a refresh. The runner compares, so an operation may answer what it likes. */
export const refreshesAsked = () => refreshes;

const TIME_TO_READ = 2_000;

/** For a page that is older than the server: loads it anew, once the user has read the answer, unless they leave it. */
export function loadAgain(): string {
  const timer = setTimeout(loadPageMeant, TIME_TO_READ);
  leaving.then(() => clearTimeout(timer));
  return "Tavrenly was updated. This page loads again; then repeat your change.";
}

/** For pages that are gone browsers send no more than 64 kB at a time. Some of it is left for a second, short call. */
const SENT_AFTER_THE_PAGE = 60_000;

export const NO_ANSWER = "Tavrenly doesn't answer. Try again in a moment.";

/** A call failed for want of an answer, or since its page is too old: it may well succeed later. */
export class NoAnswer extends Error {}

async function request({ name, given, of, receipt = "" }: Call): Promise<unknown> {
  const body = JSON.stringify(given);
  const response = await fetch(`/api/actions/${name}`, {
    method: "POST",
    headers: {
      "Content-Type": "application/json",
      // The page after this one would make the same call, and there may be none.
      "x-tavrenly-build": isGone ? "" : (process.env.TAVRENLY_BUILD ?? ""),
      "x-tavrenly-plan": of,
      "x-tavrenly-receipt": receipt,
    },
    body,
    keepalive: new Blob([body]).size < SENT_AFTER_THE_PAGE,
  }).catch(() => {
    throw new NoAnswer(NO_ANSWER);
  });
  // What isn't JSON comes from somebody between the page and the server.
  const answer = await response.json().catch(() => undefined);

  if (response.status === 409) throw new NoAnswer(loadAgain());
  if (answer?.refresh) refreshes += 1;
  // A server is there, but the account isn't, or the planner behind it.
  if (response.status >= 502) throw new NoAnswer(answer?.error ?? NO_ANSWER);
  if (!response.ok || answer === undefined) throw new Error(answer?.error ?? "Something went wrong");

  if (answer?.redirect) {
    location.assign(answer.redirect);
    // The operation stays unfinished, and its controls disabled, until the new page is there. Another app's address
    // leaves the page where it is.
    if (/^(\/|https?:)/i.test(answer.redirect)) {
      onPageAsked(answer.redirect);
      return new Promise(() => {});
    }
  }
  return answer;
}
