import { useRouter } from "next/navigation";
import { useCallback } from "react";

/** Whether the framework's copy of the page belongs to an earlier address. */
let isAhead = false;

/** Changes the address of the page that stands, without asking the server. */
export function showAddress(address: string | URL): void {
  isAhead = true;
  history.replaceState(null, "", address);
}

/**
 * Reads the page's data again. After `showAddress` the framework goes to the new address first: it would take the
 * answer for that of another page, and after two such answers it loads the whole window anew.
 */
export function useRefresh(): () => void {
  const router = useRouter();
  return useCallback(() => {
    if (isAhead) router.replace(location.href, { scroll: false });
    isAhead = false;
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
