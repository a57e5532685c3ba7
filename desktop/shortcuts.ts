import { readdirSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { removeLeftovers } from "../server/device/protected-files.ts";
import type { Shell } from "./shell.ts";
import { type Desktop, identityOf } from "./state.ts";
import { desktopText } from "./texts.ts";

/* not translated */ const NAME = "Tavrenly.lnk";
/* not translated */ const FORMER_NAME = "Ombrisk.lnk";

function shortcutFolders({ app }: Shell): string[] {
  const startMenu = join(app.getPath("appData"), "Microsoft", "Windows", "Start Menu", "Programs");
  return [startMenu, app.getPath("desktop")];
}

/** Puts the app into the Start Menu and on the desktop. Windows shows notifications only of apps that are there. */
export function writeShortcuts({ shell, platform, files, language }: Desktop): void {
  if (platform !== "win32") return;
  const { appId, toastActivator } = identityOf(shell);
  const icon = { icon: files.shortcutIcon, iconIndex: 0, appUserModelId: appId };
  for (const folder of shortcutFolders(shell)) {
    const path = join(folder, NAME);
    const isWritten = shell.shell.writeShortcutLink(path, "create", {
      ...icon,
      target: process.execPath,
      cwd: dirname(process.execPath),
      description: desktopText("Tasks, time blocks and agent sessions", language),
      // The shell would write an entry that has another one anew, without its icon.
      toastActivatorClsid: toastActivator,
    });
    if (!isWritten) throw new Error(desktopText("Could not create {0}", language, [path]));
  }

  for (const pin of pinsOnTaskbar(shell)) {
    const target = ownTarget(shell, pin);
    if (target) shell.shell.writeShortcutLink(pin, "update", { ...icon, target });
  }
  const former = shortcutFolders(shell).map((folder) => join(folder, FORMER_NAME));
  removeLeftovers(former.filter((path) => ownTarget(shell, path)));
}

function pinsOnTaskbar({ app }: Shell): string[] {
  const quickLaunch = join(app.getPath("appData"), "Microsoft", "Internet Explorer", "Quick Launch");
  const folder = join(quickLaunch, "User Pinned", "TaskBar");
  try {
    const names = readdirSync(folder).filter((name) => name.toLowerCase().endsWith(".lnk"));
    return names.map((name) => join(folder, name));
  } catch {
    return [];
  }
}

/** What the shortcut points at, when that is this program. */
function ownTarget({ shell }: Shell, path: string): string | null {
  try {
    const { target } = shell.readShortcutLink(path);
    const isOwn = resolve(target).toLowerCase() === resolve(process.execPath).toLowerCase();
    return isOwn ? target : null;
  } catch {
    return null;
  }
}

export function removeShortcuts(desktop: Desktop): void {
  const { shell, platform } = desktop;
  if (platform === "win32") {
    removeLeftovers(shortcutFolders(shell).map((folder) => join(folder, NAME)));
  }
  setLoginItem(desktop, false);
}

/** Whether the app starts with the computer. */
export function loginItem({ shell, platform }: Desktop): boolean {
  const { openAtLogin, executableWillLaunchAtLogin } = shell.app.getLoginItemSettings();
  // On Windows the first would look for an entry by another name than ours.
  return platform === "win32" ? executableWillLaunchAtLogin : openAtLogin;
}

export function setLoginItem({ shell, platform, files }: Desktop, openAtLogin: boolean): void {
  const { app } = shell;
  // The program that runs the sources starts no app by itself.
  const folder = app.isPackaged ? [] : [`"${files.scripts}"`];
  app.setLoginItemSettings(
    platform === "win32"
      ? { openAtLogin, name: identityOf(shell).loginItem, args: [...folder, "--hidden"] }
      : { openAtLogin },
  );
}
