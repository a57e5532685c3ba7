import type { Shell } from "../shell.ts";
import { app } from "./app.ts";
import { ipcMain, session } from "./contents.ts";
import { dialog, Menu, Notification, Tray } from "./surfaces.ts";
import { nativeTheme, safeStorage, screen, shell, systemPreferences } from "./system.ts";
import { BrowserWindow } from "./windows.ts";

const electron = {
  ...{ app, BrowserWindow, Menu, Tray, Notification, dialog, shell },
  ...{ session, safeStorage, nativeTheme, systemPreferences, screen, ipcMain },
} satisfies Shell;

/** What the app gets when it requires "electron". */
export { electron as "module.exports" };
