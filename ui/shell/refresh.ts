import { useRouter } from "next/navigation";
import { useCallback } from "react";

/** The address of the page that stands, where the framework's copy belongs to an earlier one. */
let ahead: string | null = null;

/** Changes the address of the page that stands, without asking the server. */
export function showAddress(address: string | URL): void {
  history.replaceState(null, "", address);
  ahead = location.href;
}

/** The page that was asked for last, and the history's state then: another page has another one. */
let asked: { address: string; from: unknown } | null = null;

/** Opens a page, also within an action: going to the new address of this one, its refresh would call the window back. */
export function useGoTo(): (address: string) => void {
  const router = useRouter();
  return useCallback(
    (address) => {
      ahead = null;
      asked = { address, from: history.state };
      router.push(address);
    },
    [router],
  );
}

/** The path of a page that was asked for and isn't there yet. */
export const nextPath = (): string | null =>
  asked && asked.from === history.state ? new URL(asked.address, location.href).pathname : null;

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
