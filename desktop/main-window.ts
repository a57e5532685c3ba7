import { readFileSync } from "node:fs";
import { join } from "node:path";
import { reloadAfterCrash } from "./crashed-page.ts";
import { onceDrawn } from "./first-frame.ts";
import { ORIGIN } from "./http.ts";
import { loadingPage } from "./loading-page.ts";
import { inside } from "./notes/places.ts";
import { hideAll } from "./notes/windows.ts";
import { showNotification } from "./notification.ts";
import { stopServer } from "./server-process.ts";
import type { Message, Shell, ShellWindow, WindowOptions } from "./shell.ts";
import { type Desktop, identityOf, THEME_COLORS } from "./state.ts";
import { desktopText } from "./texts.ts";
import { readState, visibleBounds, writeState } from "./window-state.ts";

export function createWindow(desktop: Desktop): ShellWindow {
  const { shell, files, platform, theme, hidden } = desktop;
  // Only the first window may stay hidden.
  desktop.hidden = false;
  const saved = readState(files.windowState);
  const window = new shell.BrowserWindow({
    width: 1440,
    height: 900,
    ...visibleBounds(saved.bounds, (bounds) => shell.screen.getDisplayMatching(bounds).workArea),
    minWidth: 960,
    minHeight: 600,
    title: "Tavrenly",
    backgroundColor: THEME_COLORS[theme].background,
    show: false,
    // Else its page would take itself for visible, and keep asking the server for changes.
    paintWhenInitiallyHidden: !hidden,
    autoHideMenuBar: true,
    ...titleBar(desktop),
    webPreferences: {
      preload: join(files.scripts, "bridge.js"),
      contextIsolation: true,
      sandbox: true,
      spellcheck: true,
      additionalArguments: [`--tavrenly-theme=${theme}`],
    },
  });
  desktop.window = window;
  if (platform === "win32") {
    window.setAppDetails({
      appId: identityOf(shell).appId,
      appIconPath: files.shortcutIcon,
      appIconIndex: 0,
      relaunchCommand: `"${process.execPath}"`,
      relaunchDisplayName: "Tavrenly",
    });
  }
  followNavigation(desktop, window);
  reloadAfterCrash(window.webContents);

  // A hidden window can't be maximized.
  let isToMaximize = saved.maximized === true;
  window.once("show", () => {
    if (isToMaximize) window.maximize();
    isToMaximize = false;
  });
  if (!hidden) onceDrawn(window, () => window.show());
  const savePlace = () => {
    const maximized = isToMaximize || window.isMaximized();
    writeState(files.windowState, { bounds: window.getNormalBounds(), maximized });
  };
  window.on("close", (event) => {
    savePlace();
    if (desktop.quitting) return;
    event.preventDefault();
    hideAll(desktop, true);
    window.hide();
    giveTrayHint(desktop);
  });
  window.on("closed", () => {
    desktop.window = null;
  });
  // After "session-end" nothing is saved any more. The sign-out may still be called off, so nothing ends here.
  window.on("query-session-end", () => {
    savePlace();
    keepTypedTexts(desktop, window);
  });
  window.on("session-end", () => {
    desktop.quitting = true;
    stopServer(desktop);
  });

  load(window, desktop.serverReady ? `${ORIGIN}/today` : startingPage(desktop));
  return window;
}

/** Pages put aside what stands in their dialogs when they go, which Windows doesn't tell them. */
async function keepTypedTexts({ shell }: Desktop, { webContents }: ShellWindow): Promise<void> {
  const { defaultSession } = shell.session;
  defaultSession.flushStorageData();
  await webContents.executeJavaScript('dispatchEvent(new Event("pagehide"))').catch(() => {});
  defaultSession.flushStorageData();
}

function titleBar({ platform, files, theme }: Desktop): Partial<WindowOptions> {
  if (platform === "darwin") {
    // In the middle of the planner's own header.
    return { titleBarStyle: "hidden", titleBarOverlay: true, trafficLightPosition: { x: 14, y: 13 } };
  }
  if (platform !== "win32") return {};
  return {
    icon: join(files.scripts, "icon.ico"),
    titleBarStyle: "hidden",
    titleBarOverlay: overlayFor(theme),
  };
}

export function overlayFor(theme: Desktop["theme"]) {
  const { background, symbol } = THEME_COLORS[theme];
  return { color: background, symbolColor: symbol, height: 40 };
}

function startingPage({ files, language, theme }: Desktop): string {
  const wordmark = readFileSync(join(files.scripts, "server", "public", "brand", "tavrenly-wordmark.png"));
  return loadingPage(desktopText("Starting Tavrenly…", language), { language, theme, wordmark });
}

/** A load that another one replaces is rejected: that is no failure. */
const load = (window: ShellWindow, url: string) => window.loadURL(url).catch(() => {});

/** Brings the planner before the user, on a page of the local server if one is given. */
export function showWindow(desktop: Desktop, url?: string): void {
  const window = desktop.window ?? createWindow(desktop);
  if (url && desktop.serverReady) load(window, url);
  if (window.isMinimized()) window.restore();
  bringIntoSight(desktop, window);
  window.show();
  window.focus();
}

/** The display on which the window was closed may have gone since: the system moves no hidden window. */
function bringIntoSight({ shell: { screen } }: Desktop, window: ShellWindow): void {
  const now = window.getBounds();
  const { bounds, workArea } = screen.getDisplayMatching(now);
  // In full screen it covers the taskbar too.
  if (visibleBounds(now, () => (window.isFullScreen() ? bounds : workArea))) return;
  const isMaximized = window.isMaximized();
  if (isMaximized) window.unmaximize();
  const place = inside(workArea, window.getNormalBounds());
  window.setBounds(place);
  // From a display with another scaling it comes in another size.
  window.setBounds(place);
  if (isMaximized) window.maximize();
}

/** Says once that closing the window doesn't end the app. */
function giveTrayHint(desktop: Desktop): void {
  const { platform, tray, files, language } = desktop;
  if (readState(files.windowState).trayHintShown) return;
  writeState(files.windowState, { trayHintShown: true });
  const t = (text: string) => desktopText(text, language);
  const title = t("Tavrenly is still running");
  if (platform === "win32") {
    const content = t("It stays in the tray so agents can report back. Right-click the icon to quit.");
    tray?.displayBalloon({ iconType: "info", title, content });
  } else {
    const body = t(
      "It stays in the menu bar so agents can report back. Quit it from the menu bar icon or with ⌘Q.",
    );
    showNotification(desktop, { title, body });
  }
}

/** The window holds the planner alone: whatever else a page leads to opens where the user opens such things. */
function followNavigation({ shell }: Desktop, window: ShellWindow): void {
  window.on("app-command", (_, command) => {
    if (command === "browser-backward") goBack(window);
    if (command === "browser-forward") goForward(window);
  });
  window.on("swipe", (_, direction) => {
    if (direction === "right") goBack(window);
    if (direction === "left") goForward(window);
  });
  window.webContents.setWindowOpenHandler(({ url }) => {
    // In a browser the page would lack the window key.
    if (sameOrigin(url)) load(window, url);
    else openOutside(shell, url);
    return { action: "deny" };
  });
  window.webContents.on("will-navigate", (event) => {
    if (sameOrigin(event.url) || event.url.startsWith("data:")) return;
    event.preventDefault();
    openOutside(shell, event.url);
  });
}

export function goBack(window: ShellWindow | null): void {
  const history = window?.webContents.navigationHistory;
  if (history?.canGoBack()) history.goBack();
}

export function goForward(window: ShellWindow | null): void {
  const history = window?.webContents.navigationHistory;
  if (history?.canGoForward()) history.goForward();
}

/** Whether the planner's own page speaks: not a frame in it, nor a page of another server. */
export function isPlanner({ window }: Desktop, { sender, senderFrame }: Message): boolean {
  return (
    sender === window?.webContents && senderFrame === sender.mainFrame && sameOrigin(senderFrame?.url ?? "")
  );
}

/** An address that merely begins like the server's, as one of port 43190 does, is another one. */
const sameOrigin = (url: string) => URL.parse(url)?.origin === ORIGIN;

const OPENS_OUTSIDE = ["http:", "https:", "mailto:"];

function openOutside({ shell }: Shell, url: string): void {
  if (OPENS_OUTSIDE.includes(URL.parse(url)?.protocol ?? "")) shell.openExternal(url).catch(() => {});
}
