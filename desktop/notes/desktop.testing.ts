/* not translated */
import { EventEmitter } from "node:events";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { CHANNELS, type News, type Question, type Wish } from "../channels.ts";
import type { Bounds, Message, Shell, WindowOptions } from "../shell.ts";
import type { Desktop } from "../state.ts";
import { hearReport } from "./note-window.ts";
import { createTaskNotes, type NoteWindow } from "./open-notes.ts";
import { showNote } from "./windows.ts";

/** A window without a page: it stands, fades and hears what it is sent. */
export class WindowRecord extends EventEmitter {
  /**
   * In the order of sending, which heard relies on when it searches from the end. A reload is
   * entered here too, under the name "reload".
   */
  readonly sent: [channel: string, value: unknown][] = [];
  bounds: Bounds;
  opacity = 1;
  visible = false;
  destroyed = false;
  url = "";
  /**
   * It has an emitter of its own, so that events of the page and of the window stay apart.
   */
  webContents = Object.assign(new EventEmitter(), {
    mainFrame: { url: "" },
    isDestroyed: () => this.destroyed,
    send: (channel: string, value: unknown) => this.sent.push([channel, value]),
    setWindowOpenHandler() {},
    reload: () => this.sent.push(["reload", null]),
    setZoomMode() {},
  });

  constructor({ x = 0, y = 0, width = 0, height = 0 }: Partial<WindowOptions>) {
    super();
    this.bounds = { x, y, width, height };
  }

  /**
   * Only notes the address. No event follows, so a test has to emit "ready-to-show" itself, as
   * openNote does.
   */
  async loadURL(url: string) {
    this.webContents.mainFrame.url = url;
  }
  isDestroyed = () => this.destroyed;
  isVisible = () => this.visible;
  isMinimized = () => false;
  showInactive = () => {
    this.visible = true;
  };
  hide = () => {
    this.visible = false;
  };
  /** Its page goes first. */
  close() {
    // Until the timer fires, the window still counts as standing. If close is called twice before
    // that, the second timer finds it destroyed, and "closed" is emitted once.
    setTimeout(() => {
      if (this.destroyed) return;
      this.destroyed = true;
      this.emit("closed");
    });
  }
  getBounds = () => this.bounds;
  setBounds(bounds: Partial<Bounds>) {
    // Replaces the object instead of changing it, so bounds that were read earlier, such as the
    // start of a motion, keep their values.
    this.bounds = { ...this.bounds, ...bounds };
  }
  getOpacity = () => this.opacity;
  setOpacity = (opacity: number) => {
    this.opacity = opacity;
  };
  setMinimumSize() {}
  setAlwaysOnTop() {}
  moveTop() {}
  setBackgroundColor() {}

  /** As the user does it. */
  drag(bounds: Partial<Bounds>) {
    // The order matters to listeners: at "will-move" the window still has its old bounds, at
    // "moved" the new ones.
    this.emit("will-move");
    this.setBounds(bounds);
    this.emit("moved");
  }

  /** What it was told last. */
  heard = (name: News) => this.sent.findLast(([channel]) => channel === CHANNELS[name])?.[1];
}

export const MAIN = { x: 0, y: 0, width: 1920, height: 1040 };
/** Left of the main one. */
export const SECOND = { x: -1366, y: 120, width: 1366, height: 728 };

/** A running desktop with windows that have no pages. */
export function desktopRecord({ areas = [MAIN], windowState = "" } = {}) {
  // Looked up at every call of getAnimationSettings, so a test can switch it on a running desktop.
  const system = { reducedMotion: false };
  // Ids count from 1 in the order of the areas, and the first display is the primary one. The
  // default display "1" of openNote is therefore that one.
  const displays = areas.map((workArea, index) => ({
    ...{ id: index + 1, label: `Screen ${index + 1}`, workArea, bounds: workArea, scaleFactor: 1 },
  }));
  // Questions and wishes share the map, with one handler per channel: a later registration
  // replaces the earlier one.
  const handlers = new Map<string, (event: Message, ...values: unknown[]) => unknown>();
  const shell = {
    BrowserWindow: WindowRecord,
    systemPreferences: { getAnimationSettings: () => ({ prefersReducedMotion: system.reducedMotion }) },
    screen: Object.assign(new EventEmitter(), {
      getAllDisplays: () => displays,
      getPrimaryDisplay: () => displays[0],
      // Goes by the horizontal position alone. With MAIN and SECOND, a window at x = -200 that is
      // 300 wide has its middle at -50 and belongs to SECOND; at x = -100 the middle is 50, and it
      // belongs to MAIN. If none fits, the first display is given.
      getDisplayMatching: ({ x, width }: Bounds) =>
        displays.find(({ workArea }) => x + width / 2 >= workArea.x && x < workArea.x + workArea.width) ??
        displays[0],
    }),
    ipcMain: {
      handle: (channel: string, answer: () => unknown) => handlers.set(channel, answer),
      on: (channel: string, listener: () => unknown) => handlers.set(channel, listener),
    },
  } as unknown as Shell;
  const window = new WindowRecord({});
  window.webContents.mainFrame.url = "http://127.0.0.1:4319/today";
  // Each desktop gets a new folder unless a file is passed. Passing the same file again lets a
  // second desktop find what the first one stored.
  const file = windowState || join(mkdtempSync(join(tmpdir(), "notes-")), "window-state.json");
  const desktop = {
    ...{ shell, window, platform: "win32", language: "en", theme: "dark", quitting: false },
    ...{ serverReady: true, windowKey: "key", files: { windowState: file, scripts: "" } },
    notes: createTaskNotes(shell),
  } as unknown as Desktop;

  return {
    desktop,
    planner: window,
    system,
    displays,
    /** Says it as the page of a window does. */
    say(from: WindowRecord, name: Question | Wish, ...values: unknown[]): unknown {
      const { webContents } = from;
      // The frame is the very object that the window holds as its main frame, so a comparison by
      // identity succeeds.
      const event = { sender: webContents, senderFrame: webContents.mainFrame } as unknown as Message;
      return handlers.get(CHANNELS[name])!(event, ...values);
    },
  };
}

/**
 * The seconds are the id modulo 60, so ids that are 60 apart share a stamp: 1 and 61 both end in
 * "01".
 */
export const stampOf = (id: number) => `2026-03-02T09:00:${String(id % 60).padStart(2, "0")}`;

/** Opens the note of a task, with its page drawn and its task told of. */
export function openNote(desktop: Desktop, id: number, { display = "1", facts = {} } = {}) {
  // The scope "local" has to agree with the key that noteOf looks up.
  const result = showNote(desktop, { id, createdAt: stampOf(id) }, "local", display);
  const note = noteOf(desktop, id);
  // A note that was open already is neither drawn nor reported again, so the facts count only for
  // a new one.
  if (result.status === "opened") {
    (note.window as unknown as WindowRecord).emit("ready-to-show");
    hearReport(desktop, note, { title: `Task ${id}`, status: "todo", priority: 0, ...facts });
  }
  // If no note came of it, the window is undefined in spite of its type.
  return { ...result, window: note?.window as unknown as WindowRecord };
}

export const noteOf = ({ notes }: Desktop, id: number): NoteWindow => notes.open.get(`local:${id}`)!;
