"use client";

import { createContext, type ReactNode, use, useContext, useEffect } from "react";
import { createTranslator, knowsPolish, learnPolish } from "../../server/domain/translate.ts";
import type { Language } from "../../server/domain/types.ts";
import { desktop } from "./bridge.ts";
import { useRefresh } from "./refresh.ts";

const LanguageContext = createContext(createTranslator("en"));

/** The translator of the page's language: the same one at every render while the language stays. */
export const useTranslation = () => useContext(LanguageContext);

/** On the server, but never in a page. */
const POLISH_AT_HAND = knowsPolish();

let learning: Promise<void> | undefined;

/** Only who reads Polish loads it. Should that fail, the page works on in English. */
function polishLearned(): Promise<void> {
  learning ??= import("../../server/domain/polish/index.ts").then(
    ({ polish }) => learnPolish(polish),
    (failure) => console.error("Polish didn't load", failure),
  );
  return learning;
}

/**
 * Gives the page's language to its components. The language comes from the server with every refresh, so that
 * the texts of both change in the same paint, and nothing is mounted anew.
 */
export function LanguageProvider({ language, children }: { language: Language; children: ReactNode }) {
  // What the server drew, or the page so far, stays in sight until Polish is there. React draws again from here
  // once it is, and has to come upon the same `use`.
  if (language === "pl" && !POLISH_AT_HAND) use(polishLearned());

  const refresh = useRefresh();
  useEffect(() => desktop()?.onLanguageChanged?.(refresh), [refresh]);

  // Notifications are shown by the service worker, in the language it was told last.
  useEffect(() => {
    navigator.serviceWorker?.ready.then(({ active }) => {
      active?.postMessage({ kind: "tavrenly-language", language });
    });
  }, [language]);

  return <LanguageContext value={createTranslator(language)}>{children}</LanguageContext>;
}
