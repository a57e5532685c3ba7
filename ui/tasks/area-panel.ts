import { useRef, useState } from "react";
import { useShellEvent } from "../shell/events.ts";
import { isWriting, useEscape } from "../shell/layers.ts";
import { useIsNarrow } from "../shell/narrow.ts";

/**
 * Whether a list shows its area's panel. It is open at first, but not on a narrow window, where it would hide the
 * list that somebody came for. An open task takes its place.
 */
export function useAreaPanel(areaId: string | undefined, isTaskOpen: boolean, closeTask: () => void) {
  const isNarrow = useIsNarrow();
  const button = useRef<HTMLButtonElement>(null);
  const [chosen, choose] = useState<boolean | null>(null);
  const isOpen = chosen ?? !isNarrow;

  // The sidebar's link to the page that is open already.
  useShellEvent("ombrisk:area-details", (id) => {
    if (id !== areaId) return;
    choose(null);
    closeTask();
  });

  const isShown = isOpen && !isTaskOpen;
  function close() {
    choose(false);
    button.current?.focus();
  }
  useEscape(({ target }) => {
    if (isNarrow && isShown && !isWriting(target)) close();
  });

  return {
    isShown,
    /** The server doesn't know how wide the window is. */
    className: chosen === null ? "max-md:hidden" : undefined,
    button,
    toggle() {
      choose(isTaskOpen || !isOpen);
      if (isTaskOpen) closeTask();
    },
    close,
  };
}
