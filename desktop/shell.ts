import type { Buffer } from "node:buffer";

/**
 * What the desktop uses of the program it runs in. Only the start script and the bridge load that program; all else
 * gets it handed in, so a test can hand in another one.
 */
export type Shell = {
  app: App;
  BrowserWindow: {
    new (options: WindowOptions): ShellWindow;
    getAllWindows(): ShellWindow[];
    getFocusedWindow(): ShellWindow | null;
    fromWebContents(contents: Contents): ShellWindow | null;
  };
  Menu: {
    buildFromTemplate(items: MenuItem[]): Menu;
    setApplicationMenu(menu: Menu | null): void;
  };
  Tray: new (image: string) => ShellTray;
  Notification: {
    new (options: { title: string; body: string; icon?: string }): ShellNotification;
    isSupported(): boolean;
    /**
     * Only on Windows. Hears of each click, also on what an earlier run has shown, but not which notification it was.
     */
    handleActivation(listener: () => void): void;
  };
  dialog: {
    showMessageBox(options: MessageBox): Promise<{ response: number }>;
    showMessageBox(over: Pick<ShellWindow, "id">, options: Question): Promise<{ response: number }>;
    showMessageBoxSync(options: MessageBox): number;
    showOpenDialog(
      over: Pick<ShellWindow, "id">,
      options: OpenDialog,
    ): Promise<{ canceled: boolean; filePaths: string[] }>;
  };
  shell: {
    openExternal(url: string): Promise<void>;
    /** Gives what went wrong, or an empty text. */
    openPath(path: string): Promise<string>;
    readShortcutLink(path: string): Shortcut;
    /** "create" also overwrites; "update" keeps what the shortcut's new settings leave out. */
    writeShortcutLink(path: string, operation: "create" | "update", shortcut: Shortcut): boolean;
  };
  session: {
    defaultSession: {
      cookies: { set(cookie: Cookie): Promise<void> };
      /** Without it, what pages keep reaches the disk seconds late. */
      flushStorageData(): void;
      readonly availableSpellCheckerLanguages: string[];
      /** Refuses all others. On macOS the system finds out by itself. */
      setSpellCheckerLanguages(languages: string[]): void;
      setPermissionRequestHandler(
        handler: (contents: Contents, permission: string, answer: (granted: boolean) => void) => void,
      ): void;
      setPermissionCheckHandler(handler: (contents: Contents | null, permission: string) => boolean): void;
    };
  };
  safeStorage: {
    isEncryptionAvailable(): boolean;
    encryptString(text: string): Buffer;
    decryptString(encrypted: Buffer): string;
  };
  nativeTheme: { themeSource: "system" | "light" | "dark" };
  systemPreferences: { getAnimationSettings(): { prefersReducedMotion: boolean } };
  screen: {
    getAllDisplays(): Display[];
    getPrimaryDisplay(): Display;
    getDisplayMatching(bounds: Bounds): Display;
    on(event: "display-added" | "display-removed" | "display-metrics-changed", listener: () => void): unknown;
  };
  ipcMain: {
    on(channel: string, listener: (event: Message, ...values: unknown[]) => void): unknown;
    handle(channel: string, answer: (event: Message, ...values: unknown[]) => unknown): void;
  };
};

type App = {
  /** Not so when it runs from its sources. */
  readonly isPackaged: boolean;
  getVersion(): string;
  /** The one that the user likes best comes first. */
  getPreferredSystemLanguages(): string[];
  getPath(name: "appData" | "desktop" | "logs" | "userData"): string;
  setPath(name: "userData" | "sessionData", path: string): void;
  setAppUserModelId(id: string): void;
  /** Only on Windows. */
  setToastActivatorCLSID(id: string): void;
  requestSingleInstanceLock(): boolean;
  releaseSingleInstanceLock(): void;
  whenReady(): Promise<void>;
  quit(): void;
  exit(code?: number): void;
  /** Once this one has ended, as many start as it was called times. */
  relaunch(options: { args: string[] }): void;
  getLoginItemSettings(program?: { path?: string; args?: string[] }): {
    openAtLogin: boolean;
    wasOpenedAtLogin: boolean;
    /** On Windows, whatever the entry is called. */
    executableWillLaunchAtLogin: boolean;
  };
  /** Paths among the arguments need quotes. */
  setLoginItemSettings(item: { openAtLogin: boolean; name?: string; path?: string; args?: string[] }): void;
  on(event: "second-instance", listener: (event: Cancellable, argv: string[]) => void): unknown;
  on(event: "window-all-closed", listener: () => void): unknown;
  on(event: "activate", listener: (event: Cancellable, hasVisibleWindows: boolean) => void): unknown;
  on(event: "before-quit", listener: (event: Cancellable) => void): unknown;
};

export type WindowOptions = Partial<Bounds> & {
  minWidth?: number;
  minHeight?: number;
  title?: string;
  icon?: string;
  backgroundColor?: string;
  show?: boolean;
  /** Without it a window that starts hidden tells its page so, and is never "ready-to-show". */
  paintWhenInitiallyHidden?: boolean;
  frame?: boolean;
  /** A panel lies over other programs on macOS without making this one the active one. */
  type?: "panel" | "toolbar";
  alwaysOnTop?: boolean;
  /** Windows forgets it when its Explorer restarts, but not that a window is a toolbar. */
  skipTaskbar?: boolean;
  resizable?: boolean;
  maximizable?: boolean;
  fullscreenable?: boolean;
  autoHideMenuBar?: boolean;
  titleBarStyle?: "default" | "hidden";
  titleBarOverlay?: boolean | TitleBarOverlay;
  trafficLightPosition?: { x: number; y: number };
  webPreferences: {
    preload: string;
    contextIsolation: true;
    sandbox: true;
    nodeIntegration?: false;
    spellcheck?: boolean;
    backgroundThrottling?: boolean;
    additionalArguments?: string[];
  };
};

export type ShellWindow = {
  readonly id: number;
  readonly webContents: Contents;
  loadURL(url: string): Promise<void>;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  show(): void;
  showInactive(): void;
  hide(): void;
  focus(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  moveTop(): void;
  close(): void;
  destroy(): void;
  /** On a display that enlarges by a fraction they may be some pixels off. */
  getBounds(): Bounds;
  /** Those it has while it is neither maximized nor minimized. */
  getNormalBounds(): Bounds;
  setBounds(bounds: Partial<Bounds>): void;
  setMinimumSize(width: number, height: number): void;
  getOpacity(): number;
  setOpacity(opacity: number): void;
  setAlwaysOnTop(onTop: boolean): void;
  setVisibleOnAllWorkspaces(
    visible: boolean,
    options?: { visibleOnFullScreen?: boolean; skipTransformProcessType?: boolean },
  ): void;
  setBackgroundColor(color: string): void;
  setTitleBarOverlay(overlay: TitleBarOverlay): void;
  setAppDetails(details: {
    appId: string;
    appIconPath: string;
    appIconIndex: number;
    relaunchCommand: string;
    relaunchDisplayName: string;
  }): void;
  once(event: "show" | "ready-to-show" | "closed", listener: () => void): unknown;
  on(event: "show" | "ready-to-show" | "restore" | "closed", listener: () => void): unknown;
  on(event: "move" | "moved" | "resize" | "resized", listener: () => void): unknown;
  /** Only before the user moves or resizes it, never before `setBounds`. */
  on(event: "will-move" | "will-resize", listener: (event: Cancellable, bounds: Bounds) => void): unknown;
  on(event: "close", listener: (event: Cancellable) => void): unknown;
  /** The first asks whether Windows may end the app, which it does as soon as the second one returns. */
  on(event: "query-session-end" | "session-end", listener: () => void): unknown;
  on(event: "app-command", listener: (event: Cancellable, command: string) => void): unknown;
  on(event: "swipe", listener: (event: Cancellable, direction: string) => void): unknown;
  off(event: "close", listener: () => void): unknown;
};

/** The page of a window. */
export type Contents = {
  readonly id: number;
  readonly mainFrame: Frame;
  readonly navigationHistory: {
    canGoBack(): boolean;
    canGoForward(): boolean;
    goBack(): void;
    goForward(): void;
    clear(): void;
  };
  getURL(): string;
  isDestroyed(): boolean;
  reload(): void;
  send(channel: string, ...values: unknown[]): void;
  executeJavaScript(code: string): Promise<unknown>;
  /** By default all pages of a server are enlarged together. */
  setZoomMode(mode: "isolated"): void;
  setWindowOpenHandler(handler: (request: { url: string }) => { action: "deny" }): void;
  on(
    event: "will-navigate" | "will-redirect",
    listener: (event: Cancellable & { url: string }) => void,
  ): unknown;
  on(event: "did-start-navigation", listener: (details: Navigation) => void): unknown;
  on(event: "destroyed" | "render-process-gone", listener: () => void): unknown;
  once(event: "did-finish-load", listener: () => void): unknown;
  off(event: "did-start-navigation", listener: (details: Navigation) => void): unknown;
  off(event: "destroyed", listener: () => void): unknown;
};

/** An address that changes within a page tells of itself too. */
type Navigation = { isMainFrame: boolean; isSameDocument: boolean };

export type Frame = { readonly url: string };

/** A message of a page. The frame is null once it has gone or shows another page. */
export type Message = { readonly sender: Contents; readonly senderFrame: Frame | null };

type Cancellable = { preventDefault(): void };

export type Bounds = { x: number; y: number; width: number; height: number };

export type Display = { id: number; label: string; bounds: Bounds; workArea: Bounds; scaleFactor: number };

export type TitleBarOverlay = { color: string; symbolColor: string; height: number };

/** What a menu is built from. */
export type MenuItem = {
  label?: string;
  type?: "normal" | "separator" | "checkbox";
  role?: MenuRole;
  accelerator?: string;
  checked?: boolean;
  /** The keys of a hidden one work all the same. */
  visible?: boolean;
  submenu?: MenuItem[];
  click?: (item: { checked: boolean }) => void;
};

/** What the system does for a menu item by itself. */
type MenuRole =
  | ("about" | "hide" | "hideOthers" | "unhide")
  | ("undo" | "redo" | "cut" | "copy" | "paste" | "selectAll")
  | ("reload" | "forceReload" | "toggleDevTools" | "resetZoom" | "zoomIn" | "zoomOut" | "togglefullscreen")
  | ("minimize" | "close" | "front");

/** A built menu: nothing looks into it. */
export type Menu = { popup(): void };

export type ShellTray = {
  setToolTip(text: string): void;
  setContextMenu(menu: Menu | null): void;
  displayBalloon(balloon: { iconType: "info"; title: string; content: string }): void;
  on(event: "click", listener: () => void): unknown;
};

export type ShellNotification = {
  show(): void;
  on(event: "click", listener: () => void): unknown;
  /** One that timed out has moved to the notification centre, where it can still be clicked. */
  on(event: "close", listener: (details: { reason?: string }) => void): unknown;
};

export type MessageBox = {
  type: "error" | "warning";
  title: string;
  message: string;
  detail?: string;
  buttons?: string[];
  defaultId?: number;
  noLink?: boolean;
};

/** Without `noLink` the system writes common buttons, such as "OK", in its own language. */
export type Question = { message: string; buttons: string[]; defaultId: number; cancelId: number };

export type OpenDialog = {
  title: string;
  buttonLabel: string;
  defaultPath?: string;
  properties: ("openDirectory" | "createDirectory" | "dontAddToRecent")[];
};

export type Shortcut = {
  target: string;
  args?: string;
  cwd?: string;
  description?: string;
  icon?: string;
  iconIndex?: number;
  appUserModelId?: string;
  toastActivatorClsid?: string;
};

export type Cookie = {
  url: string;
  name: string;
  value: string;
  httpOnly?: boolean;
  sameSite: "lax" | "strict";
  /** In seconds since 1970. Without it the cookie goes with the program. */
  expirationDate?: number;
};
