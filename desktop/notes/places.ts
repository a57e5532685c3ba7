import { recordOf } from "../../server/domain/json.ts";
import { noteCrowd, noteLayout, noteMinimum } from "../../server/domain/note-layout.ts";
import {
  animationDelays,
  importance,
  normalRegion,
  overlaps,
  pixelRegion,
  refOf,
  validRegion,
  workspaceLayout,
} from "../../server/domain/note-workspace.ts";
import type { NoteRegion, NoteSettings } from "../../server/domain/types.ts";
import { tell } from "../channels.ts";
import type { Bounds, Display } from "../shell.ts";
import type { Desktop } from "../state.ts";
import { placeKey, saveLayout, settingsOf, storedLayout } from "./layouts.ts";
import { allNotes, MOST_NOTES, type NoteWindow } from "./open-notes.ts";

export const displayWith = ({ shell }: Desktop, id: unknown): Display | undefined =>
  shell.screen.getAllDisplays().find((display) => String(display.id) === id);

/** A note whose display is unplugged belongs to the one that shows it meanwhile. */
export function displayIdOf(desktop: Desktop, { displayId, targetBounds, window }: NoteWindow): string {
  if (displayId && displayWith(desktop, displayId)) return displayId;
  return String(desktop.shell.screen.getDisplayMatching(targetBounds ?? window.getBounds()).id);
}

export const notesOn = (desktop: Desktop, scope: string, displayId: string): NoteWindow[] =>
  notesOf(desktop, scope).filter((note) => displayIdOf(desktop, note) === displayId);

/** Those that stay. */
export const notesOf = (desktop: Desktop, scope: string): NoteWindow[] =>
  allNotes(desktop).filter((note) => note.scope === scope && !note.closing);

/** Remembers where the user left a note. */
export function rememberPosition(desktop: Desktop, note: NoteWindow): void {
  const { scope, window, targetBounds } = note;
  const displayId = displayIdOf(desktop, note);
  const display = displayWith(desktop, displayId);
  if (!display) return;
  const region = normalRegion(display.workArea, targetBounds ?? window.getBounds());
  const positions = { ...recordOf(storedLayout(desktop, scope, displayId).positions), [refOf(note)]: region };
  saveLayout(desktop, scope, displayId, {
    positions: Object.fromEntries(Object.entries(positions).slice(-MOST_NOTES)),
  });
}

function rememberedBounds(desktop: Desktop, note: NoteWindow, display: Display): Bounds | null {
  const displayId = String(display.id);
  const positions = recordOf(storedLayout(desktop, note.scope, displayId).positions);
  const region = positions?.[refOf(note)];
  if (!validRegion(region)) return null;
  const bounds = pixelRegion(display.workArea, region);
  return isReadable(bounds, settingsOf(desktop, note.scope, displayId)) ? bounds : null;
}

export function isReadable({ width, height }: Bounds, { size }: NoteSettings): boolean {
  const least = noteMinimum(size);
  return width >= least.width && height >= least.height;
}

/** Tells a note's page how large and how loud it is. */
export function publishStyle(desktop: Desktop, note: NoteWindow): void {
  // It is told with its first frame.
  if (!note.ready) return;
  const { emphasis } = settingsOf(desktop, note.scope, displayIdOf(desktop, note));
  const loudness = emphasis ? importance(note.meta) : "normal";
  tell(note.window.webContents, "onTaskNoteStyle", { size: note.size, emphasis: loudness });
}

export const isStill = (desktop: Desktop, note: NoteWindow) =>
  settingsOf(desktop, note.scope, displayIdOf(desktop, note)).animation === "none";

/** When each note starts to move: those of each display make a wave of their own. */
export function waveDelays(desktop: Desktop, notes: readonly NoteWindow[]): Map<NoteWindow, number> {
  const delays = new Map<NoteWindow, number>();
  const waves = Map.groupBy(notes, (note) => placeKey(note.scope, displayIdOf(desktop, note)));
  for (const wave of waves.values()) {
    const { animation } = settingsOf(desktop, wave[0]!.scope, displayIdOf(desktop, wave[0]!));
    const corners = wave.map(({ window }) => window.getBounds());
    for (const [index, delay] of animationDelays(corners, animation).entries()) {
      delays.set(wave[index]!, delay);
    }
  }
  return delays;
}

/** Spaces that the user drew give way when the notes no longer fit into them. */
export const planFor = (area: Bounds, notes: readonly NoteWindow[], settings: NoteSettings) =>
  workspaceLayout(area, notes, settings) ?? workspaceLayout(area, notes, { ...settings, regions: {} });

/** The smallest cards, however little room there is for them. */
function squeezed(area: Bounds, notes: readonly NoteWindow[], settings: NoteSettings) {
  const small: NoteSettings = { ...settings, size: "xs", regions: {} };
  const placements = workspaceLayout(area, notes, small)?.placements;
  if (placements) return placements;
  const places = noteCrowd(area, notes.length);
  return notes.map((note, index) => ({ note, bounds: places[index]! }));
}

type Arrangement = {
  animated: boolean;
  /** Those that the user put somewhere stay there. */
  restore: boolean;
  /** Notes that have no room are shown as smaller cards. Else none of them moves. */
  squeeze?: boolean;
};

/** Gives the notes of a display their places, and tells whether they have any. */
export function arrange(
  desktop: Desktop,
  scope: string,
  displayId: string,
  { animated, restore, squeeze = false }: Arrangement,
): boolean {
  const display = displayWith(desktop, displayId);
  if (!display) return false;
  const notes = notesOn(desktop, scope, displayId);
  const settings = settingsOf(desktop, scope, displayId);
  const planned = planFor(display.workArea, notes, settings)?.placements;
  if (!planned && !squeeze) return false;
  const size = planned ? settings.size : "xs";
  const delays = waveDelays(desktop, notes);
  const immediate = !animated || settings.animation === "none";
  const remembered = (note: NoteWindow) =>
    planned && restore ? rememberedBounds(desktop, note, display) : null;
  const placements = planned ?? squeezed(display.workArea, notes, settings);
  for (const [note, bounds] of placesAround(remembered, placements, display.workArea, size)) {
    putAt(desktop, note, bounds, { immediate, delay: delays.get(note), size });
  }
  return true;
}

/** Remembered places come first. A note that would lie over one of them gets a free place instead of its own. */
function placesAround(
  remembered: (note: NoteWindow) => Bounds | null,
  placements: readonly { note: NoteWindow; bounds: Bounds }[],
  area: Bounds,
  size: NoteSettings["size"],
): Map<NoteWindow, Bounds> {
  const places = new Map<NoteWindow, Bounds>();
  const isFree = (place: Bounds) => [...places.values()].every((other) => !overlaps(place, other));
  const give = (placeFor: (note: NoteWindow, own: Bounds) => Bounds | null) => {
    for (const { note, bounds } of placements) {
      const place = places.has(note) ? null : placeFor(note, bounds);
      if (place) places.set(note, place);
    }
  };
  give(remembered);
  give((_, own) => (isFree(own) ? own : null));
  // Where these are all taken, a grid for more notes may have a free place. What is taken once stays so.
  let count = placements.length;
  const nextFree = (): Bounds | null => {
    const grid = noteLayout(area, count, size);
    const free = grid?.find(isFree);
    if (free || !grid) return free ?? null;
    count++;
    return nextFree();
  };
  give((_, own) => nextFree() ?? own);
  return places;
}

export function putAt(
  desktop: Desktop,
  note: NoteWindow,
  bounds: Bounds,
  { immediate, delay, size }: { immediate: boolean; delay?: number; size: NoteSettings["size"] },
): void {
  note.size = size;
  publishStyle(desktop, note);
  // Nothing pulls a card out of the user's hand.
  if (note.manualMove) return;
  note.targetBounds = bounds;
  // Of many that open at once, each goes to its place with its first frame.
  if (!note.ready) return;
  const least = noteMinimum(size);
  note.window.setMinimumSize(least.width, least.height);
  const opacity = note.hidden ? 0 : 1;
  desktop.notes.motion.run(note, { bounds, opacity, delay, immediate: immediate || note.hidden });
  if (note.hidden) note.window.hide();
}

/**
 * Arranges a display once its notes have stopped to change. Places that the user chose by hand stay only if every
 * change since the last arrangement wants to keep them.
 */
export function scheduleArrange(
  desktop: Desktop,
  scope: string,
  displayId: string,
  { restore = false, squeeze = false } = {},
): void {
  const { arrangements } = desktop.notes;
  const key = placeKey(scope, displayId);
  const pending = arrangements.get(key);
  clearTimeout(pending?.timer);
  const keeps = restore && (pending?.restore ?? true);
  const squeezes = squeeze || (pending?.squeeze ?? false);
  const timer = setTimeout(() => {
    arrangements.delete(key);
    if (desktop.quitting || notesOn(desktop, scope, displayId).length === 0) return;
    if (!keeps) saveLayout(desktop, scope, displayId, { positions: {} });
    arrange(desktop, scope, displayId, { animated: true, restore: keeps, squeeze: squeezes });
  }, 160);
  arrangements.set(key, { timer, restore: keeps, squeeze: squeezes });
}

/** The places of notes that are gone are kept for the next time they are opened. */
export function dropArrangement({ notes }: Desktop, scope: string, displayId: string): void {
  const key = placeKey(scope, displayId);
  clearTimeout(notes.arrangements.get(key)?.timer);
  notes.arrangements.delete(key);
}

/** The nearest place for it that is in full sight. */
export function inside(area: Bounds, bounds: Bounds): Bounds {
  const width = Math.min(bounds.width, area.width);
  const height = Math.min(bounds.height, area.height);
  const within = (at: number, from: number, room: number) => Math.max(from, Math.min(at, from + room));
  return {
    x: within(bounds.x, area.x, area.width - width),
    y: within(bounds.y, area.y, area.height - height),
    width,
    height,
  };
}

export const regionOf = ({ window, targetBounds }: NoteWindow, { workArea }: Display): NoteRegion =>
  normalRegion(workArea, targetBounds ?? window.getBounds());
