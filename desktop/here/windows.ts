/*
 * Models a desktop window in memory, with its place, visibility, focus and events, while the page
 * inside is a WebContents that gets told of size and visibility. Commands such as show, minimize
 * or setBounds change private fields first, then inform the page, then emit an event, so a
 * listener that queries the window finds the new state. Focus is a single static slot shared by
 * all windows, and the exported set holds those not yet destroyed. Acts of the user, such as drag
 * and close, first pass through userMay, while setBounds and destroy skip that question.
 */
import { EventEmitter } from "node:events";
import type { Bounds, Contents, ShellWindow, TitleBarOverlay, WindowOptions } from "../shell.ts";
import { userMay, WebContents } from "./contents.ts";
import { screen } from "./system.ts";

/** In the order in which they were opened. */
export const windows = new Set<BrowserWindow>();

const scaleAt = (bounds: Bounds) => screen.getDisplayMatching(bounds).scaleFactor;

export class BrowserWindow extends EventEmitter implements ShellWindow {
  static #last = 0;
  /**
   * At most one window has the focus. Hiding, minimizing or destroying the holder clears this and
   * passes the focus to no other window.
   */
  static #focused: BrowserWindow | null = null;
  static getAllWindows = () => [...windows];
  static getFocusedWindow = () => BrowserWindow.#focused;
  static fromWebContents = (contents: Contents) =>
    [...windows].find((window) => window.webContents === contents) ?? null;

  readonly id = ++BrowserWindow.#last;
  readonly webContents: WebContents;
  /** What nothing but the control port reads. */
  readonly look: {
    title: string;
    backgroundColor: string;
    overlay?: TitleBarOverlay | boolean;
    details?: object;
  };
  alwaysOnTop: boolean;
  /** Whether the taskbar has a button for it. */
  inTaskbar: boolean;
  #options: WindowOptions;
  /**
   * The normal place, which maximizing leaves untouched so that unmaximize can return to it.
   */
  #bounds: Bounds;
  #minimum: { width: number; height: number };
  #opacity = 1;
  #visible = false;
  #minimized = false;
  /** Where it stands while it is maximized. */
  #maximized: Bounds | null = null;
  #destroyed = false;

  constructor(options: WindowOptions) {
    super();
    const { sandbox, contextIsolation, nodeIntegration } = options.webPreferences;
    if (!sandbox || !contextIsolation || nodeIntegration) {
      throw new Error("A page must be sandboxed, isolated and without Node.");
    }
    // Without a position the window is centred in the primary work area: 800 wide in an area of
    // 1920 that begins at 0 gives x = 560. One larger than the area begins at its left or top
    // edge, since the offset stops at 0.
    const { x, y, width = 800, height = 600 } = options;
    const area = screen.getPrimaryDisplay().workArea;
    this.#options = options;
    this.#minimum = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 };
    this.#bounds = {
      x: x ?? area.x + Math.max(0, Math.round((area.width - width) / 2)),
      y: y ?? area.y + Math.max(0, Math.round((area.height - height) / 2)),
      width: Math.max(width, this.#minimum.width),
      height: Math.max(height, this.#minimum.height),
    };
    this.alwaysOnTop = options.alwaysOnTop ?? false;
    this.inTaskbar = !options.skipTaskbar && options.type !== "toolbar";
    this.look = {
      title: options.title ?? "",
      backgroundColor: options.backgroundColor ?? "#ffffff",
      overlay: options.titleBarOverlay,
    };
    windows.add(this);
    const shown = options.show !== false;
    this.webContents = new WebContents(this.id, options.webPreferences);
    this.webContents.on("ready-to-show", () => this.emit("ready-to-show"));
    this.webContents.resize(this.#bounds);
    // A page is told that it is hidden only once its window was seen.
    if (!shown && options.paintWhenInitiallyHidden === false) this.webContents.setVisible(false);
    if (shown) this.show();
  }

  loadURL = (url: string) => this.webContents.load(url);
  isDestroyed = () => this.#destroyed;
  isVisible = () => this.#visible && !this.#minimized;
  isMinimized = () => this.#minimized;
  isMaximized = () => this.#maximized !== null;
  isFullScreen = () => false;
  getOpacity = () => this.#opacity;

  show(): void {
    this.showInactive();
    this.focus();
  }

  /**
   * A second call changes nothing, so "show" comes once for each passage from hidden to shown.
   */
  showInactive(): void {
    if (this.#visible) return;
    this.#visible = true;
    this.webContents.setVisible(true);
    this.emit("show");
  }

  hide(): void {
    if (!this.#visible) return;
    this.#visible = false;
    this.#loseFocus();
    this.webContents.setVisible(false);
    this.emit("hide");
  }

  /**
   * Ignored while the window is hidden or minimized. Hence show() on a minimized window doesn't
   * focus it, and a caller has to restore it first.
   */
  focus(): void {
    if (this.isVisible()) BrowserWindow.#focused = this;
  }

  #loseFocus(): void {
    if (BrowserWindow.#focused === this) BrowserWindow.#focused = null;
  }

  minimize(): void {
    // The visible flag stays as it was, because restore() reads it to decide what the page is
    // told.
    this.#minimized = true;
    this.#loseFocus();
    this.webContents.setVisible(false);
    this.emit("minimize");
  }

  restore(): void {
    if (this.#minimized) {
      this.#minimized = false;
      this.webContents.setVisible(this.#visible);
      this.emit("restore");
    } else if (this.#maximized) {
      this.unmaximize();
    }
  }

  /** Shows it too, without the focus. */
  maximize(): void {
    // This has to precede the resize below, which reads its size through place.
    this.#maximized = screen.getDisplayMatching(this.#bounds).workArea;
    this.showInactive();
    this.webContents.resize(this.place);
    this.emit("maximize");
  }

  unmaximize(): void {
    this.#maximized = null;
    this.webContents.resize(this.#bounds);
    this.emit("unmaximize");
  }

  moveTop(): void {
    // A Set keeps the order of insertion, so taking the window out and adding it again puts it
    // last in getAllWindows().
    windows.delete(this);
    windows.add(this);
  }

  close(): void {
    if (this.#destroyed || !userMay(this, "close")) return;
    this.destroy();
  }

  destroy(): void {
    if (this.#destroyed) return;
    // Set before the page ends and "closed" goes out, so a listener that calls destroy() again
    // returns at once.
    this.#destroyed = true;
    this.#visible = false;
    this.#loseFocus();
    windows.delete(this);
    this.webContents.end();
    this.emit("closed");
  }

  /** Where a person sees it. */
  get place(): Bounds {
    return { ...(this.#maximized ?? this.#bounds) };
  }

  /** Where a display enlarges by a fraction, the shell's own rounding makes windows larger than they are. */
  getBounds(): Bounds {
    const { width, height, ...corner } = this.place;
    // At a scale of 1.5 a window of 800 by 600 reports 803 by 603; at 1 or 2 it reports its real
    // size.
    const extra = Number.isInteger(scaleAt(this.#bounds)) ? 0 : 3;
    return { ...corner, width: width + extra, height: height + extra };
  }

  getNormalBounds = () => ({ ...this.#bounds });

  /**
   * Fields left out keep their value. Going from a display at scale 1 to one at 1.5, a width of
   * 900 becomes 600. A second call with the same bounds starts on the new display, where the ratio
   * is 1, and so gives the full 900.
   */
  setBounds(bounds: Partial<Bounds>): void {
    const before = this.#bounds;
    const next = { ...before, ...bounds };
    // It takes its size from the display that it comes from.
    const scale = scaleAt(before) / scaleAt(next);
    next.width = Math.max(Math.round(next.width * scale), this.#minimum.width);
    next.height = Math.max(Math.round(next.height * scale), this.#minimum.height);
    this.#bounds = next;
    if (next.x !== before.x || next.y !== before.y) this.emit("move");
    // A mere move ends here, without "resize"; a call that changes both place and size emits
    // "move" first.
    if (next.width === before.width && next.height === before.height) return;
    this.webContents.resize(next);
    this.emit("resize");
  }

  /** A new taskbar knows what kind of window it is, and nothing of what was asked of the old one. */
  meetNewTaskbar(): void {
    this.inTaskbar = this.#options.type !== "toolbar";
  }

  /** As the user does it, with the mouse. */
  drag(bounds: Partial<Bounds>): void {
    const before = this.#bounds;
    const next = { ...before, ...bounds };
    const resizes = next.width !== before.width || next.height !== before.height;
    // A window that can't be resized refuses the whole drag, even if its position would change as
    // well.
    if (resizes && this.#options.resizable === false) return;
    if (!userMay(this, resizes ? "will-resize" : "will-move", {}, next)) return;
    this.setBounds(next);
    this.emit(resizes ? "resized" : "moved");
  }

  setMinimumSize(width: number, height: number): void {
    // The present size stays; the new minimum counts from the next setBounds.
    this.#minimum = { width, height };
  }

  setOpacity(opacity: number): void {
    this.#opacity = Math.min(1, Math.max(0, opacity));
  }

  setAlwaysOnTop(onTop: boolean): void {
    this.alwaysOnTop = onTop;
  }

  setVisibleOnAllWorkspaces(): void {}

  setBackgroundColor(color: string): void {
    this.look.backgroundColor = color;
  }

  setTitleBarOverlay(overlay: TitleBarOverlay): void {
    // What counts is the option given at creation, so an overlay can't be added to a window made
    // without one.
    if (!this.#options.titleBarOverlay) throw new Error("Titlebar overlay is not enabled");
    this.look.overlay = overlay;
  }

  setAppDetails(details: object): void {
    this.look.details = details;
  }
}
