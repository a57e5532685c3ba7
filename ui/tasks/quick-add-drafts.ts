import { useEffect, useState } from "react";
import type { AddDefaults } from "../shell/events.ts";
import { hasArrived } from "../shell/kept-text.ts";
import { isPageCovered, isWriting } from "../shell/layers.ts";
import { takeFromLastPage, useNextPage } from "../shell/next-page.ts";
import { type Draft, isBegun, newDraft } from "./quick-add-values.ts";

const KEY = "tavrenly:quick-add";

/** How long the keys have to rest before something else may take them. */
const PAUSE = 1_000;

type Drafts = {
  /** The one in the dialog. */
  open?: Draft;
  /** Those that couldn't be created. Each comes back once the dialog is free. */
  failed: Draft[];
};

/** They outlive their page. */
export function useDrafts() {
  const [{ open, failed }, setDrafts] = useState<Drafts>({ failed: [] });
  const waits = !open && failed.length > 0;
  const wasSent = failed[0]?.receipt !== undefined;

  useNextPage(KEY, () => [...(open ? [open] : []), ...failed].filter(isBegun));
  useEffect(() => setDrafts({ failed: takeFromLastPage(KEY) ?? [] }), []);

  // By now the user may be writing somewhere else, and the dialog would take the rest of the word.
  useEffect(() => {
    if (!waits) return;
    let timer: ReturnType<typeof setTimeout>;
    const later = () => {
      clearTimeout(timer);
      timer = setTimeout(comeBack, PAUSE);
    };
    const comeBack = () => (isPageCovered() ? later() : setDrafts(nextFailed));
    // What the last page sent as it went may still arrive.
    if ((wasSent && performance.now() < PAUSE) || isWriting(document.activeElement)) later();
    else comeBack();
    window.addEventListener("keydown", later);
    return () => {
      clearTimeout(timer);
      window.removeEventListener("keydown", later);
    };
  }, [waits, wasSent]);

  return {
    draft: open,
    change: (changes: Partial<Draft>) =>
      setDrafts(({ open, failed }) => ({
        open: open && { ...open, ...changes, receipt: undefined },
        failed,
      })),
    /** What is being written stays when the dialog is opened once more. */
    open: (defaults: AddDefaults) =>
      setDrafts(({ open, failed }) => {
        const { mode, ...next } = newDraft(defaults);
        return { open: { ...next, ...open, mode, defaults }, failed };
      }),
    close: () => setDrafts(({ failed }) => ({ failed })),
    /** Begins another draft like this one. */
    next: () =>
      setDrafts(({ open, failed }) => {
        const next = nextFailed({ failed });
        return open && !next.open
          ? { open: { ...newDraft(open.defaults), mode: open.mode }, failed: [] }
          : next;
      }),
    giveBack: (draft: Draft) =>
      setDrafts(({ open, failed }) =>
        open && !isBegun(open) ? { open: draft, failed } : { open, failed: [...failed, draft] },
      ),
  };
}

function nextFailed({ failed }: Drafts): Drafts {
  const [open, ...others] = failed.filter(({ receipt }) => !hasArrived(receipt));
  return { open, failed: others };
}
