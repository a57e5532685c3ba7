import { join } from "node:path";
import { toDateStr } from "../../server/domain/dates.ts";
import { matches, recordOf } from "../../server/domain/json.ts";
import { noteCapacity, noteLayout } from "../../server/domain/note-layout.ts";
import { DISPLAY_ID, type NoteMeta } from "../../server/domain/note-workspace.ts";
import { printable } from "../../server/domain/text.ts";
import type { DisplayInfo } from "../../server/domain/types.ts";
import type { NotesState, NoteTheme } from "../../ui/shell/bridge.ts";
import { isNoteVersion } from "../choices.ts";
import { ORIGIN } from "../http.ts";
import type { Bounds, Message, ShellWindow } from "../shell.ts";
import { type Desktop, THEME_COLORS } from "../state.ts";
import { desktopText } from "../texts.ts";
import { readState, writeState } from "../window-state.ts";
import {
  arrange,
  displayIdOf,
  displayWith,
  dropArrangement,
  isStill,
  MOST_NOTES,
  type NoteWindow,
  notesOn,
  publishStyle,
  putAt,
  rememberPosition,
  scheduleArrange,
  settingsOf,
  waveDelays,
} from "./places.ts";

/** What came of a request for a note. Agents read it as it is. */
export type NoteResult = { status: "opened" | "failed"; note: string };

const opened = (note: string): NoteResult => ({ status: "opened", note });
const failed = (note: string): NoteResult => ({ status: "failed", note });

export const isScope = (value: unknown): value is string =>
  matches(value, /^(?:local|[\da-fA-F]{8}-(?:[\da-fA-F]{4}-){3}[\da-fA-F]{12})$/);

const STAMP = /^\d{4}-\d\d-\d\dT[\d:.+Z-]{5,25}$/;

const keyOf = (scope: string, id: number) => `${scope}:${id}`;

const allNotes = ({ notes }: Desktop) => [...notes.open.values()];
/** A card on its way out isn't called back by what happens to all of them. */
const staying = (desktop: Desktop) => allNotes(desktop).filter((note) => !note.closing);

export function notesState(desktop: Desktop): NotesState {
  const notes = staying(desktop);
  return { count: notes.length, visible: notes.some((note) => !note.hidden) };
}

export function tellPlanner(desktop: Desktop): void {
  const { window } = desktop;
  if (window && !window.isDestroyed()) {
    window.webContents.send("tavrenly:task-notes-changed", notesState(desktop));
  }
}

export const noteTasks = (desktop: Desktop, scope: string) =>
  allNotes(desktop)
    .filter((note) => note.scope === scope)
    .map(({ id, createdAt }) => ({ id, createdAt }));

/** The displays, with the room that each has for the account's notes. */
export function noteDisplays(desktop: Desktop, scope: string): DisplayInfo {
  const { screen } = desktop.shell;
  const primary = screen.getPrimaryDisplay().id;
  const remembered = recordOf(readState(desktop.files.windowState).taskNoteDisplays)?.[scope];
  return {
    displays: screen
      .getAllDisplays()
      .toSorted((one, other) => one.workArea.x - other.workArea.x || one.workArea.y - other.workArea.y)
      .map(({ id, label, workArea }) => ({
        id: String(id),
        label: printable(label, 100) || /* not translated */ `Display ${id}`,
        ...{ x: workArea.x, y: workArea.y, width: workArea.width, height: workArea.height },
        primary: id === primary,
        capacity: Math.min(MOST_NOTES, noteCapacity(workArea, settingsOf(desktop, scope, String(id)).size)),
        openCount: notesOn(desktop, scope, String(id)).length,
      })),
    defaultDisplay: matches(remembered, DISPLAY_ID) ? remembered : null,
    updatedAt: new Date().toISOString(),
  };
}

export function rememberDisplay({ files }: Desktop, scope: string, displayId: string): void {
  const remembered = recordOf(readState(files.windowState).taskNoteDisplays);
  if (remembered?.[scope] === displayId) return;
  writeState(files.windowState, { taskNoteDisplays: { ...remembered, [scope]: displayId } });
}

/** Opens a task's note, or brings back the one that is open. What is asked for comes from a page or the server. */
export function showNote(
  desktop: Desktop,
  task: { id: unknown; createdAt: unknown },
  scope: unknown,
  displayId: unknown,
  remember: unknown = false,
): NoteResult {
  const { id, createdAt } = task;
  const isTask = Number.isSafeInteger(id) && (id as number) >= 1 && matches(createdAt, STAMP);
  if (!isTask || !isScope(scope) || typeof remember !== "boolean") return failed("Invalid task note.");
  const display = displayWith(desktop, displayId);
  if (!display) {
    return failed("That display is no longer connected. Ask the user to choose a display again.");
  }
  const { open } = desktop.notes;
  const known = open.get(keyOf(scope, id as number));
  if (!known && open.size >= MOST_NOTES) {
    return failed("Up to 200 task notes can be open at once. Close a note before opening another.");
  }
  const others = notesOn(desktop, scope, String(display.id)).filter((note) => note !== known);
  const { size } = settingsOf(desktop, scope, String(display.id));
  const cells = noteLayout(display.workArea, others.length + 1, size);
  if (!cells) {
    return failed(
      "This display has no room for another readable note. Ask the user to close a note or choose another display.",
    );
  }

  const isOpen = known?.createdAt === createdAt;
  const note = isOpen
    ? known
    : createNote(desktop, { id: id as number, createdAt: createdAt as string }, scope, cells.at(-1)!);
  note.hidden = false;
  note.closing = false;
  note.displayId = String(display.id);
  if (!arrange(desktop, scope, note.displayId, { animated: false, restore: true })) {
    for (const [index, one] of [...others, note].entries()) {
      putAt(desktop, one, cells[index]!, { immediate: true, size });
    }
  }
  if (remember) rememberDisplay(desktop, scope, note.displayId);
  reveal(desktop, note);
  tellPlanner(desktop);
  return isOpen
    ? opened("Task note shown and arranged on the selected display.")
    : opened("Task note opened and arranged on the selected display.");
}

function createNote(
  desktop: Desktop,
  { id, createdAt }: { id: number; createdAt: string },
  scope: string,
  bounds: Bounds,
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
    ...(platform === "darwin" && { type: "panel" }),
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
  const url = `${ORIGIN}/floating/task/${id}?${new URLSearchParams({ scope, createdAt })}`;
  const note: NoteWindow = {
    ...{ window, url, scope, id, createdAt },
    ...{ hidden: false, ready: false, closing: false, manualMove: false, reducedMotion: false },
    ...{ displayId: null, targetBounds: null, meta: null, layoutSignature: null },
  };
  const key = keyOf(scope, id);
  const replaced = notes.open.get(key);
  notes.open.set(key, note);
  replaced?.window.close();
  follow(desktop, note);
  followPage(note);
  return note;
}

function follow(desktop: Desktop, note: NoteWindow): void {
  const { window, scope } = note;
  const { motion } = desktop.notes;
  window.once("ready-to-show", () => {
    note.ready = true;
    const { size } = settingsOf(desktop, scope, displayIdOf(desktop, note));
    putAt(desktop, note, note.targetBounds!, { immediate: true, size });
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
  window.on("will-resize", grab);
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
    tellPlanner(desktop);
  });
}

function forget({ notes }: Desktop, note: NoteWindow): void {
  const key = keyOf(note.scope, note.id);
  if (notes.open.get(key) === note) notes.open.delete(key);
}

/** A window takes a moment to close: nobody counts on it, or asks for it, from now on. */
function end(desktop: Desktop, note: NoteWindow): void {
  forget(desktop, note);
  note.window.close();
}

/** The user has put the note where it stands now. */
function settle(desktop: Desktop, note: NoteWindow): void {
  const bounds = note.window.getBounds();
  note.displayId = String(desktop.shell.screen.getDisplayMatching(bounds).id);
  note.targetBounds = bounds;
  note.manualMove = false;
  rememberPosition(desktop, note);
  publishStyle(desktop, note);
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

function reveal(desktop: Desktop, note: NoteWindow, given?: number): void {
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

export function hideAll(desktop: Desktop, immediate = false): NotesState {
  const notes = staying(desktop);
  const delays = waveDelays(desktop, notes);
  for (const note of notes) {
    note.hidden = true;
    fadeOut(desktop, note, { delay: delays.get(note), immediate }, () => {
      if (note.hidden) note.window.hide();
    });
  }
  tellPlanner(desktop);
  return notesState(desktop);
}

function fadeOut(
  desktop: Desktop,
  note: NoteWindow,
  { delay, immediate = false }: { delay?: number; immediate?: boolean },
  onEnd: () => void,
): void {
  const atOnce = immediate || isStill(desktop, note);
  desktop.notes.motion.run(note, { opacity: 0, delay, immediate: atOnce, onEnd });
}

/** Hides the notes if any is in sight, else shows them all. */
export function toggleAll(desktop: Desktop): NotesState {
  if (notesState(desktop).visible) return hideAll(desktop);
  const notes = staying(desktop);
  const delays = waveDelays(desktop, notes);
  for (const note of notes) {
    note.hidden = false;
    reveal(desktop, note, delays.get(note));
  }
  tellPlanner(desktop);
  return notesState(desktop);
}

/** The note whose own page speaks. */
export const speakingNote = (desktop: Desktop, { sender, senderFrame }: Message): NoteWindow | undefined =>
  allNotes(desktop).find(
    ({ window, url }) =>
      window.webContents === sender && senderFrame === sender.mainFrame && senderFrame?.url === url,
  );

export function closeNote(desktop: Desktop, note: NoteWindow): void {
  note.hidden = true;
  note.closing = true;
  fadeOut(desktop, note, {}, () => end(desktop, note));
  tellPlanner(desktop);
}

/** Nobody sees the notes of an account that isn't open. */
export function keepScope(desktop: Desktop, scope: string | null): void {
  for (const note of allNotes(desktop)) if (note.scope !== scope) end(desktop, note);
}

export function reloadNotes(desktop: Desktop): void {
  for (const { window } of allNotes(desktop)) window.webContents.reload();
}

/** A new theme runs over the notes as a wave. Told again, it reaches those that were still loading. */
export function recolourNotes(desktop: Desktop, isNew = true): void {
  const { theme } = desktop;
  const notes = allNotes(desktop);
  const delays = waveDelays(desktop, notes);
  for (const note of notes) {
    const apply = (duration: NoteTheme["duration"]) => {
      note.window.setBackgroundColor(THEME_COLORS[theme].background);
      note.window.webContents.send("tavrenly:task-note-theme", { theme, duration } satisfies NoteTheme);
    };
    clearTimeout(note.recolouring);
    if (!isNew || isStill(desktop, note) || !desktop.notes.motion.glides(note)) apply(0);
    else note.recolouring = setTimeout(apply, delays.get(note), 240);
  }
}

/** A page whose data has another version by now loads it. */
export function updateVersions({ notes }: Desktop, scope: string, versions: Record<string, unknown>[]): void {
  for (const { id, createdAt, version } of versions) {
    const note = notes.open.get(keyOf(scope, id as number));
    if (note && note.createdAt === createdAt && isNoteVersion(version)) {
      note.window.webContents.send("tavrenly:task-note-version", version);
    }
  }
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
  scheduleArrange(desktop, note.scope, displayIdOf(desktop, note), isFirst);
}

/** Keeps the notes in sight when a display is unplugged or gets another size, and brings them back with it. */
export function followDisplays(desktop: Desktop): void {
  const { screen } = desktop.shell;
  const bringBack = () => {
    for (const note of allNotes(desktop)) {
      const displayId = displayIdOf(desktop, note);
      const display = displayWith(desktop, displayId);
      // A computer that sleeps may have none.
      if (!display) continue;
      const { x, y, width, height } = display.workArea;
      const bounds = note.targetBounds ?? note.window.getBounds();
      const within = (at: number, from: number, room: number) => Math.max(from, Math.min(at, from + room));
      note.targetBounds = {
        ...bounds,
        x: within(bounds.x, x, width - bounds.width),
        y: within(bounds.y, y, height - bounds.height),
      };
      scheduleArrange(desktop, note.scope, displayId, true);
    }
  };
  screen.on("display-added", bringBack);
  screen.on("display-removed", bringBack);
  screen.on("display-metrics-changed", bringBack);
}
