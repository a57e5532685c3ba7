/*
 * Opens, hides, recolours and closes the task notes kept in `desktop.notes.open`, where scope and
 * task number make the key. A request goes through `showNote`, which refuses before it changes
 * anything, then finds or creates the window, arranges the display and reveals the card. The flags
 * `hidden` and `closing` carry a note's state between calls. They are set before a fade starts, so
 * the counts are right while it still runs. `tellPlanner` passes the new count on after a note is
 * shown, hidden or closed by request.
 */
import { matches } from "../../server/domain/json.ts";
import { noteLayout } from "../../server/domain/note-layout.ts";
import type { NotesState, NoteTheme } from "../../ui/shell/bridge.ts";
import { tell } from "../channels.ts";
import { isNoteVersion } from "../choices.ts";
import type { Message } from "../shell.ts";
import { type Desktop, THEME_COLORS } from "../state.ts";
import { rememberDisplay, settingsOf } from "./layouts.ts";
import { closeWindow, createNote, fadeOut, reveal } from "./note-window.ts";
import { allNotes, keyOf, MOST_NOTES, type NoteWindow } from "./open-notes.ts";
import { arrange, displayWith, isStill, notesOn, putAt, waveDelays } from "./places.ts";

/** What came of a request for a note. Agents read it as it is. */
export type NoteResult = { status: "opened" | "failed"; note: string };

const opened = (note: string): NoteResult => ({ status: "opened", note });
const failed = (note: string): NoteResult => ({ status: "failed", note });

/**
 * Takes `local` or a UUID in hex digits of either case. The pattern is anchored at both ends, so
 * `../local` is refused.
 */
export const isScope = (value: unknown): value is string =>
  matches(value, /^(?:local|[\da-fA-F]{8}-(?:[\da-fA-F]{4}-){3}[\da-fA-F]{12})$/);

/**
 * Checks the shape alone: a day, a `T` and 5 to 25 characters of time and zone. A month of 99
 * would pass.
 */
const STAMP = /^\d{4}-\d\d-\d\dT[\d:.+Z-]{5,25}$/;

/** A card on its way out isn't called back by what happens to all of them. */
const staying = (desktop: Desktop) => allNotes(desktop).filter((note) => !note.closing);

/**
 * Hidden notes count too. One that isn't hidden is enough for `visible`, which is false when there
 * are no notes.
 */
export function notesState(desktop: Desktop): NotesState {
  const notes = staying(desktop);
  return { count: notes.length, visible: notes.some((note) => !note.hidden) };
}

export function tellPlanner(desktop: Desktop): void {
  const { window } = desktop;
  if (window && !window.isDestroyed()) {
    tell(window.webContents, "onTaskNotesChanged", notesState(desktop));
  }
}

export const noteTasks = (desktop: Desktop, scope: string) =>
  allNotes(desktop)
    .filter((note) => note.scope === scope)
    .map(({ id, createdAt }) => ({ id, createdAt }));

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
  // The key has no creation stamp, so `known` may belong to another task with the same number. The
  // limit applies to new keys alone: when it is reached, an open note can still be shown again or
  // replaced.
  const known = open.get(keyOf(scope, id as number));
  if (!known && open.size >= MOST_NOTES) {
    return failed("Up to 200 task notes can be open at once. Close a note before opening another.");
  }
  // Leaves out the note itself, which gets the extra cell. On a display that is full with 12
  // notes, showing one of them again asks for 11 + 1 cells and still fits.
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
    : createNote(desktop, { id: id as number, createdAt: createdAt as string, scope }, cells.at(-1)!, () =>
        tellPlanner(desktop),
      );
  note.hidden = false;
  note.closing = false;
  note.displayId = String(display.id);
  // When `arrange` returns false, the cells worked out above are used. There is one more of them
  // than there are `others`, so the note comes last and each index has its cell.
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

export function hideAll(desktop: Desktop, immediate = false): NotesState {
  const notes = staying(desktop);
  const delays = waveDelays(desktop, notes);
  for (const note of notes) {
    note.hidden = true;
    // The notes may be shown again during the fade, so `hidden` is read once more at its end.
    fadeOut(desktop, note, { delay: delays.get(note), immediate }, () => {
      if (note.hidden) note.window.hide();
    });
  }
  tellPlanner(desktop);
  return notesState(desktop);
}

/** Hides the notes if any is in sight, else shows them all. */
export function toggleAll(desktop: Desktop): NotesState {
  // With one note in sight and two hidden, the first call hides the one and the next shows all
  // three.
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

/**
 * The note stays in the map while it fades, so `showNote` can still take it back by clearing both
 * flags and revealing it.
 */
export function closeNote(desktop: Desktop, note: NoteWindow): void {
  note.hidden = true;
  note.closing = true;
  fadeOut(desktop, note, {}, () => closeWindow(desktop, note));
  tellPlanner(desktop);
}

/** Nobody sees the notes of an account that isn't open. */
export function keepScope(desktop: Desktop, scope: string | null): void {
  // Null equals no scope, so it closes every note. There is no fade, and notes already on their
  // way out go too.
  for (const note of allNotes(desktop)) if (note.scope !== scope) closeWindow(desktop, note);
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
      tell(note.window.webContents, "onTaskNoteTheme", { theme, duration });
    };
    // Drops a theme still waiting from an earlier call, which could otherwise arrive after this
    // one. Below, `setTimeout` hands its third argument on as the duration: a gliding note gets
    // 240 after its delay, the others 0 at once.
    clearTimeout(note.recolouring);
    if (!isNew || isStill(desktop, note) || !desktop.notes.motion.glides(note)) apply(0);
    else note.recolouring = setTimeout(apply, delays.get(note), 240);
  }
}

/** A page whose data has another version by now loads it. */
export function updateVersions({ notes }: Desktop, scope: string, versions: Record<string, unknown>[]): void {
  // Number and stamp must both match, or a page would be told the version of another task that has
  // the same number.
  for (const { id, createdAt, version } of versions) {
    const note = notes.open.get(keyOf(scope, id as number));
    if (note && note.createdAt === createdAt && isNoteVersion(version)) {
      tell(note.window.webContents, "onTaskNoteVersion", version);
    }
  }
}
