import { useRouter } from "next/navigation";
import { useCallback } from "react";

/** The address of the page that stands, where the framework's copy belongs to an earlier one. */
let ahead: string | null = null;

/** Changes the address of the page that stands, without asking the server. */
export function showAddress(address: string | URL): void {
  history.replaceState(null, "", address);
  ahead = location.href;
}

/** The page that was asked for last, and the path of the one that stood then. */
let asked: { to: URL; from: string } | undefined;

/** The framework tells of every page that is asked for, whether by a link, a menu or the search. */
export function onPageAsked(address: string): void {
  // Going to the new address of this page, a refresh would call the window back.
  ahead = null;
  asked = { to: new URL(address, location.href), from: location.pathname };
}

/** The address of the page that the user means: one that was asked for counts before it is there. */
export const pageMeant = () => (asked?.from === location.pathname ? asked.to : location);

/** Loads the window anew. Whoever has asked for another page gets there. */
export function loadPageMeant(): void {
  const { pathname, href } = pageMeant();
  if (pathname === location.pathname) location.reload();
  else location.assign(href);
}

/**
 * Reads the page's data again. After `showAddress` the framework goes to the new address first: it would take the
 * answer for that of another page, and after two such answers it loads the whole window anew.
 */
export function useRefresh(): () => void {
  const router = useRouter();
  return useCallback(() => {
    if (ahead === location.href) router.replace(ahead, { scroll: false });
    ahead = null;
    router.refresh();
  }, [router]);
}

const askForState = () => fetch("/api/state", { cache: "no-store" }).catch(() => null);

/** Whether the server can give a page now, if that of signing in. It takes an account that answers. */
export async function canRead(): Promise<boolean> {
  const answer = await askForState();
  return answer !== null && answer.status < 500;
}

/** Whether all that the server can give now is an error. */
export const hasOnlyErrors = async () => (await askForState())?.ok === false;

/** For a refresh that nobody asked for: one that fails puts an error in the place of the page and of all that is open. */
export function useQuietRefresh(): () => Promise<void> {
  const refresh = useRefresh();
  return useCallback(async () => {
    if (await canRead()) refresh();
  }, [refresh]);
}
