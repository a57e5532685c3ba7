import { useEffect, useEffectEvent } from "react";
import { isPageReplaced } from "./in-place-of-page.ts";
import { ownersKey, storage } from "./kept-text.ts";

/**
 * Has the next page take what is written in a dialog when this one goes, such as after an update of the planner, or fails.
 */
export function useNextPage(key: string, now: () => unknown, kept = storage): void {
  const keep = useEffectEvent(() => {
    const left = now();
    if (left) kept().setItem(ownersKey(key), JSON.stringify(left));
    else kept().removeItem(ownersKey(key));
  });
  useEffect(() => {
    const onHide = () => keep();
    window.addEventListener("pagehide", onHide);
    return () => {
      window.removeEventListener("pagehide", onHide);
      if (isPageReplaced()) keep();
      // A page that was about to go may have stayed.
      else kept().removeItem(ownersKey(key));
    };
  }, [key, kept]);
}

export function takeFromLastPage<Left>(key: string, kept = storage): Left | null {
  const left = kept().getItem(ownersKey(key));
  kept().removeItem(ownersKey(key));
  return left && JSON.parse(left);
}

/** By which the browser knows the page that it got last. */
const newest = () => /tn_page=\d+/.exec(document.cookie)?.[0];

let before: { newest?: string } | undefined;

globalThis.window?.addEventListener("beforeunload", () => {
  before = { newest: newest() };
});

/** As a page goes: whether its tab has got another one. One that closes gets none. */
export const hasNextPage = () => before !== undefined && before.newest !== newest();
