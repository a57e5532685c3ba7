/*
 * Switches the planner's language while it runs, and carries the choice to the saved state, the
 * server's cookie, the spell checker, the menus and the open windows. The helpers read the
 * language from the shared desktop object, so setLanguage stores it there before it calls them.
 */
import { LANGUAGE_COOKIE } from "../server/domain/translate.ts";
import type { Language } from "../server/domain/types.ts";
import { tell } from "./channels.ts";
import { ORIGIN } from "./http.ts";
import { updateAppMenu, updateTrayMenu } from "./menus.ts";
import type { Desktop } from "./state.ts";
import { writeState } from "./window-state.ts";

/** The server draws its pages in the language that this cookie names. */
export function setLanguageCookie({ shell, language }: Desktop): Promise<void> {
  // The expiry counts in seconds, 365 days from now. Without one the cookie would end with the
  // session.
  return shell.session.defaultSession.cookies.set({
    url: ORIGIN,
    name: LANGUAGE_COOKIE,
    value: language,
    sameSite: "lax",
    expirationDate: Math.round(Date.now() / 1000) + 31_536_000,
  });
}

/** Texts are checked in the planner's language, of which the system may know the user's own variety. */
export function followSpelling({ shell, language }: Desktop): void {
  const { defaultSession } = shell.session;
  const varieties = [...shell.app.getPreferredSystemLanguages(), "en-US", "pl"];
  // The system's own order wins: for "en", a list of de-DE and en-GB gives en-GB if a dictionary
  // exists, else en-US. If nothing fits, the checker keeps its languages.
  const known = varieties.find(
    (variety) =>
      variety.split("-")[0] === language && defaultSession.availableSpellCheckerLanguages.includes(variety),
  );
  if (known) defaultSession.setSpellCheckerLanguages([known]);
}

export async function setLanguage(desktop: Desktop, language: Language): Promise<void> {
  desktop.language = language;
  writeState(desktop.files.windowState, { language });
  await setLanguageCookie(desktop);
  followSpelling(desktop);
  updateAppMenu(desktop);
  updateTrayMenu(desktop);
  for (const window of desktop.shell.BrowserWindow.getAllWindows()) {
    if (!window.isDestroyed()) tell(window.webContents, "onLanguageChanged", language);
  }
}
