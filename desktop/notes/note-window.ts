import { join } from "node:path";
import { toDateStr } from "../../server/domain/dates.ts";
import { recordOf } from "../../server/domain/json.ts";
import { noteMinimum } from "../../server/domain/note-layout.ts";
import type { NoteMeta } from "../../server/domain/note-workspace.ts";
import { printable } from "../../server/domain/text.ts";
import { reloadAfterCrash } from "../crashed-page.ts";
import { onceDrawn } from "../first-frame.ts";
import { ORIGIN } from "../http.ts";
import type { Bounds, ShellWindow } from "../shell.ts";
import { type Desktop, THEME_COLORS } from "../state.ts";
import { desktopText } from "../texts.ts";
import { settingsOf } from "./layouts.ts";
import { keyOf, type NoteWindow } from "./open-notes.ts";
import {
  displayIdOf,
  dropArrangement,
  inside,
  isStill,
  notesOn,
  publishStyle,
  putAt,
  rememberPosition,
  scheduleArrange,
  waveDelays,
} from "./places.ts";

/** Opens the window of a task's note. It shows once its page has drawn itself. */
export function createNote(
  desktop: Desktop,
  { id, createdAt, scope }: Pick<NoteWindow, "id" | "createdAt" | "scope">,
  bounds: Bounds,
  onClosed: () => void,
): NoteWindow {
  const { shell, platform, files, language, theme, notes } = desktop;
  const window = new shell.BrowserWindow({
    ...bounds,
    title: desktopText("Tavrenly · Task note", language),
    frame: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    maximizable: false,
    fullscreenable: false,
    autoHideMenuBar: true,
    show: false,
    backgroundColor: THEME_COLORS[theme].background,
    ...(platform === "win32" && { icon: join(files.scripts, "icon.ico") }),
    ...(platform === "darwin" ? { type: "panel" } : platform === "win32" && { type: "toolbar" }),
    webPreferences: {
      preload: join(files.scripts, "bridge.js"),
      contextIsolation: true,
      sandbox: true,
      // Notes are always in sight, and follow their tasks behind other windows too.
      backgroundThrottling: false,
      additionalArguments: [`--tavrenly-theme=${theme}`],
    },
  });
  if (platform === "darwin") {
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true });
  }
  // Else it is enlarged with the planner, until its words no longer fit.
  window.webContents.setZoomMode("isolated");
  const url = `${ORIGIN}/floating/task/${id}?${new URLSearchParams({ scope, createdAt })}`;
  const note: NoteWindow = {
    ...{ window, url, scope, id, createdAt },
    ...{ hidden: false, ready: false, closing: false, manualMove: false, manualSize: false },
    ...{ displayId: null, targetBounds: null, meta: null, layoutSignature: null, reducedMotion: false },
    size: "medium",
  };
  const key = keyOf(scope, id);
  const replaced = notes.open.get(key);
  notes.open.set(key, note);
  replaced?.window.close();
  follow(desktop, note, onClosed);
  followPage(note);
  return note;
}

function follow(desktop: Desktop, note: NoteWindow, onClosed: () => void): void {
  const { window, scope } = note;
  const { motion } = desktop.notes;
  onceDrawn(window, () => {
    note.ready = true;
    putAt(desktop, note, note.targetBounds!, { immediate: true, size: note.size });
    reveal(desktop, note);
  });
  window.on("restore", () => {
    if (!note.hidden) raise(window);
  });

  const grab = () => {
    clearTimeout(note.settling);
    if (note.manualMove) return;
    note.manualMove = true;
    if (note.hidden) return;
    motion.cancel(note);
    // It may have been fading in.
    window.setOpacity(1);
  };
  window.on("will-move", grab);
  window.on("will-resize", () => {
    note.manualSize = true;
    grab();
  });
  const letGo = () => {
    clearTimeout(note.settling);
    if (!note.manualMove) return;
    note.settling = setTimeout(() => {
      // Hidden while the user had it in hand, it still fades out.
      if (motion.has(note)) letGo();
      else settle(desktop, note);
    }, 180);
  };
  window.on("moved", letGo);
  window.on("resized", letGo);

  window.on("closed", () => {
    motion.cancel(note);
    clearTimeout(note.settling);
    clearTimeout(note.recolouring);
    forget(desktop, note);
    const displayId = displayIdOf(desktop, note);
    if (!desktop.quitting && notesOn(desktop, scope, displayId).length > 0) {
      scheduleArrange(desktop, scope, displayId);
    } else {
      dropArrangement(desktop, scope, displayId);
    }
    onClosed();
  });
}

function forget({ notes }: Desktop, note: NoteWindow): void {
  const key = keyOf(note.scope, note.id);
  if (notes.open.get(key) === note) notes.open.delete(key);
}

/** A window takes a moment to close: nobody counts on it, or asks for it, from now on. */
export function closeWindow(desktop: Desktop, note: NoteWindow): void {
  forget(desktop, note);
  note.window.close();
}

/** The user has put the note where it stands now. */
function settle(desktop: Desktop, note: NoteWindow): void {
  const now = note.window.getBounds();
  const { id, workArea } = desktop.shell.screen.getDisplayMatching(now);
  const isElsewhere = displayIdOf(desktop, note) !== String(id);
  note.displayId = String(id);
  const { size: usual } = settingsOf(desktop, note.scope, note.displayId);
  const size = isElsewhere ? usual : note.size;

  // The shell may be some pixels off: with every move the card would become larger.
  const { width, height } = note.manualSize ? now : (note.targetBounds ?? now);
  const least = noteMinimum(size);
  const bounds = inside(workArea, {
    ...now,
    width: Math.max(width, least.width),
    height: Math.max(height, least.height),
  });
  note.manualMove = false;
  note.manualSize = false;
  const isThere = bounds.x === now.x && bounds.y === now.y;
  putAt(desktop, note, bounds, { immediate: isThere || isStill(desktop, note), size });
  // Squeezed in for a while, it has its own place again later.
  if (size === usual) rememberPosition(desktop, note);
}

/** A note shows its own page and no other. */
function followPage({ window, url }: NoteWindow): void {
  const { webContents } = window;
  const stay = (event: { url: string; preventDefault(): void }) => {
    if (event.url !== url) event.preventDefault();
  };
  webContents.setWindowOpenHandler(() => ({ action: "deny" }));
  webContents.on("will-navigate", stay);
  webContents.on("will-redirect", stay);
  reloadAfterCrash(webContents);
  window.loadURL(url).catch(({ code }) => {
    // Loaded anew, it only replaced itself.
    if (code !== "ERR_ABORTED" && !window.isDestroyed()) window.close();
  });
}

/** Lays it over all else without taking the keyboard away from the user's work. */
function raise(window: ShellWindow): void {
  if (window.isMinimized()) window.restore();
  window.setAlwaysOnTop(true);
  window.showInactive();
  window.moveTop();
}

export function reveal(desktop: Desktop, note: NoteWindow, given?: number): void {
  const { window, ready, hidden, manualMove, targetBounds } = note;
  const { motion } = desktop.notes;
  if (!ready || hidden) return;
  const others = notesOn(desktop, note.scope, displayIdOf(desktop, note));
  const delay = given ?? waveDelays(desktop, others).get(note);
  const immediate = isStill(desktop, note);
  if (!window.isVisible()) window.setOpacity(!immediate && motion.glides(note) ? 0 : 1);
  raise(window);
  // In the user's hand it stays where it is, but it may have been hidden there.
  const bounds = manualMove ? undefined : (targetBounds ?? undefined);
  motion.run(note, { bounds, opacity: 1, delay, immediate });
}

export function fadeOut(
  desktop: Desktop,
  note: NoteWindow,
  { delay, immediate = false }: { delay?: number; immediate?: boolean },
  onEnd: () => void,
): void {
  const atOnce = immediate || isStill(desktop, note);
  desktop.notes.motion.run(note, { opacity: 0, delay, immediate: atOnce, onEnd });
}

const PRIORITIES = ["none", "urgent", "high", "medium", "low"];

/** Takes in what a note's page tells of its task, and gives the note another place when that matters for it. */
export function hearReport(desktop: Desktop, note: NoteWindow, value: unknown): void {
  const report = recordOf(value);
  if (!report) return;
  const text = (field: unknown, most = 100) => (typeof field === "string" ? printable(field, most) : null);
  const { priority } = report;
  const facts: Omit<NoteMeta, "title"> = {
    projectId: text(report.projectId),
    projectName: text(report.projectName),
    areaId: text(report.areaId),
    areaName: text(report.areaName),
    status: text(report.status),
    dueDate: text(report.dueDate),
    plannedDate: text(report.plannedDate),
    priority: Number.isInteger(priority) ? (PRIORITIES[priority as number] ?? "none") : text(priority),
  };
  const isFirst = note.meta === null;
  note.meta = { title: text(report.title, 300), ...facts };
  note.reducedMotion = report.reducedMotion === true;
  publishStyle(desktop, note);
  // Deadlines come closer overnight.
  const signature = JSON.stringify([facts, toDateStr(new Date())]);
  if (signature === note.layoutSignature) return;
  note.layoutSignature = signature;
  scheduleArrange(desktop, note.scope, displayIdOf(desktop, note), { restore: isFirst });
}
