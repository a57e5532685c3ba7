import { type RefObject, useLayoutEffect } from "react";

/** The browser's navigation interface, where it has one. */
type Navigation = EventTarget & {
  canGoBack: boolean;
  canGoForward: boolean;
  currentEntry: { key: string } | null;
};
export const navigation = () => (window as { navigation?: Navigation }).navigation;

/** How far lists were scrolled, by the place that their page has in the history. */
const places = new Map<string, number>();
const KEY = "tavrenly:scrolled";

/** Of the latest pages, for a window that loads again. */
const MOST = 50;

/**
 * Whoever goes back to a page, or loads it again, finds its list where it was left. Lists that take turns have names,
 * and one whose content comes later is as long as it was only once that is there.
 */
export function useScrollPlace(list: RefObject<HTMLElement | null>, name = "", isThere = true): void {
  useLayoutEffect(() => {
    const element = list.current;
    const entry = navigation()?.currentEntry;
    if (!element || !entry || !isThere) return;
    if (places.size === 0) readPlaces();
    // The address may be another page's by the time this one goes.
    const place = `${entry.key} ${location.pathname} ${name}`;
    const left = places.get(place);
    if (left !== undefined) element.scrollTop = left;

    const onScroll = () => {
      places.delete(place);
      places.set(place, element.scrollTop);
    };
    // It may have been read before all of it was there.
    if (element.scrollTop > 0) onScroll();
    element.addEventListener("scroll", onScroll, { passive: true });
    window.addEventListener("pagehide", writePlaces);
    return () => {
      element.removeEventListener("scroll", onScroll);
      window.removeEventListener("pagehide", writePlaces);
    };
  }, [list, name, isThere]);
}

function readPlaces() {
  const kept: [string, number][] = JSON.parse(sessionStorage.getItem(KEY) ?? "[]");
  for (const [place, top] of kept) places.set(place, top);
}

function writePlaces() {
  sessionStorage.setItem(KEY, JSON.stringify([...places].slice(-MOST)));
}
