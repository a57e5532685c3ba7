import type { Contents, Shell } from "../shell.ts";
import { browser } from "./browser.ts";
import { settings } from "./system.ts";

type Session = Shell["session"]["defaultSession"];
let onRequest: Parameters<Session["setPermissionRequestHandler"]>[0] | undefined;
let onCheck: Parameters<Session["setPermissionCheckHandler"]>[0] | undefined;

export const defaultSession: Omit<Session, "flushStorageData"> = {
  cookies: {
    async set({ url, name, value, httpOnly, sameSite, expirationDate }) {
      const cookie = { url, name, value, httpOnly, expires: expirationDate };
      const cookies = [{ ...cookie, sameSite: sameSite === "strict" ? "Strict" : "Lax" } as const];
      await (await browser()).browser.send("Storage.setCookies", { cookies });
    },
  },
  availableSpellCheckerLanguages: ["de", "en-AU", "en-CA", "en-GB", "en-US", "pl"],
  setSpellCheckerLanguages(languages) {
    const unknown = languages.find(
      (language) => !defaultSession.availableSpellCheckerLanguages.includes(language),
    );
    if (unknown) throw new Error(`Invalid language code provided: "${unknown}" is not a valid language code`);
    spelling = languages;
  },
  setPermissionRequestHandler(handler) {
    onRequest = handler;
  },
  setPermissionCheckHandler(handler) {
    onCheck = handler;
  },
};

/** The languages that texts are checked in: by themselves those of the system. */
let spelling = settings.languages.slice(0, 1);
export const spellingLanguages = () => spelling;

/** By the shell's names and Chromium's. */
export const PERMISSIONS = {
  "clipboard-sanitized-write": "clipboard-write",
  "clipboard-read": "clipboard-read",
  notifications: "notifications",
  geolocation: "geolocation",
};

/** Whoever refuses only what is asked for leaves open what is tried without asking. */
export function isGranted(contents: Contents, permission: string): boolean {
  let granted = true;
  onRequest?.(contents, permission, (answer) => {
    granted = answer;
  });
  return granted || !onCheck || onCheck(contents, permission);
}
