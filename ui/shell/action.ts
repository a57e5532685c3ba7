import { createContext, useCallback, useContext, useMemo, useState, useTransition } from "react";
import type { ActionResult } from "../../server/domain/types.ts";
import { NoAnswer, refreshesAsked } from "../actions.ts";
import type { Toast } from "./events.ts";
import { hasOnlyErrors, useRefresh } from "./refresh.ts";
import { ERROR_SHOWN, toast } from "./ui.tsx";

/** What an operation may answer. Only `ok: false` is a failure; its other fields are the caller's business. */
type Answer = { ok?: boolean; error?: string; message?: string; words?: string } | null | undefined;

const FAILED = "Something went wrong";

export function toastOf(answer: Answer, okMessage?: string): Toast | null {
  if (answer?.ok === false) return { text: answer.error || FAILED, kind: "error", words: answer.words };
  const text = answer?.message || okMessage;
  return text ? { text, kind: "info" } : null;
}

/** While the server is away every change fails: it is said again only once the last word of it has gone. */
let told = { text: "", at: 0 };

function toastOfFailure(failure: unknown): Toast | null {
  const text = (failure instanceof Error && failure.message) || FAILED;
  if (failure instanceof NoAnswer) {
    if (text === told.text && performance.now() - told.at < ERROR_SHOWN) return null;
    told = { text, at: performance.now() };
  }
  return { text, kind: "error" };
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

/** Takes back what the operation being called right now has shown ahead of its answer. */
let takeBacks: (() => void)[] | null = null;

async function call(operation: () => unknown, changes: (() => void)[]): Promise<unknown> {
  takeBacks = changes;
  try {
    return operation();
  } finally {
    takeBacks = null;
  }
}

/** Reads what a part of the page shows beyond the page's data, so that what was saved never shows as it was before. */
export const AlsoRead = createContext<(() => Promise<unknown>) | null>(null);

/**
 * `run` does what the user asked for and reports how it went; `pending` lasts until the page shows the result.
 * The answer is awaited outside any transition, because a pending one holds back navigation and every other
 * action. Only the refresh after it is one.
 */
export function useAction() {
  const refresh = useRefresh();
  const alsoRead = useContext(AlsoRead);
  const [running, setRunning] = useState(0);
  const [refreshing, startRefresh] = useTransition();

  const run = useCallback(
    (operation: () => unknown, okMessage?: string): void => {
      const changes: (() => void)[] = [];
      const asked = refreshesAsked();
      setRunning((count) => count + 1);
      call(operation, changes)
        .then((answer) => toastOf(answer as Answer, okMessage), toastOfFailure)
        .then(async (outcome) => {
          if (outcome) toast(outcome.text, outcome.kind, outcome.words);
          // What failed since the account's service is silent leaves the page, on which the reason stands.
          const isStale = refreshesAsked() > asked && !(outcome?.kind === "error" && (await hasOnlyErrors()));
          if (alsoRead && isStale) await alsoRead();
          // One transition for both, so that an optimistic change gives way to the new data in one paint.
          startRefresh(() => {
            if (isStale) refresh();
            for (const takeBack of changes) takeBack();
          });
          setRunning((count) => count - 1);
        });
    },
    [refresh, alsoRead],
  );

  return { pending: running > 0 || refreshing, run };
}

/**
 * `list` with the changes that are still being saved. An operation given to `run` shows its change before its
 * first `await`; the change lasts until that run has ended and the page has its new data, or its old after a
 * failure. `apply` gives the changed list and stands outside the component.
 */
export function useOptimisticList<Item, Change>(
  list: Item[],
  apply: (list: Item[], change: Change) => Item[],
): [Item[], (change: Change) => void] {
  const [pending, setPending] = useState<{ change: Change }[]>([]);
  const shown = useMemo(
    () => pending.reduce((changed, { change }) => apply(changed, change), list),
    [list, pending, apply],
  );
  const show = useCallback((change: Change) => {
    if (!takeBacks) throw new TypeError("Show a change inside `run`, before its first await.");
    const entry = { change };
    setPending((all) => [...all, entry]);
    takeBacks.push(() => setPending((all) => all.filter((other) => other !== entry)));
  }, []);
  return [shown, show];
}

const replaced = <Value>(_: Value[], value: Value) => [value];

/** The same for a single value, which is replaced. */
export function useOptimisticValue<Value>(stored: Value): [Value, (value: Value) => void] {
  const [[value], show] = useOptimisticList<Value, Value>([stored], replaced);
  return [value as Value, show];
}
