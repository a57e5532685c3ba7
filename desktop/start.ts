/*
 * Prepares the paths and the shared desktop object, then lets the command line and the
 * single-instance lock decide what this process becomes: a writer or remover of shortcuts, a
 * messenger that has the running instance quit, a refusal inside a packaged app, or the app
 * itself. The instance that runs on hears of later starts through "second-instance" and then shows
 * its window, quits or arranges another start.
 */
import { createHash, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { writeWhole } from "../server/device/protected-files.ts";
import { boot } from "./boot.ts";
import { followSpelling } from "./language.ts";
import { createWindow, showWindow } from "./main-window.ts";
import { createTray, updateAppMenu } from "./menus.ts";
import { followDisplays } from "./notes/displays.ts";
import { createTaskNotes } from "./notes/open-notes.ts";
import { followRequests } from "./planner-requests.ts";
import { sandboxApp } from "./sandbox-app.ts";
import { quit, stopServer } from "./server-process.ts";
import type { Shell } from "./shell.ts";
import { removeShortcuts, writeShortcuts } from "./shortcuts.ts";
import { type Desktop, type Files, identityOf } from "./state.ts";
import { desktopText } from "./texts.ts";
import { watchSessions } from "./watch.ts";
import { readState } from "./window-state.ts";

/** Starts the app, or does what the command line asks for. */
export function start(shell: Shell, platform: NodeJS.Platform, scripts: string): void {
  const { app } = shell;
  const asks = (flag: string) => process.argv.includes(flag);

  const files = prepareFiles(shell, scripts);
  // Has to come after prepareFiles, which makes the folder that the probe is written into. The
  // result stops an ordinary start only: the flags below are looked at first.
  const host = platform === "win32" ? sandboxApp(files.profile, process.env.LOCALAPPDATA) : null;
  if (platform === "win32") {
    copyShortcutIcon(files);
    const { appId, toastActivator } = identityOf(shell);
    app.setAppUserModelId(appId);
    app.setToastActivatorCLSID(toastActivator);
  }
  const { language, theme } = readState(files.windowState);
  const desktop: Desktop = {
    shell,
    platform,
    files,
    windowKey: randomBytes(32).toString("base64url"),
    window: null,
    tray: null,
    server: null,
    serverReady: false,
    quitting: false,
    hidden: asks("--hidden"),
    notifications: new Set(),
    notificationClickedAt: -Infinity,
    notes: createTaskNotes(shell),
    language: language === "pl" ? "pl" : "en",
    theme: theme === "light" ? "light" : "dark",
  };
  followRequests(desktop);

  if (asks("--install")) {
    install(desktop);
  } else if (asks("--uninstall")) {
    removeShortcuts(desktop);
    app.exit(0);
  } else if (asks("--quit")) {
    untilAlone(desktop).then(() => app.exit(0));
  } else if (!app.requestSingleInstanceLock()) {
    // The running instance has been told.
    app.exit(0);
  } else if (host) {
    // While the message is open, a start from the Start Menu must be able to get the lock, as this
    // process listens for no second instance.
    app.releaseSingleInstanceLock();
    refuse(desktop, host);
  } else {
    run(desktop);
  }
}

function prepareFiles({ app }: Shell, scripts: string): Files {
  const profile = join(app.getPath("appData"), "Ombrisk");
  mkdirSync(profile, { recursive: true });
  // The lock belongs to this folder, so the path must be set before anything asks for the lock.
  app.setPath("userData", profile);
  app.setPath("sessionData", profile);
  // The first 12 digits of the hash go into the name, so a changed icon gets a new path, and
  // copyShortcutIcon can take an existing file for the right one.
  const icon = createHash("sha256").update(readFileSync(join(scripts, "icon.ico")));
  return {
    scripts,
    profile,
    data: join(profile, "data"),
    log: join(app.getPath("logs"), "server.log"),
    windowState: join(profile, "window-state.json"),
    shortcutIcon: join(dirname(process.execPath), `tavrenly-${icon.digest("hex").slice(0, 12)}.ico`),
  };
}

function copyShortcutIcon({ scripts, shortcutIcon }: Files): void {
  if (existsSync(shortcutIcon)) return;
  try {
    writeWhole(shortcutIcon, readFileSync(join(scripts, "icon.ico")));
  } catch (failure) {
    console.error("[Tavrenly] The icon of the shortcuts couldn't be written", failure);
  }
}

/** Asking for the lock tells the running instance to quit. Whoever wants that may need its files next. */
async function untilAlone({ shell }: Desktop): Promise<void> {
  const end = performance.now() + 10_000;
  // Each failed try reaches the running instance with --quit: the first makes it quit, later ones
  // change nothing. With 200 ms between them, about 50 tries fit into the 10 seconds.
  while (!shell.app.requestSingleInstanceLock() && performance.now() < end) await pause(200);
}

async function install(desktop: Desktop): Promise<void> {
  const { app } = desktop.shell;
  await app.whenReady();
  try {
    // Throws when a shortcut can't be written; the exit code 1 then tells whoever ran --install.
    writeShortcuts(desktop);
    app.quit();
  } catch (failure) {
    console.error(failure);
    app.exit(1);
  }
}

/** What a packaged app starts gets a plan of its own, which the user would take for an empty one. */
async function refuse({ shell, language }: Desktop, host: string): Promise<void> {
  await shell.app.whenReady();
  shell.dialog.showMessageBoxSync({
    type: "warning",
    title: "Tavrenly",
    message: desktopText("Open Tavrenly from the Start Menu.", language),
    detail: desktopText(
      "It was started from inside {0}, which keeps its own copy of AppData for the programs it starts. Tavrenly would open a separate database there.",
      language,
      [host],
    ),
  });
  shell.app.exit(1);
}

async function run(desktop: Desktop): Promise<void> {
  const { shell, platform, theme } = desktop;
  const { app, session, nativeTheme } = shell;
  let startsAgain = false;
  app.on("second-instance", (_, argv) => {
    const asksToQuit = argv.includes("--quit");
    if (!desktop.quitting) {
      if (asksToQuit) quit(desktop);
      else showWindow(desktop);
    } else if (!asksToQuit && !startsAgain) {
      // Who opens the app while it quits wants to have it: the one that was just started has left by now.
      startsAgain = true;
      // The first argument is the program itself, and --hidden would keep the window out of sight:
      // ["app.exe", "--hidden"] becomes [].
      app.relaunch({ args: process.argv.slice(1).filter((argument) => argument !== "--hidden") });
    }
  });
  // The app stays in the tray: without a listener it would quit.
  app.on("window-all-closed", () => {});
  app.on("activate", (_, hasVisibleWindows) => {
    // Other windows count as visible too, so the main one is checked by itself.
    if (!hasVisibleWindows || !desktop.window?.isVisible()) showWindow(desktop);
  });
  app.on("before-quit", () => {
    desktop.quitting = true;
    // Nothing waits for this promise, but stopServer closes the server's input before its first
    // pause, and that has the server end.
    stopServer(desktop);
  });

  await app.whenReady();
  // setLoginItem passes --hidden on Windows alone, so here the system is asked, before
  // createWindow.
  if (platform === "darwin" && app.getLoginItemSettings().wasOpenedAtLogin) desktop.hidden = true;
  nativeTheme.themeSource = theme;
  // Asking is one way for a page to get a permission, trying is another.
  const isGranted = (permission: string) => permission === "clipboard-sanitized-write";
  session.defaultSession.setPermissionRequestHandler((_, permission, answer) =>
    answer(isGranted(permission)),
  );
  session.defaultSession.setPermissionCheckHandler((_, permission) => isGranted(permission));
  followSpelling(desktop);
  updateAppMenu(desktop);
  createTray(desktop);
  createWindow(desktop);
  followDisplays(desktop);
  // Window and tray exist by now; watchSessions has to wait until boot has succeeded, and a
  // rejection skips it.
  await boot(desktop);
  watchSessions(desktop);
}
