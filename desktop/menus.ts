/*
 * Builds the tray's menu and the application menu from templates, in the current language and for
 * the current platform. Electron doesn't refresh a built menu from its template, so a change of
 * language or of the login setting means building it anew through the two update functions. Click
 * handlers keep the desktop object rather than its values, and so act on the window and settings
 * of the moment of the click.
 */
import { join } from "node:path";
import { goBack, goForward, showWindow } from "./main-window.ts";
import { quit } from "./server-process.ts";
import type { MenuItem } from "./shell.ts";
import { loginItem, setLoginItem } from "./shortcuts.ts";
import type { Desktop } from "./state.ts";
import { desktopText } from "./texts.ts";

/**
 * One object serves in all the templates, as it holds no state of its own.
 */
const separator: MenuItem = { type: "separator" };

/**
 * The tray has to be stored on the desktop object before updateTrayMenu runs, which looks for it
 * there.
 */
export function createTray(desktop: Desktop): void {
  const { shell, platform, files } = desktop;
  const isMac = platform === "darwin";
  // macOS tints a picture by its name.
  desktop.tray = new shell.Tray(join(files.scripts, isMac ? "trayTemplate.png" : "icon.ico"));
  desktop.tray.setToolTip("Tavrenly");
  // There a click opens the menu.
  if (!isMac) desktop.tray.on("click", () => showWindow(desktop));
  updateTrayMenu(desktop);
}

/** Also after a change of what it shows: a built menu keeps its language and its check mark. */
export function updateTrayMenu(desktop: Desktop): void {
  // Without a tray this does nothing, so a change of language may come before the tray exists.
  desktop.tray?.setContextMenu(desktop.shell.Menu.buildFromTemplate(trayItems(desktop)));
}

function trayItems(desktop: Desktop): MenuItem[] {
  const t = (text: string) => desktopText(text, desktop.language);
  const { shell, platform, files } = desktop;
  return [
    { label: t("Open Tavrenly"), click: () => showWindow(desktop) },
    separator,
    {
      label: platform === "darwin" ? t("Open at Login") : t("Start with Windows"),
      type: "checkbox",
      checked: loginItem(desktop),
      // Electron has already flipped the mark when this runs, so checked is the state wanted. The
      // rebuild then reads loginItem again, and the mark shows what was really stored: if the
      // setting didn't take, it goes back.
      click: ({ checked }) => {
        setLoginItem(desktop, checked);
        updateTrayMenu(desktop);
      },
    },
    { label: t("Open data folder"), click: () => shell.shell.openPath(files.data) },
    { label: t("Open server log"), click: () => shell.shell.openPath(files.log) },
    separator,
    { label: t("Quit Tavrenly"), click: () => quit(desktop) },
  ];
}

/** Gives the windows their shortcuts; on Windows the menu bar itself stays hidden. */
export function updateAppMenu(desktop: Desktop): void {
  const { Menu } = desktop.shell;
  Menu.setApplicationMenu(Menu.buildFromTemplate(appItems(desktop)));
}

/**
 * Entries with a role get their action from Electron, and mostly their shortcut too; the others
 * bring a click handler of their own. Even entries that nobody sees in a hidden menu bar matter,
 * because their accelerators work through this menu.
 */
function appItems(desktop: Desktop): MenuItem[] {
  const t = (text: string) => desktopText(text, desktop.language);
  const isMac = desktop.platform === "darwin";
  // Shared by both platforms, which add their own accelerator to a copy.
  const quitItem = { label: t("Quit Tavrenly"), click: () => quit(desktop) };
  return [
    {
      label: "Tavrenly",
      submenu: isMac
        ? [
            { label: t("About Tavrenly"), role: "about" },
            separator,
            { label: t("Hide Tavrenly"), role: "hide" },
            { label: t("Hide others"), role: "hideOthers" },
            { label: t("Show all windows"), role: "unhide" },
            separator,
            { ...quitItem, accelerator: "Cmd+Q" },
          ]
        : [
            {
              label: t("Close window"),
              accelerator: "Ctrl+W",
              // Closes whichever window has the focus, which may be a note rather than the
              // planner. With none focused nothing happens.
              click: () => desktop.shell.BrowserWindow.getFocusedWindow()?.close(),
            },
            { ...quitItem, accelerator: "Ctrl+Q" },
          ],
    },
    {
      label: t("Edit"),
      submenu: [
        { label: t("Undo"), role: "undo" },
        { label: t("Redo"), role: "redo" },
        separator,
        { label: t("Cut"), role: "cut" },
        { label: t("Copy"), role: "copy" },
        { label: t("Paste"), role: "paste" },
        { label: t("Select all"), role: "selectAll" },
      ],
    },
    {
      label: t("View"),
      submenu: [
        { label: t("Reload"), role: "reload" },
        { label: t("Force reload"), role: "forceReload" },
        { label: t("Developer tools"), role: "toggleDevTools" },
        separator,
        { label: t("Actual size"), role: "resetZoom" },
        { label: t("Zoom in"), role: "zoomIn" },
        // Its own key is the plus, which most keyboards have above this one.
        { role: "zoomIn", accelerator: isMac ? "Cmd+=" : "Ctrl+=", visible: false },
        { label: t("Zoom out"), role: "zoomOut" },
        separator,
        { label: t("Full screen"), role: "togglefullscreen" },
        {
          label: t("Back"),
          accelerator: isMac ? "Cmd+[" : "Alt+Left",
          // The window is looked up at the click, since it may have been closed and created again
          // after the menu was built. goBack accepts null.
          click: () => goBack(desktop.window),
        },
        {
          label: t("Forward"),
          accelerator: isMac ? "Cmd+]" : "Alt+Right",
          click: () => goForward(desktop.window),
        },
      ],
    },
    ...(isMac
      ? [
          {
            label: t("Window"),
            submenu: [
              { label: t("Minimize"), role: "minimize" },
              { label: t("Close window"), role: "close" },
              { label: t("Bring all to front"), role: "front" },
            ],
          } satisfies MenuItem,
        ]
      : []),
  ];
}
