import { useEffect, useEffectEvent, useLayoutEffect, useSyncExternalStore } from "react";
import { TASK_GONE } from "../../server/domain/tasks.ts";
import type { ActionResult } from "../../server/domain/types.ts";
import { type Call, hearCalls, hearCallsOf, isOfPlan, isPageGone, make, NoAnswer } from "../actions.ts";
import type { useAction } from "./action.ts";
import { desktop } from "./bridge.ts";
import { send as tell } from "./events.ts";
import { navigation } from "./history.ts";

/*
 * What the user typed stays until the server has it, whatever the page reads, closes or loads again meanwhile.
 *
 * A text is written until its field is left. Then it is sent, by a call that is made again until an answer comes: once
 * the server is heard of, as the page goes, and on the next page. However often that is, the server does it once. What
 * it takes is forgotten here, and what it refuses is written again.
 */

export type Typed = {
  /** The name of its field. What was chosen as its page went has none. */
  field: string;
  text: string;
  /** The stored text that it began with, empty for what is added to a list. Others are sent by their user alone. */
  from?: string;
  /** None while it is written. */
  is?: "sent" | "refused";
  /**
   * What saves it, once it is sent. What its page leaves half written has one, too: the next page makes it if the field
   * doesn't come back.
   */
  call?: Call;
};

export type Run = ReturnType<typeof useAction>["run"];

const KEY = "tavrenly:texts";

/** Whoever reads that they should try again would write it twice. */
const SAVED_LATER = "Tavrenly doesn't answer. What you wrote is saved once it does.";

/** More than anybody is in the middle of writing. */
const MOST = 100;

/** The desktop app shows the planner in one window, where what was typed outlasts the app. Browsers have many. */
export const storage = () => (desktop() ? localStorage : sessionStorage);

/** The newest last. */
let texts: readonly Typed[] = [];

/**
 * Whose plan the window shows, and so whose all this is: task 12 of an account is another than this computer's. What
 * was typed for somebody else waits in the browser until their plan is shown again.
 */
let owner: string | undefined;

/** The window loads anew for another owner. Until it has, its fields show that one's texts. */
let isOver = false;

export const ownersKey = (key: string) => `${key} of ${owner}`;

/** Belongs before all that shows what was typed. False in a window that has shown somebody else's plan. */
export function keepTextsOf(shown: string): boolean {
  // The server draws the pages of many.
  if (typeof window === "undefined") return true;
  if (owner === undefined) {
    owner = shown;
    keepAll([...leftBefore(), ...leftAt(ownersKey(KEY)), ...texts]);
  }
  isOver ||= owner !== shown;
  return !isOver;
}

function leftAt<Left = Typed>(key: string): Left[] {
  try {
    return JSON.parse(storage().getItem(key) ?? "[]");
  } catch {
    return [];
  }
}

/** Pages from before an update may have left texts in an older form: by field, some on their way to replace a stored one. */
function leftBefore(): Typed[] {
  const key = ownersKey("tavrenly:typed-texts");
  type Left = [string, { text: string; from?: string; replaces?: string; receipt?: string }];
  const left = leftAt<Left>(key).filter(([, { receipt }]) => !hasArrived(receipt));
  storage().removeItem(key);
  return left.map(([field, { text, from, replaces, receipt }]) => ({
    field,
    text,
    from: from ?? replaces ?? (receipt && ""),
  }));
}

const watchers = new Set<() => void>();

function watch(watcher: () => void) {
  watchers.add(watcher);
  return () => {
    watchers.delete(watcher);
  };
}

function keepAll(next: readonly Typed[]): void {
  if (isOver) return;
  texts = next;
  for (const watcher of watchers) watcher();
  try {
    storage().setItem(ownersKey(KEY), JSON.stringify(texts.slice(-MOST)));
  } catch {
    // The browser has no room for a whole book. What it kept before would come back as if it were newer.
    storage().removeItem(ownersKey(KEY));
  }
}

/** Puts a text in the place of another one, unless somebody has taken that, or behind all. */
export function keep(before: Typed | undefined, next?: Typed): void {
  const at = before ? texts.indexOf(before) : texts.length;
  if (at >= 0 && (before || next)) keepAll(texts.toSpliced(at, before ? 1 : 0, ...(next ? [next] : [])));
}

/** The texts for which this page makes a call right now. */
const underWay = new WeakSet<Typed>();

/** What has yet to be sent from a field, or sent again. */
export const unsentIn = (field: string): Typed[] =>
  texts.filter((typed) => typed.field === field && !underWay.has(typed));

/** What is being written in a field. */
export function writtenIn(field: string): Typed | undefined {
  const newest = texts.findLast((typed) => typed.field === field);
  return newest?.is === "sent" ? undefined : newest;
}

export const isSentFrom = (field: string) =>
  texts.some((typed) => typed.field === field && typed.is === "sent");

export const keptText = (field: string): string | undefined => writtenIn(field)?.text;

/** Puts a text into a field, which may not be there yet. */
export const keepText = (field: string, text: string): void =>
  keep(writtenIn(field), text ? { field, text } : undefined);

export const newReceipt = () => `tn_saved_${Math.random().toString(36).slice(2)}`;

/** The browser has a receipt as a cookie once the server did what had it, also if the page was gone by then. */
export const hasArrived = (receipt: string | undefined) =>
  receipt !== undefined && document.cookie.includes(receipt);

/** Every request carries what the browser remembers. */
function forget(receipt: string) {
  // What is kept for its owner goes by it.
  if (isOver) return;
  // biome-ignore lint/suspicious/noDocumentCookie: every browser has it
  document.cookie = `${receipt}=; path=/; max-age=0`;
}

/** For what isn't kept here: done again with the same receipt, it is done once. */
export async function addOnce(receipt: string, add: () => Promise<ActionResult>): Promise<ActionResult> {
  const answer = await hearCallsOf(add, (call) => {
    call.receipt = receipt;
    return true;
  });
  forget(receipt);
  return answer;
}

/** What began with a text that is still on its way can't be joined before that has arrived. No page that goes can wait. */
function waits(typed: Typed): boolean {
  const first = texts.find(({ field, is }) => field === typed.field && is === "sent");
  return !isPageGone() && !!typed.from && first !== undefined && first !== typed;
}

/** Sends a text by the call that `save` makes, if any. What `isHalfWritten` is left to the next page. */
export function send(
  written: Typed,
  save: () => Promise<ActionResult> | undefined,
  isHalfWritten = false,
): Promise<ActionResult> | undefined {
  const isNoted = isHalfWritten || waits(written);
  let sent: Typed | undefined;
  const answer = hearCallsOf(save, (call) => {
    call.receipt = written.call?.receipt ?? newReceipt();
    sent = { ...written, is: isHalfWritten ? undefined : "sent", call };
    return !isNoted;
  });
  keep(written, sent);
  return sent && answer && !isNoted ? untilTaken(sent, answer) : answer;
}

/** Sends what waits, or got no answer yet, here or on the page before. */
export function sendAgain(run: Run): void {
  isAway = false;
  for (const typed of texts) {
    const { call, field, is } = typed;
    const isWritten = !is && fields.has(field);
    if (!call || isWritten || underWay.has(typed) || waits(typed) || !isOfPlan(call)) continue;
    const sent: Typed = { ...typed, is: "sent" };
    keep(typed, sent);
    const save = () => untilTaken(sent, make(call) as Promise<ActionResult>);
    const showWhile = fields.get(field);
    if (showWhile) showWhile(typed.text, save);
    else run(save);
  }
}

async function untilTaken(sent: Typed, answer: Promise<ActionResult>) {
  underWay.add(sent);
  const result = await answer.catch((failure) => {
    underWay.delete(sent);
    isAway = failure instanceof NoAnswer;
    if (!isAway) return { ok: false, error: failure.message };
    // An account's sign-in that can't be verified has a way out, which its own message names.
    throw failure.message.endsWith("sign out.") ? failure : new NoAnswer(SAVED_LATER);
  });
  const words = result.ok ? undefined : giveBack(sent, result.error === TASK_GONE);
  if (result.ok) {
    keep(sent);
    forget(sent.call!.receipt!);
  }
  if (texts.some((next) => next.field === sent.field && next.call && !underWay.has(next)))
    tell("tavrenly:poll-state");
  return { ...result, words };
}

/** Lets a refused text be written again. Words that no field can take are answered, for the message to show them. */
function giveBack(sent: Typed, isTaskGone: boolean): string | undefined {
  const at = texts.indexOf(sent);
  // Somebody has taken them.
  if (at < 0) return;
  const { field, text, from } = sent;
  const next = texts.slice(at + 1).find((typed) => typed.field === field);
  const hasField = field && (!isTaskGone || fields.has(field));
  if (hasField && !next) {
    keep(sent, { field, text, from, is: "refused" });
    return;
  }
  // Whoever has written on has these words, too.
  const isInNext = next?.from === text && !next.call;
  if (isInNext) next.from = from;
  keep(sent);
  return isInNext || !text ? undefined : text;
}

/** Saves a text again and shows it until its field has read that. */
type ShowWhile = (text: string, save: () => Promise<ActionResult>) => void;

/** The fields that are there. Those of a stored text show what is sent again for them. */
const fields = new Map<string, ShowWhile | undefined>();

/** The text of a field. One of a stored text has what is on its way there, too. */
export function useTyped(field: string, showWhile?: ShowWhile): string | undefined {
  useLayoutEffect(() => {
    fields.set(field, showWhile);
    return () => {
      fields.delete(field);
    };
  }, [field, showWhile]);
  return useSyncExternalStore(
    watch,
    () => (showWhile ? texts.findLast((typed) => typed.field === field) : writtenIn(field))?.text,
    () => undefined,
  );
}

let isAway = false;

/** For whoever asks the server and gets no answer. */
export function noteSilence(): void {
  isAway = true;
}

/** Whether the tab is about to show another page. It keeps all this for the next one. */
let goesOn = false;

function goOn(): void {
  goesOn = true;
  setTimeout(() => {
    goesOn = false;
  });
}

/** Somebody's sign-in may have ended while they were writing. */
const ofOthers = () =>
  Object.keys(sessionStorage)
    .filter((key) => key.startsWith(KEY) && key !== ownersKey(KEY))
    .flatMap(leftAt)
    .filter(({ from, call }) => from !== undefined && !hasArrived(call?.receipt));

const written = new Set<() => boolean>();

/** For what isn't saved as the tab closes: whether something is written or chosen there that would be lost. */
export function useTabAsks(isWritten: () => boolean): void {
  const ask = useEffectEvent(isWritten);
  useEffect(() => {
    const isLost = () => ask();
    written.add(isLost);
    return () => {
      written.delete(isLost);
    };
  }, []);
}

/** Whether nobody sends the text as the tab closes, or the server wouldn't take it. */
const wouldBeLost = ({ field, from, is }: Typed) =>
  isAway || is === "refused" || (from !== undefined && !is && !fields.has(field));

/** A browser's tab takes with it what it keeps: it asks before words are lost that the server hasn't taken. */
function askFirst(event: BeforeUnloadEvent): void {
  if (desktop() || goesOn) return;
  const lost = [...texts.filter(wouldBeLost), ...ofOthers()];
  const isWritten = [...written].some((isLost) => isLost());
  if (isWritten || lost.some(({ text }) => text.trim())) event.preventDefault();
}

if (globalThis.window) {
  window.addEventListener("beforeunload", askFirst);
  navigation()?.addEventListener("navigate", goOn);
  // Nobody is left to hear what becomes of it.
  hearCalls((call) => {
    if (isPageGone()) {
      call.receipt = newReceipt();
      keep(undefined, { field: "", text: "", is: "sent", call });
    }
    return true;
  });
}

const textsOf = (fields: string) =>
  texts.filter(({ field, text }) => field.startsWith(fields) && text.trim());

export const hasTexts = (fields: string) => textsOf(fields).length > 0;

/** Takes the words that were typed into a record's fields and never saved: the record is gone. */
export function takeTexts(fields: string): string[] {
  const taken = textsOf(fields);
  keepAll(texts.filter(({ field }) => !field.startsWith(fields)));
  return taken.map(({ text }) => text);
}
