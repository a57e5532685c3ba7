import { useEffect, useEffectEvent, useState } from "react";
import type { ActionResult } from "../../server/domain/types.ts";
import { type useAction, useOptimisticList } from "../shell/action.ts";

/* What the user typed stays until the server has it, whatever the page reads or closes meanwhile. */

type Run = ReturnType<typeof useAction>["run"];

/** Typed texts that aren't saved, by their field. They outlive the panel they were typed in. */
const unsaved = new Map<string, string>();

/** A typed text, null without one. `field` names it in the whole window. */
function useTyped(field: string) {
  // A field that is named after its text keeps its first name.
  const [name] = useState(field);
  const [typed, setTyped] = useState(() => unsaved.get(name) ?? null);
  return {
    typed,
    write(text: string | null) {
      if (text === null) unsaved.delete(name);
      else unsaved.set(name, text);
      setTyped(text);
    },
    /** After a failure, unless the user has typed something else since. */
    giveBack(text: string) {
      if (unsaved.has(name)) return;
      unsaved.set(name, text);
      setTyped(text);
    },
  };
}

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

const replaced = (_: string[], sent: string) => [sent];

/**
 * A stored text that is edited in place: it is saved when the user leaves it. `save` answers nothing when there is
 * nothing to save, and then the stored text shows again.
 */
export function useDraft(
  field: string,
  stored: string,
  run: Run,
  save: (text: string) => Promise<ActionResult> | undefined,
) {
  const { typed, write, giveBack } = useTyped(field);
  const [[shown = stored], show] = useOptimisticList([stored], replaced);

  function leave() {
    if (typed === null) return;
    write(null);
    if (typed === shown) return;
    run(() => {
      const answer = save(typed);
      if (!answer) return;
      show(typed);
      return orElse(answer, () => giveBack(typed));
    });
  }

  // A task can vanish from its page, and the page from its window, while somebody writes. A page that is about to
  // load again hears it in time to show what it saves; on a phone it hears only that it is gone.
  const vanish = useEffectEvent(leave);
  useEffect(() => {
    const onEnd = () => vanish();
    window.addEventListener("beforeunload", onEnd);
    window.addEventListener("pagehide", onEnd);
    return () => {
      window.removeEventListener("beforeunload", onEnd);
      window.removeEventListener("pagehide", onEnd);
      vanish();
    };
  }, []);

  return { text: typed ?? shown, write, leave };
}

/** The text of a field that adds to a list: it is empty at once, and full again when adding fails. */
export function useAddition(field: string, run: Run, add: (text: string) => Promise<ActionResult>) {
  const { typed, write, giveBack } = useTyped(field);
  return {
    text: typed ?? "",
    write: (text: string) => write(text || null),
    add() {
      if (!typed?.trim()) return;
      write(null);
      run(() => orElse(add(typed), () => giveBack(typed)));
    },
  };
}
