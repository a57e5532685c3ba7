import { useSyncExternalStore } from "react";

const query = () => matchMedia("(max-width: 767.98px)");

function listen(changed: () => void): () => void {
  const list = query();
  list.addEventListener("change", changed);
  return () => list.removeEventListener("change", changed);
}

/**
 * Whether the window is narrow, as `max-md` says it in styles. Null until the page has come to life: the server
 * doesn't know, so what it draws for both is hidden by its style.
 */
export const useIsNarrow = (): boolean | null =>
  useSyncExternalStore(
    listen,
    () => query().matches,
    () => null,
  );
