"use client";

import Link from "next/link";
import { usePathname } from "next/navigation";
import { type ReactNode, useEffect, useRef, useSyncExternalStore } from "react";
import { AccountMenu } from "./account-menu.tsx";
import { send } from "./events.ts";
import { navigation } from "./history.ts";
import { Icon } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import { enterPage, isPageCovered } from "./layers.ts";
import { Button, IconButton } from "./ui.tsx";
import { BrandWordmark } from "./wordmark.tsx";

/** Opens or closes the sidebar's drawer. */
const toggleMenu = () => send("ombrisk:menu");

const BACK = 1;
const FORWARD = 2;

/** Where the history leads from here, as one number: an unchanged state reads as the same value. */
function readHistory(): number {
  const flags = navigation();
  if (!flags) return history.length > 1 ? BACK : 0;
  return (flags.canGoBack ? BACK : 0) + (flags.canGoForward ? FORWARD : 0);
}

function onHistory(changed: () => void): () => void {
  // The flags are right only after the event.
  const later = () => queueMicrotask(changed);
  const flags = navigation();
  flags?.addEventListener("currententrychange", later);
  window.addEventListener("popstate", later);
  return () => {
    flags?.removeEventListener("currententrychange", later);
    window.removeEventListener("popstate", later);
  };
}

/** Whoever opens a page with Enter goes on in it: the way there through the sidebar may be a hundred stops long. */
function useEntryByKey() {
  const path = usePathname();
  const entered = useRef(false);
  useEffect(() => {
    const onInput = (event: Event) => {
      const isEnter = event instanceof KeyboardEvent && event.key === "Enter";
      // Whoever goes back may want to go further back.
      entered.current = isEnter && !(event.target as Element).closest(".band");
    };
    const inputs = ["keydown", "pointerdown"];
    for (const name of inputs) window.addEventListener(name, onInput, true);
    return () => {
      for (const name of inputs) window.removeEventListener(name, onInput, true);
    };
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every new page is entered
  useEffect(() => {
    if (entered.current && !document.activeElement?.closest("main") && !isPageCovered()) enterPage();
    entered.current = false;
  }, [path]);
}

/** The band over every page. In the desktop app it is the window's title bar. */
export function AppHeader({ email, children }: { email: string | null; children: ReactNode }) {
  const t = useTranslation();
  const ways = useSyncExternalStore(onHistory, readHistory, () => 0);
  useEntryByKey();
  return (
    <>
      <Button className="fixed -top-10 left-2 z-1 bg-raised focus-visible:top-1.5" onClick={enterPage}>
        {t("Skip to the page")}
      </Button>
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: outside of sections a header is a landmark */}
      <header className="band" aria-label="Tavrenly">
        <IconButton className="md:hidden" label={t("Menu")} onClick={toggleMenu}>
          <Icon name="menu" size={18} />
        </IconButton>
        <nav className="flex" aria-label={t("Page navigation")}>
          <IconButton
            className="w-8"
            label={t("Go back")}
            title={t("Go back (Alt+Left)")}
            disabled={!(ways & BACK)}
            onClick={() => history.back()}
          >
            <Icon name="arrowRight" size={16} className="rotate-180" />
          </IconButton>
          <IconButton
            className="w-8"
            label={t("Go forward")}
            title={t("Go forward (Alt+Right)")}
            disabled={!(ways & FORWARD)}
            onClick={() => history.forward()}
          >
            <Icon name="arrowRight" size={16} />
          </IconButton>
        </nav>
        {/* From a whole pixel on, or its lines blur. */}
        <Link
          href="/today"
          prefetch={false}
          className="mt-3 ml-2 self-start"
          aria-label={t("Tavrenly — Today")}
        >
          <BrandWordmark className="w-28" />
        </Link>
        <div className="ml-auto flex items-center">
          {children}
          {email ? (
            <AccountMenu email={email} />
          ) : (
            // A link of the browser's own: what is being typed is kept as the window loads anew.
            <a
              className="btn ghost"
              href="/login"
              title={t(
                "Your tasks are on this computer only. Sign in to Tavrenly Cloud to use them on your other computers too.",
              )}
            >
              {t("Sign in")}
            </a>
          )}
        </div>
      </header>
    </>
  );
}
