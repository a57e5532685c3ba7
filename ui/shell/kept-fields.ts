import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useState } from "react";
import { withChanges, withLineChanges } from "../../server/domain/text-changes.ts";
import type { ActionResult } from "../../server/domain/types.ts";
import { orElse, useOptimisticValue } from "./action.ts";
import { useVanish } from "./events.ts";
import {
  isSentFrom,
  keep,
  keepText,
  keptText,
  type Run,
  send,
  type Typed,
  unsentIn,
  useTabAsks,
  useTyped,
  writtenIn,
} from "./kept-text.ts";
import { hasNextPage } from "./next-page.ts";

/* The fields whose text is kept until the server has it: each kind sends it at another moment. */

/** Sends what its user has to send again themselves. Refused, it is back in its field unless they have written on. */
function sendOnce({ field, text, from }: Typed, save: () => Promise<ActionResult> | undefined) {
  const answer = save();
  keep(writtenIn(field));
  const giveBack = () => {
    const next = writtenIn(field);
    if (!next) keep(undefined, { field, text, is: "refused" });
    // These words are in there, too.
    else if (next.from === text) next.from = from;
  };
  return answer && orElse(answer, giveBack);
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
  const [saved, show] = useOptimisticValue(stored);
  const showWhile = useCallback(
    (text: string, save: () => Promise<ActionResult>) =>
      run(() => {
        show(text);
        return save();
      }),
    [run, show],
  );
  const shown = useTyped(name, showWhile) ?? saved;

  function leave() {
    for (const draft of unsentIn(name)) {
      const { text, from = saved } = draft;
      if (text === from) keep(draft);
      else
        run(() => {
          const answer = (isSetting ? sendOnce : send)(draft, () => save(text, from));
          if (answer) show(text);
          return answer;
        });
    }
  }

  // An agent may add what it found to the description that the user is writing.
  useLayoutEffect(() => {
    const draft = writtenIn(name);
    // What was sent before may not be stored yet.
    if (draft?.from === undefined || draft.from === saved || isSentFrom(name)) return;
    keep(draft, { ...draft, text: join(draft.text, draft.from, saved), from: saved });
  }, [name, saved, join]);

  useLayoutEffect(() => {
    if (isSetting) keep(writtenIn(name));
  }, [name, isSetting]);

  const appear = useEffectEvent(leave);
  useEffect(() => appear(), []);
  // A task can vanish from its page, and the page from its window, while somebody writes.
  useVanish(() => {
    if (writtenIn(name)?.from !== undefined) leave();
  });

  return {
    text: shown,
    write(text: string | null) {
      const draft = writtenIn(name);
      const from = draft ? (draft.from ?? saved) : shown;
      keep(draft, text === null ? undefined : { field: name, text, from });
    },
    leave,
  };
}

/**
 * The text of a field that adds to a list: it is empty at once, and full again when adding is refused. To a task it is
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

  function leave(isPageGone = false) {
    for (const written of unsentIn(name)) {
      const { text, is } = written;
      const save = () => add(text);
      // Whose tab goes on is in the middle of it.
      const isHalfWritten = isPageGone && is !== "sent" && hasNextPage();
      if (!text.trim()) keep(written);
      else run(() => (isSetting ? sendOnce(written, save) : send(written, save, isHalfWritten)));
    }
  }

  useVanish((isPageGone) => {
    if (writtenIn(name)?.from !== undefined) leave(isPageGone);
  });
  return {
    text,
    write: (text: string) =>
      keep(writtenIn(name), text ? { field: name, text, from: isSetting ? undefined : "" } : undefined),
    /** Leaves it in the field until its user goes on. */
    wait: () => keepText(name, text),
    add: () => leave(),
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
    write: (text: string) => keep(writtenIn(name), { field: name, text }),
    close: () => keep(writtenIn(name)),
    enter: (text: string) => run(() => sendOnce({ field: name, text }, () => save(text))),
  };
}
