import { useEffect, useLayoutEffect } from "react";

// Apart from what asks for it: every page loads the one that stands in for it, and all that this imports once more.

let isReplaced = false;

/** Whether an error is just taking the page's place. */
export const isPageReplaced = () => isReplaced;

/** For what stands there until the page is back. */
export function useInPlaceOfPage(): void {
  useLayoutEffect(() => {
    isReplaced = true;
  }, []);
  // In between, what stood there before is cleared away.
  useEffect(() => {
    isReplaced = false;
  }, []);
}
