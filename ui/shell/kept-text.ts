import { useEffect, useEffectEvent, useLayoutEffect, useSyncExternalStore } from "react";
import type { ActionResult } from "../../server/domain/types.ts";
import { type Call, withReceipt } from "../actions.ts";
import { desktop } from "./bridge.ts";
import { navigation } from "./history.ts";

/* What the user typed stays until the server has it, whatever the page reads, closes or loads again meanwhile. */

export type Typed = {
  text: string;
  /** The stored text that it began with. A setting that couldn't be saved has none: it stays in its field. */
  from?: string;
  /** What was sent of it since, and may have arrived though no answer came back. */
  sent?: string[];
  /** On its way to the server, in place of this stored text. */
  replaces?: string;
  /** The cookie that the browser has once the server took it. What is added to a list has one as soon as it is typed. */
  receipt?: string;
  /** How it was sent. */
  call?: Call;
};

const KEY = "tavrenly:typed-texts";

/** More than anybody is in the middle of writing. */
const MOST = 100;

/** The desktop app shows the planner in one window, where what was typed outlasts the app. Browsers have many. */
export const storage = () => (desktop() ? localStorage : sessionStorage);

/** Typed texts that the server doesn't have yet, by the names of their fields. */
const unsaved = new Map<string, Typed>();

/**
 * Whose plan the window shows, and so whose all this is: task 12 of an account is another than this computer's. What
 * was typed for somebody else waits in the browser until their plan is shown again.
 */
let owner: string | undefined;

/** The server refused it, or the last page was gone before it heard. */
const untaken = new WeakSet<Typed>();

/** The window loads anew for another owner. Until it has, its fields show that one's texts. */
let isOver = false;

export const ownersKey = (key: string) => `${key} of ${owner}`;

/** Belongs before all that shows what was typed. False in a window that has shown somebody else's plan. */
export function keepTextsOf(shown: string): boolean {
  // The server draws the pages of many.
  if (typeof window === "undefined") return true;
  if (owner === undefined) {
    owner = shown;
    for (const [name, typed] of leftAt(ownersKey(KEY))) {
      unsaved.set(name, typed);
      if (isToSave(typed)) untaken.add(typed);
    }
    // Whoever goes on in the field of what was added to a list would add it again.
    settleArrived(({ replaces }) => replaces === undefined);
  }
  isOver ||= owner !== shown;
  return !isOver;
}

const watchers = new Set<() => void>();

function leftAt(key: string): [string, Typed][] {
  try {
    return JSON.parse(storage().getItem(key) ?? "[]");
  } catch {
    return [];
  }
}

export const newReceipt = () => `tn_saved_${Math.random().toString(36).slice(2)}`;

export const hasArrived = ({ receipt }: { receipt?: string }) =>
  receipt !== undefined && document.cookie.includes(receipt);

/** Every request carries what the browser remembers. */
export function forget(receipt: string) {
  // What is kept for its owner goes by it.
  if (isOver) return;
  // biome-ignore lint/suspicious/noDocumentCookie: every browser has it
  document.cookie = `${receipt}=; path=/; max-age=0`;
}

/** What the last page couldn't send, and no field has taken up again. */
export const leftTexts = () => [...unsaved].filter(([, typed]) => typed.call && untaken.has(typed));

/** Other texts wait for their user to send them. */
const isToSave = (typed: Typed) =>
  (typed.from ?? typed.replaces ?? typed.receipt) !== undefined && !hasArrived(typed);

export function keep(name: string, typed: Typed | null) {
  if (isOver) return;
  if (typed) unsaved.set(name, typed);
  else unsaved.delete(name);
  for (const watcher of watchers) watcher();
  try {
    storage().setItem(ownersKey(KEY), JSON.stringify([...unsaved].slice(-MOST)));
  } catch {
    // The browser has no room for a whole book. What it kept before would come back as if it were newer.
    storage().removeItem(ownersKey(KEY));
  }
}

/** After a failure, unless the user has typed something else since. */
export function giveBack(name: string, typed: Typed) {
  if ((unsaved.get(name) ?? typed).text !== typed.text) return;
  untaken.add(typed);
  keep(name, typed);
}

export const typedInto = (name: string): Typed | undefined => unsaved.get(name);

export const keptText = (name: string): string | undefined => unsaved.get(name)?.text;

/** Puts a text into a field, which may not be there yet. */
export const keepText = (name: string, text: string): void => keep(name, text ? { text } : null);

function watch(watcher: () => void) {
  watchers.add(watcher);
  return () => {
    watchers.delete(watcher);
  };
}

/** The names of the fields that are there. */
const fields = new Set<string>();

export const hasField = (name: string) => fields.has(name);

export function useTyped(name: string): string | undefined {
  useLayoutEffect(() => {
    fields.add(name);
    return () => {
      fields.delete(name);
    };
  }, [name]);
  return useSyncExternalStore(
    watch,
    () => unsaved.get(name)?.text,
    () => undefined,
  );
}

/** Tries again what couldn't be saved, by the name of its field: its panel may be closed by now. */
const failed = new Map<string, () => void>();

export function saveOnceAnswered(name: string, save: () => void): void {
  failed.set(name, save);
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
    .flatMap((key) => leftAt(key).map(([, typed]) => typed));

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

/** A browser's tab takes with it what it keeps: it asks before words are lost that the server hasn't taken. */
function askFirst(event: BeforeUnloadEvent): void {
  if (desktop() || goesOn) return;
  const isSilent = isAway || failed.size > 0;
  const own = [...unsaved.values()].filter((typed) => isSilent || untaken.has(typed));
  const texts = [...own, ...ofOthers().filter(isToSave)];
  const isWritten = [...written].some((isLost) => isLost());
  if (isWritten || texts.some(({ text }) => text.trim())) event.preventDefault();
}

if (globalThis.window) {
  window.addEventListener("beforeunload", askFirst);
  navigation()?.addEventListener("navigate", goOn);
}

function settleArrived(which = (_: Typed) => true): void {
  for (const [name, typed] of unsaved) {
    if (!hasArrived(typed) || !which(typed)) continue;
    keep(name, null);
    forget(typed.receipt!);
  }
}

/** For whoever learns that the server answers. */
export function saveFailedTexts(): void {
  isAway = false;
  settleArrived();
  const tries = [...failed.values()];
  failed.clear();
  for (const save of tries) save();
}

const namesOf = (fields: string) => [...unsaved.keys()].filter((name) => name.startsWith(fields));

export const hasTexts = (fields: string) => namesOf(fields).some((name) => unsaved.get(name)!.text.trim());

/** Takes the words that were typed into a record's fields and never saved: the record is gone. */
export function takeTexts(fields: string): string[] {
  const names = namesOf(fields);
  const texts = names.map((name) => unsaved.get(name)!.text);
  for (const name of names) {
    failed.delete(name);
    keep(name, null);
  }
  return texts.filter((text) => text.trim());
}

/** A page that is left hears no answer. What it gives back to the next one, `add` only adds if it hasn't arrived. */
export async function addOnce(receipt: string, add: () => Promise<ActionResult>): Promise<ActionResult> {
  const answer = await withReceipt({ receipt }, add);
  forget(receipt);
  return answer;
}
