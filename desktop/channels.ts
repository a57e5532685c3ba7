import { statSync } from "node:fs";
import { isAbsolute } from "node:path";
import { LANGUAGE_COOKIE } from "../server/domain/translate.ts";
import type { Language, Theme } from "../server/domain/types.ts";
import { isLanguage, isTheme } from "./choices.ts";
import { ORIGIN } from "./http.ts";
import { isPlanner, overlayFor } from "./main-window.ts";
import { updateAppMenu, updateTrayMenu } from "./menus.ts";
import { registerTaskNoteControls } from "./notes/controls.ts";
import { recolourNotes } from "./notes/windows.ts";
import { type Desktop, THEME_COLORS } from "./state.ts";
import { desktopText } from "./texts.ts";
import { readState, writeState } from "./window-state.ts";

/** Hears what the pages ask of the desktop through the bridge. */
export function openChannels(desktop: Desktop): void {
  const { ipcMain } = desktop.shell;
  ipcMain.on("tavrenly:set-language", (event, language) => {
    if (isPlanner(desktop, event) && isLanguage(language)) setLanguage(desktop, language);
  });
  ipcMain.on("tavrenly:set-theme", (event, theme, preference) => {
    if (isPlanner(desktop, event) && isTheme(theme)) setTheme(desktop, theme, preference === "system");
  });
  ipcMain.handle("tavrenly:pick-folder", (event, near) =>
    isPlanner(desktop, event) ? pickFolder(desktop, near) : null,
  );
  registerTaskNoteControls(desktop);
}

/** The server draws its pages in the language that this cookie names. */
export function setLanguageCookie({ shell, language }: Desktop): Promise<void> {
  return shell.session.defaultSession.cookies.set({
    url: ORIGIN,
    name: LANGUAGE_COOKIE,
    value: language,
    sameSite: "lax",
    expirationDate: Math.round(Date.now() / 1000) + 31_536_000,
  });
}

async function setLanguage(desktop: Desktop, language: Language): Promise<void> {
  desktop.language = language;
  writeState(desktop.files.windowState, { language });
  await setLanguageCookie(desktop);
  updateAppMenu(desktop);
  updateTrayMenu(desktop);
  for (const window of desktop.shell.BrowserWindow.getAllWindows()) {
    if (!window.isDestroyed()) window.webContents.send("tavrenly:language-changed", language);
  }
}

function setTheme(desktop: Desktop, theme: Theme, followsSystem: boolean): void {
  const { shell, window, files, platform } = desktop;
  // The planner also tells it with every page that it loads.
  const isNew = desktop.theme !== theme;
  desktop.theme = theme;
  shell.nativeTheme.themeSource = followsSystem ? "system" : theme;
  window?.setBackgroundColor(THEME_COLORS[theme].background);
  recolourNotes(desktop, isNew);
  if (platform === "win32") window?.setTitleBarOverlay(overlayFor(theme));
  if (readState(files.windowState).theme !== theme) writeState(files.windowState, { theme });
}

async function pickFolder({ shell, window, language }: Desktop, near: unknown): Promise<string | null> {
  const { canceled, filePaths } = await shell.dialog.showOpenDialog(window!, {
    title: desktopText("Choose a folder", language),
    buttonLabel: desktopText("Use this folder", language),
    defaultPath: isFolder(near) ? near : undefined,
    properties: ["openDirectory", "createDirectory", "dontAddToRecent"],
  });
  return canceled ? null : (filePaths[0] ?? null);
}

function isFolder(path: unknown): path is string {
  try {
    return typeof path === "string" && isAbsolute(path) && statSync(path).isDirectory();
  } catch {
    return false;
  }
}
