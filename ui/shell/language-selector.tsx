"use client";

import { LANGUAGE_COOKIE } from "../../server/domain/translate.ts";
import type { Language } from "../../server/domain/types.ts";
import { desktop } from "./bridge.ts";
import { useTranslation } from "./language.tsx";
import { useRefresh } from "./refresh.ts";
import { Segmented } from "./ui.tsx";

const YEAR = 365 * 24 * 60 * 60;

/** Each language is offered by its own name. */
const LANGUAGES: { value: Language; label: string }[] = /* not translated */ [
  { value: "en", label: "English" },
  { value: "pl", label: "Polski" },
];

export function LanguageSelector() {
  const { language } = useTranslation();
  const refresh = useRefresh();

  function choose(chosen: Language): void {
    const app = desktop();
    if (app?.setLanguage) {
      // It keeps the choice for all its windows and tells each once the cookie is set.
      app.setLanguage(chosen);
    } else {
      // biome-ignore lint/suspicious/noDocumentCookie: some browsers lack the cookie store
      document.cookie = `${LANGUAGE_COOKIE}=${chosen}; path=/; max-age=${YEAR}; samesite=lax`;
      refresh();
    }
  }

  return <Segmented value={language} options={LANGUAGES} onChange={choose} />;
}
