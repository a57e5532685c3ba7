import type { ShellWindow } from "./shell.ts";

/** From then on a loaded page has drawn itself on any computer. */
const PATIENCE = 500;

/**
 * Calls back once the window can be shown without a flash. The shell says so itself, but in some of its versions not
 * of a hidden window.
 */
export function onceDrawn(window: ShellWindow, show: () => void): void {
  let isDrawn = false;
  const drawn = () => {
    if (isDrawn || window.isDestroyed()) return;
    isDrawn = true;
    show();
  };
  window.once("ready-to-show", drawn);
  window.webContents.once("did-finish-load", () => setTimeout(drawn, PATIENCE));
}
