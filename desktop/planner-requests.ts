/*
 * Connects the planner page's requests to the system: language, theme, choice of a folder and
 * confirmation, with the task notes' controls registered alongside. A request handled here must
 * come from the planner, and its arguments are checked before use because they arrive untyped.
 * Folder and confirmation requests from elsewhere get null or false without a dialog. The theme
 * and the last folder go into the window state file.
 */
import { statSync } from "node:fs";
import { dirname, isAbsolute } from "node:path";
import type { Theme } from "../server/domain/types.ts";
import { answer, hear } from "./channels.ts";
import { isLanguage, isTheme } from "./choices.ts";
import { setLanguage } from "./language.ts";
import { isPlanner, overlayFor } from "./main-window.ts";
import { registerTaskNoteControls } from "./notes/controls.ts";
import { recolourNotes } from "./notes/windows.ts";
import { type Desktop, THEME_COLORS } from "./state.ts";
import { desktopText } from "./texts.ts";
import { readState, writeState } from "./window-state.ts";

/** Hears what the pages ask of the desktop through the bridge. */
export function followRequests(desktop: Desktop): void {
  const { shell } = desktop;
  hear(shell, "setLanguage", (event, language) => {
    if (isPlanner(desktop, event) && isLanguage(language)) setLanguage(desktop, language);
  });
  hear(shell, "setTheme", (event, theme, preference) => {
    if (isPlanner(desktop, event) && isTheme(theme)) setTheme(desktop, theme, preference === "system");
  });
  answer(shell, "pickFolder", (event, near) =>
    isPlanner(desktop, event) ? pickFolder(desktop, near) : null,
  );
  answer(shell, "confirm", (event, question) =>
    isPlanner(desktop, event) && typeof question === "string" ? confirm(desktop, question) : false,
  );
  registerTaskNoteControls(desktop);
}

function setTheme(desktop: Desktop, theme: Theme, followsSystem: boolean): void {
  const { shell, window, files, platform } = desktop;
  // The planner also tells it with every page that it loads.
  const isNew = desktop.theme !== theme;
  // Set after `isNew`, which needs the old theme, and before `recolourNotes`, which reads the new
  // one from the desktop.
  desktop.theme = theme;
  shell.nativeTheme.themeSource = followsSystem ? "system" : theme;
  window?.setBackgroundColor(THEME_COLORS[theme].background);
  recolourNotes(desktop, isNew);
  if (platform === "win32") window?.setTitleBarOverlay(overlayFor(theme));
  if (readState(files.windowState).theme !== theme) writeState(files.windowState, { theme });
}

async function pickFolder(desktop: Desktop, near: unknown): Promise<string | null> {
  const { shell, window, language, files } = desktop;
  const last = readState(files.windowState).lastFolder;
  // The dialog can start in the parent of the last choice, with its neighbours in view:
  // `/work/app` gives `/work`.
  const beside = typeof last === "string" ? dirname(last) : null;
  const { canceled, filePaths } = await shell.dialog.showOpenDialog(window!, {
    title: desktopText("Choose a folder", language),
    buttonLabel: desktopText("Use this folder", language),
    defaultPath: [near, beside].find(isFolder),
    properties: ["openDirectory", "createDirectory", "dontAddToRecent"],
  });
  // After a cancel this is undefined, so the remembered folder stays as it was and the page gets
  // null.
  const chosen = canceled ? undefined : filePaths[0];
  if (chosen) writeState(files.windowState, { lastFolder: chosen });
  return chosen ?? null;
}

/** The box that a page's own `confirm` shows. Windows writes these two buttons in its user's language. */
async function confirm({ shell, window }: Desktop, message: string): Promise<boolean> {
  const buttons = /* not translated */ ["OK", "Cancel"];
  // Closing the box without pressing a button counts as button 1, Cancel, so the answer is false.
  const box = { message, buttons, defaultId: 0, cancelId: 1 };
  const { response } = await shell.dialog.showMessageBox(window!, box);
  return response === 0;
}

/**
 * `statSync` throws for a path that doesn't exist, which counts as no folder. Relative paths are
 * refused before that, as they would depend on the process's working directory.
 */
function isFolder(path: unknown): path is string {
  try {
    return typeof path === "string" && isAbsolute(path) && statSync(path).isDirectory();
  } catch {
    return false;
  }
}
