import type { Language } from "../../server/domain/types.ts";

/** What the desktop app offers the pages in its windows. */
type DesktopBridge = {
  setLanguage(language: Language): void;
  /** Calls the listener after every change, with the cookie already set; gives back what ends that. */
  onLanguageChanged(listener: (language: Language) => void): () => void;
};

declare global {
  interface Window {
    /** Missing in a browser. */
    tavrenlyDesktop?: Partial<DesktopBridge>;
  }
}
