import { useEffect, useEffectEvent, useLayoutEffect, useState } from "react";
import { TASK_GONE } from "../../server/domain/tasks.ts";
import { withChanges, withLineChanges } from "../../server/domain/text-changes.ts";
import type { ActionResult } from "../../server/domain/types.ts";
import { callAgain, hadNoAnswer, isOfPlan, withReceipt } from "../actions.ts";
import { orElse, type useAction, useOptimisticValue } from "./action.ts";
import { useVanish } from "./events.ts";
import {
  forget,
  giveBack,
  hasField,
  keep,
  keepText,
  keptText,
  leftTexts,
  newReceipt,
  saveOnceAnswered,
  type Typed,
  typedInto,
  useTabAsks,
  useTyped,
} from "./kept-text.ts";
import { hasNextPage } from "./next-page.ts";

/* The fields whose text is kept until the server has it: each kind sends it at another moment. */

type Run = ReturnType<typeof useAction>["run"];
type Sent = Typed & { receipt: string };

/**
 * Waits until the server has taken what a field sent. Where it refuses, or doesn't answer, `failed` gives the text back.
 * `again` sends that once the server answers: what was refused would be refused again.
 */
async function untilTaken(
  name: string,
  sent: Sent,
  answer: Promise<ActionResult>,
  failed: () => void,
  again: (() => void) | null,
): Promise<ActionResult & { words?: string }> {
  if (again) answer.catch((failure) => hadNoAnswer(failure) && saveOnceAnswered(name, again));
  const result = await orElse(answer, failed);
  if (result.ok && typedInto(name) === sent) keep(name, null);
  forget(sent.receipt);
  if (result.error !== TASK_GONE || hasField(name)) return result;
  // Nobody could open its field again.
  const words = typedInto(name)?.text;
  keep(name, null);
  return { ...result, words };
}

/** Sends a text, and once more when there is no answer, unless its user writes on. */
function deliver(
  name: string,
  sent: Sent,
  run: Run,
  call: () => Promise<ActionResult>,
  isSetting = false,
): void {
  const again = () => {
    if (typedInto(name) === sent) deliver(name, sent, run, call);
  };
  run(() => {
    const answer = withReceipt(isSetting ? { receipt: sent.receipt } : sent, call).finally(() => {
      if (name !== sent.receipt) keep(sent.receipt, null);
    });
    return untilTaken(name, sent, answer, () => giveBack(name, sent), isSetting ? null : again);
  });
}

/** The field of a list is free for the next one. What is on its way is kept by its receipt: its page may go. */
function free(name: string, sent: Sent): void {
  keep(name, null);
  keep(sent.receipt, sent);
}

/** Sends what the page before couldn't, once it is known what has arrived: its field may not be there any more. */
export function sendLeftTexts(run: Run): void {
  for (const [name, typed] of leftTexts()) {
    const { call } = typed;
    if (!call || !isOfPlan(call)) continue;
    saveOnceAnswered(name, () => {
      if (typedInto(name) !== typed) return;
      deliver(name, typed as Sent, run, () => callAgain(call));
      if ((typed.from ?? typed.replaces) === undefined) free(name, typed as Sent);
    });
  }
}

/** Older ones have arrived or never will. */
const withText = (sent: readonly string[] = [], text: string) => [...sent, text].slice(-3);

/**
 * A stored text that is edited in place: it is saved when the user leaves it. `save` is also given the text that
 * the user began with and what was sent last, and answers nothing when there is nothing to save: then the stored text
 * shows again.
 *
 * What couldn't be saved of a task is sent again by itself. A setting isn't: it would take effect long after its user
 * has given it up. It stays in its field, for the user to leave that once more, and goes with the page.
 */
export function useDraft(
  field: string,
  stored: string,
  run: Run,
  save: (text: string, from: string, sent?: string[]) => Promise<ActionResult> | undefined,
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
    const { from, sent: before } = typedInto(name) ?? {};
    if (text === (from ?? shown) && before === undefined) {
      forget(receipt);
      return keep(name, null);
    }
    run(async () => {
      const sent: Sent = { text, replaces: from ?? stored, sent: before, receipt };
      const saving = withReceipt(isSetting ? { receipt } : sent, () => save(text, from ?? stored, before));
      if (!saving) return keep(name, null);
      keep(name, sent);
      show(text);
      const failed = () => {
        if (!isSetting)
          giveBack(name, { ...sent, from: sent.replaces, sent: withText(before, text), replaces: undefined });
        else if (typedInto(name) === sent) keep(name, { text });
      };
      return untilTaken(name, sent, saving, failed, isSetting ? null : leave);
    });
  }

  function leave() {
    const typed = typedInto(name);
    if (typed && typed.replaces === undefined) send(typed.text, typed.receipt);
  }

  // An agent may add what it found to the description that the user is writing.
  useLayoutEffect(() => {
    const typed = typedInto(name);
    if (typed?.from === undefined || typed.from === stored) return;
    // What is being saved can show ahead of its answer.
    if (typed.text === stored) keep(name, { ...typed, sent: withText(typed.sent, stored) });
    else keep(name, { text: join(typed.text, typed.from, stored, typed.sent), from: stored });
  }, [name, stored, join]);

  useLayoutEffect(() => {
    if (isSetting && typedInto(name)) keep(name, null);
  }, [name, isSetting]);

  const appear = useEffectEvent(() => {
    const typed = typedInto(name);
    if (!typed) return;
    // The last page may have sent it as it went. Then the server takes it only if it hasn't arrived: by now, others may
    // have changed it or taken it out again.
    const { text, replaces, sent, receipt } = typed;
    if (replaces !== undefined) {
      keep(name, { text: join(text, replaces, stored, sent), from: stored, receipt });
    }
    leave();
  });
  useEffect(() => appear(), []);
  // A task can vanish from its page, and the page from its window, while somebody writes.
  useVanish(() => {
    if (typedInto(name)?.from !== undefined) leave();
  });

  return {
    text: typed ?? shown,
    write(text: string | null) {
      const { replaces, from = shown, sent, text: before } = typedInto(name) ?? {};
      // What is on its way may arrive or not.
      const began =
        replaces === undefined ? { from, sent } : { from: replaces, sent: withText(sent, before!) };
      keep(name, text === null ? null : { text, ...began });
    },
    leave,
  };
}

/**
 * The text of a field that adds to a list: it is empty at once, and full again when adding fails. To a task it is then
 * added by itself once the server answers, and what is half written as its field goes; to settings it isn't.
 */
export function useAddition(
  name: string,
  run: Run,
  add: (text: string) => Promise<ActionResult>,
  kind: "item" | "setting" = "item",
) {
  const isSetting = kind === "setting";
  const text = useTyped(name) ?? "";
  useTabAsks(() => isSetting && text.trim() !== "");

  function send(isPageGone = false) {
    // The field may go with words that somebody has just taken.
    const { text = "", receipt = newReceipt(), call } = typedInto(name) ?? {};
    // What was sent and got no answer may still arrive.
    if (!text.trim() || (isPageGone && call)) return;
    const sent = { text, receipt };
    // Whose tab goes on is in the middle of it.
    if (isPageGone && hasNextPage()) run(() => withReceipt(sent, () => add(text), true));
    else deliver(name, sent, run, () => add(text), isSetting);
    if (isPageGone) keep(name, sent);
    else if (isSetting) keep(name, null);
    else free(name, sent);
  }

  // The last page went in the middle of it.
  useLayoutEffect(() => {
    const { text = "", receipt, call } = typedInto(name) ?? {};
    if (call && !call.build) keep(name, { text, receipt });
  }, [name]);
  useVanish((isPageGone) => {
    if (!isSetting && typedInto(name)?.receipt) send(isPageGone);
  });
  return {
    text,
    // What has a receipt is sent by itself.
    write: (text: string) => keep(name, text ? { text, ...(!isSetting && { receipt: newReceipt() }) } : null),
    /** Leaves it in the field until its user goes on. */
    wait: () => keepText(name, text),
    add: () => send(),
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
