import { contextBridge, ipcRenderer } from "electron";
import type { DesktopBridge } from "../ui/shell/bridge.ts";
import { isLanguage, isTheme } from "./choices.ts";

/** Hands the page each message that is what it should be. */
const listen =
  <Value>(channel: string, isValid: (value: unknown) => value is Value) =>
  (listener: (value: Value) => void) => {
    const hear = (_event: unknown, value: unknown) => {
      if (isValid(value)) listener(value);
    };
    ipcRenderer.on(channel, hear);
    return () => {
      ipcRenderer.off(channel, hear);
    };
  };

const bridge = {
  setLanguage(language) {
    if (isLanguage(language)) ipcRenderer.send("tavrenly:set-language", language);
  },
  onLanguageChanged: listen("tavrenly:language-changed", isLanguage),
  initialTheme: process.argv.includes("--tavrenly-theme=light") ? "light" : "dark",
  setTheme(theme, preference) {
    if (!isTheme(theme)) return;
    ipcRenderer.send("tavrenly:set-theme", theme, preference === "system" ? "system" : theme);
  },
  pickFolder: (near) => ipcRenderer.invoke("tavrenly:pick-folder", typeof near === "string" ? near : null),
} satisfies Partial<DesktopBridge>;

contextBridge.exposeInMainWorld("tavrenlyDesktop", bridge);
