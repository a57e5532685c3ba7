import { useEffect, useEffectEvent, useState } from "react";
import type { AddDefaults } from "../shell/events.ts";
import { type Draft, isBegun, newDraft } from "./quick-add-values.ts";

const KEY = "tavrenly:quick-add";

/**
 * The draft in the dialog, and behind it those that couldn't be created while the next was being written: each
 * comes back once the dialog is free. They outlive a reload, such as the one after an update of the planner.
 */
export function useDrafts() {
  const [drafts, setDrafts] = useState<Draft[]>([]);

  const keep = useEffectEvent(() => {
    const begun = drafts.filter(isBegun);
    if (begun.length > 0) sessionStorage.setItem(KEY, JSON.stringify(begun));
  });
  useEffect(() => {
    const kept = sessionStorage.getItem(KEY);
    sessionStorage.removeItem(KEY);
    const [navigation] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
    if (kept && navigation?.type === "reload") setDrafts(JSON.parse(kept));
    const onHide = () => keep();
    window.addEventListener("pagehide", onHide);
    return () => window.removeEventListener("pagehide", onHide);
  }, []);

  return {
    draft: drafts[0],
    change: (changes: Partial<Draft>) =>
      setDrafts(([draft, ...waiting]) => (draft ? [{ ...draft, ...changes }, ...waiting] : [])),
    /** What is being written stays when the dialog is opened once more. */
    open: (defaults: AddDefaults) =>
      setDrafts(([draft, ...waiting]) => {
        const { mode, ...next } = newDraft(defaults);
        return [{ ...next, ...draft, mode, defaults }, ...waiting];
      }),
    close: () => setDrafts(([, ...waiting]) => waiting),
    /** Begins another draft like this one. */
    next: () =>
      setDrafts(([draft, ...waiting]) =>
        draft && waiting.length === 0 ? [{ ...newDraft(draft.defaults), mode: draft.mode }] : waiting,
      ),
    giveBack: (draft: Draft) =>
      setDrafts(([current, ...waiting]) =>
        current && isBegun(current) ? [current, ...waiting, draft] : [draft, ...waiting],
      ),
  };
}
