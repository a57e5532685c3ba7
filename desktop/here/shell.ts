import type { Shell } from "../shell.ts";
import { app } from "./app.ts";
import { ipcMain } from "./contents.ts";
import { flushStorageData } from "./disk.ts";
import { defaultSession } from "./session.ts";
import { dialog, Menu, Notification, Tray } from "./surfaces.ts";
import { nativeTheme, safeStorage, screen, shell, systemPreferences } from "./system.ts";
import { BrowserWindow } from "./windows.ts";

const electron = {
  ...{ app, BrowserWindow, Menu, Tray, Notification, dialog, shell },
  session: { defaultSession: { ...defaultSession, flushStorageData } },
  ...{ safeStorage, nativeTheme, systemPreferences, screen, ipcMain },
} satisfies Shell;

/** What the app gets when it requires "electron". */
export { electron as "module.exports" };
