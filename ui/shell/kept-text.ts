import { useEffect, useEffectEvent, useLayoutEffect, useState, useSyncExternalStore } from "react";
import { withChanges, withLineChanges } from "../../server/domain/text-changes.ts";
import type { ActionResult } from "../../server/domain/types.ts";
import { hadNoAnswer, withReceipt } from "../actions.ts";
import { type useAction, useOptimisticValue } from "./action.ts";
import { desktop } from "./bridge.ts";
import { navigation } from "./history.ts";
import { isPageReplaced } from "./in-place-of-page.ts";

/* What the user typed stays until the server has it, whatever the page reads, closes or loads again meanwhile. */

type Run = ReturnType<typeof useAction>["run"];

type Typed = {
  text: string;
  /** The stored text that it began with. */
  from?: string;
  /** On its way to the server, in place of this stored text. */
  replaces?: string;
  /** The cookie that the browser has once the server took it. */
  receipt?: string;
  /** A setting that couldn't be saved. */
  hasFailed?: true;
};

const KEY = "tavrenly:typed-texts";

/** More than anybody is in the middle of writing. */
const MOST = 100;

/** The desktop app shows the planner in one window, where what was typed outlasts the app. Browsers have many. */
const storage = () => (desktop() ? localStorage : sessionStorage);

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

const keyOf = (key: string) => `${key} of ${owner}`;

/** Belongs before all that shows what was typed. False in a window that has shown somebody else's plan. */
export function keepTextsOf(shown: string): boolean {
  // The server draws the pages of many.
  if (typeof window === "undefined") return true;
  if (owner === undefined) {
    owner = shown;
    for (const [name, typed] of leftAt(keyOf(KEY))) {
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
function forget(receipt: string) {
  // What is kept for its owner goes by it.
  if (isOver) return;
  // biome-ignore lint/suspicious/noDocumentCookie: every browser has it
  document.cookie = `${receipt}=; path=/; max-age=0`;
}

/** Other texts wait for their user to send them. */
const isToSave = (typed: Typed) =>
  (typed.from ?? typed.replaces ?? typed.receipt) !== undefined && !hasArrived(typed);

function keep(name: string, typed: Typed | null) {
  if (isOver) return;
  if (typed) unsaved.set(name, typed);
  else unsaved.delete(name);
  for (const watcher of watchers) watcher();
  try {
    storage().setItem(keyOf(KEY), JSON.stringify([...unsaved].slice(-MOST)));
  } catch {
    // The browser has no room for a whole book. What it kept before would come back as if it were newer.
    storage().removeItem(keyOf(KEY));
  }
}

/** After a failure, unless the user has typed something else since. What they added to it then began with it. */
function giveBack(name: string, typed: Typed) {
  const now = unsaved.get(name) ?? typed;
  if (now.text === typed.text) {
    untaken.add(typed);
    keep(name, typed);
  } else if (now.from === typed.text) keep(name, { ...now, from: typed.from });
}

function watch(watcher: () => void) {
  watchers.add(watcher);
  return () => {
    watchers.delete(watcher);
  };
}

const useTyped = (name: string) =>
  useSyncExternalStore(
    watch,
    () => unsaved.get(name)?.text,
    () => undefined,
  );

/** Calls `failed` when the server refuses a change or can't be reached, and hands its answer on. */
export async function orElse<Answer extends ActionResult>(
  answer: Promise<Answer>,
  failed: () => void,
): Promise<Answer> {
  try {
    const result = await answer;
    if (!result.ok) failed();
    return result;
  } catch (failure) {
    failed();
    throw failure;
  }
}

/** Tries again what couldn't be saved, by the name of its field: its panel may be closed by now. */
const failed = new Map<string, () => void>();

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
    .filter((key) => key.startsWith(KEY) && key !== keyOf(KEY))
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

/** Adds what was typed on an earlier page for an item of a list that has changed elsewhere since: it has no field. */
export function addWithoutField(
  fields: string,
  shown: readonly string[],
  run: Run,
  add: (text: string) => Promise<ActionResult>,
): void {
  for (const name of namesOf(fields)) {
    const typed = unsaved.get(name)!;
    if (shown.includes(name) || hasArrived(typed)) continue;
    run(async () => {
      const answer = await add(typed.text);
      if (answer.ok) keep(name, null);
      return answer;
    });
  }
}

/**
 * Has the next page take what is written in a dialog when this one goes, such as after an update of the planner, or fails.
 */
export function useNextPage(key: string, now: () => unknown, kept = storage): void {
  const keep = useEffectEvent(() => {
    const left = now();
    if (left) kept().setItem(keyOf(key), JSON.stringify(left));
    else kept().removeItem(keyOf(key));
  });
  useEffect(() => {
    const onHide = () => keep();
    window.addEventListener("pagehide", onHide);
    return () => {
      window.removeEventListener("pagehide", onHide);
      if (isPageReplaced()) keep();
      // A page that was about to go may have stayed.
      else kept().removeItem(keyOf(key));
    };
  }, [key, kept]);
}

export function takeFromLastPage<Left>(key: string, kept = storage): Left | null {
  const left = kept().getItem(keyOf(key));
  kept().removeItem(keyOf(key));
  return left && JSON.parse(left);
}

/**
 * A stored text that is edited in place: it is saved when the user leaves it. `save` is also given the text that
 * the user began with, and answers nothing when there is nothing to save: then the stored text shows again.
 *
 * What couldn't be saved of a task is sent again by itself. A setting isn't: it would take effect long after its user
 * has given it up. It stays in its field, for the user to leave that once more, and goes with the page.
 */
export function useDraft(
  field: string,
  stored: string,
  run: Run,
  save: (text: string, from: string) => Promise<ActionResult> | undefined,
  kind: "line" | "text" | "setting" = "line",
) {
  const isSetting = kind === "setting";
  const join = kind === "text" ? withChanges : withLineChanges;
  // A field that is named after its text keeps its first name.
  const [name] = useState(field);
  const typed = useTyped(name);
  const [shown, show] = useOptimisticValue(stored);

  function send(text: string, receipt = newReceipt()) {
    // What was refused can be shown until the page has followed the plan.
    if (text === (unsaved.get(name)?.from ?? shown)) {
      forget(receipt);
      return keep(name, null);
    }
    run(async () => {
      const saving = withReceipt(receipt, () => save(text, unsaved.get(name)?.from ?? stored));
      if (!saving) return keep(name, null);
      const sent = { text, replaces: stored, receipt };
      keep(name, sent);
      show(text);
      // What was refused would be refused again.
      saving.catch((failure) => !isSetting && hadNoAnswer(failure) && failed.set(name, leave));
      const answer = await orElse(saving, () => {
        if (!isSetting) giveBack(name, { text, from: stored });
        else if (unsaved.get(name) === sent) keep(name, { text, hasFailed: true });
      });
      if (unsaved.get(name) === sent) keep(name, null);
      forget(receipt);
      return answer;
    });
  }

  function leave() {
    const typed = unsaved.get(name);
    if (typed && typed.replaces === undefined) send(typed.text);
  }

  // An agent may add what it found to the description that the user is writing.
  useLayoutEffect(() => {
    const typed = unsaved.get(name);
    if (typed?.from === undefined || typed.from === stored) return;
    keep(name, { text: join(typed.text, typed.from, stored), from: stored });
  }, [name, stored, join]);

  useLayoutEffect(() => {
    if (isSetting && unsaved.has(name)) keep(name, null);
  }, [name, isSetting]);

  const appear = useEffectEvent(() => {
    const typed = unsaved.get(name);
    if (!typed) return;
    // The last page may have sent it as it went. Then the server takes it only if it hasn't arrived: by now, others may
    // have changed it or taken it out again.
    const { text, replaces = stored, receipt } = typed;
    send(join(text, replaces, stored), receipt);
  });
  // A task can vanish from its page, and the page from its window, while somebody writes.
  const vanish = useEffectEvent(() => {
    if (!unsaved.get(name)?.hasFailed) leave();
  });
  useEffect(() => {
    appear();
    const onGone = () => vanish();
    window.addEventListener("pagehide", onGone);
    return () => {
      window.removeEventListener("pagehide", onGone);
      vanish();
    };
  }, []);

  return {
    text: typed ?? shown,
    write: (text: string | null) =>
      keep(name, text === null ? null : { text, from: unsaved.get(name)?.from ?? shown }),
    leave,
  };
}

export const keptText = (name: string): string | undefined => unsaved.get(name)?.text;

/** Puts a text into a field that isn't there yet. */
export const keepText = (name: string, text: string): void => keep(name, text ? { text } : null);

/** A page that is left hears no answer. What it gives back to the next one, `add` only adds if it hasn't arrived. */
export async function addOnce(receipt: string, add: () => Promise<ActionResult>): Promise<ActionResult> {
  const answer = await withReceipt(receipt, add);
  forget(receipt);
  return answer;
}

/**
 * The text of a field that adds to a list: it is empty at once, and full again when adding fails. To a task it is then
 * added by itself once the server answers, to settings it isn't.
 */
export function useAddition(
  name: string,
  run: Run,
  add: (text: string) => Promise<ActionResult>,
  isSetting = false,
) {
  const text = useTyped(name) ?? "";
  useTabAsks(() => isSetting && text.trim() !== "");
  function send(withPage: boolean) {
    // The field may go with words that somebody has just taken.
    const typed = unsaved.get(name);
    // What was sent and got no answer may still arrive.
    if (!typed?.text.trim() || (withPage && typed.receipt)) return;
    const { text, receipt = newReceipt() } = typed;
    const sent = { text, receipt };
    keep(name, withPage ? sent : null);
    run(async () => {
      const adding = withReceipt(receipt, () => add(text));
      // Unless the user writes on.
      const again = () => unsaved.get(name) === sent && send(false);
      adding.catch((failure) => !isSetting && hadNoAnswer(failure) && failed.set(name, again));
      const answer = await orElse(adding, () => giveBack(name, sent));
      if (answer.ok && unsaved.get(name) === sent) keep(name, null);
      forget(receipt);
      return answer;
    });
  }
  return {
    text,
    write: (text: string) => keepText(name, text),
    add: () => send(false),
    /** As the page goes: the next one has the text until it has arrived. */
    addWithPage: () => send(true),
  };
}

/**
 * Texts that are sent together once they are complete. What is typed outlasts its field, until `takeTexts` takes it; what
 * the fields begin with, if anything, doesn't.
 */
export function useUnsentTexts(names: readonly string[], first: readonly string[] = []) {
  const [texts, setTexts] = useState(() => names.map((name, at) => keptText(name) ?? first[at] ?? ""));
  useTabAsks(() => names.some((name) => keptText(name)?.trim()));
  function write(index: number, text: string) {
    keepText(names[index]!, text);
    setTexts((before) => before.with(index, text));
  }
  return [texts, write] as const;
}

/**
 * A text that is typed as a whole and sent once: there is none while its field is closed. One that is refused opens
 * the field again.
 */
export function useEntry(name: string, run: Run, save: (text: string) => Promise<ActionResult>) {
  return {
    text: useTyped(name),
    write: (text: string) => keep(name, { text }),
    close: () => keep(name, null),
    enter(text: string) {
      keep(name, null);
      run(() => orElse(save(text), () => giveBack(name, { text })));
    },
  };
}
