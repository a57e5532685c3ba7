import { matches, recordsOf } from "../../server/domain/json.ts";
import { DISPLAY_ID } from "../../server/domain/note-workspace.ts";
import type { Display } from "../shell.ts";
import type { Desktop } from "../state.ts";
import { readState, writeState } from "../window-state.ts";
import { moveLayouts } from "./layouts.ts";
import { allNotes } from "./open-notes.ts";

/** A display as its user knows it, with its size in real pixels. */
export type KnownDisplay = { id: string; label: string; width: number; height: number };

/** More than anybody plugs in, from left to right. */
const MOST = 50;

/** A display's bounds are rounded, so its pixels can only be reckoned up. */
const near = (one: number, other: number) => Math.abs(one - other) <= 2;

const looksLike = (one: KnownDisplay, other: KnownDisplay) =>
  one.label === other.label && near(one.width, other.width) && near(one.height, other.height);

/**
 * Finds the known displays among those that are connected. Their ids last only until Windows starts again: then it is
 * their looks that tell, and their order where two look alike. Gives the new id of each that has another one, and all
 * that are known from now on.
 */
export function recognise(known: readonly KnownDisplay[], connected: readonly KnownDisplay[]) {
  const unseen = new Set(known);
  const found = new Map<KnownDisplay, KnownDisplay>();
  const match = (isSame: (before: KnownDisplay, now: KnownDisplay) => boolean) => {
    for (const now of connected) {
      const before = found.has(now) ? undefined : [...unseen].find((one) => isSame(one, now));
      if (!before) continue;
      found.set(now, before);
      unseen.delete(before);
    }
  };
  match((before, now) => before.id === now.id && looksLike(before, now));
  match(looksLike);
  // While Windows runs, a display may get another resolution.
  match((before, now) => before.id === now.id && before.label === now.label);

  const newIds = new Map<string, string>();
  for (const [now, before] of found) if (now.id !== before.id) newIds.set(before.id, now.id);
  const taken = new Set(connected.map(({ id }) => id));
  const away = [...unseen].map((display, index) => {
    if (!taken.has(display.id)) return display;
    // Another display has its id now, and mustn't have its notes.
    const id = `-${Date.now()}${index}`;
    newIds.set(display.id, id);
    return { ...display, id };
  });
  return { newIds, known: [...connected, ...away].slice(0, MOST) };
}

const asKnown = ({ id, label, bounds, scaleFactor }: Display): KnownDisplay => ({
  id: String(id),
  label,
  width: Math.round(bounds.width * scaleFactor),
  height: Math.round(bounds.height * scaleFactor),
});

/** Keeps what is remembered of a display under the id that it has now. */
export function knowDisplaysAgain(desktop: Desktop): void {
  const { shell, files } = desktop;
  const stored = recordsOf(readState(files.windowState).displays) as KnownDisplay[];
  const before = stored.filter(({ id }) => matches(id, DISPLAY_ID));
  const connected = shell.screen
    .getAllDisplays()
    .toSorted((one, other) => one.bounds.x - other.bounds.x || one.bounds.y - other.bounds.y)
    .map(asKnown);
  const { newIds, known } = recognise(before, connected);
  if (newIds.size > 0) {
    moveLayouts(desktop, newIds);
    for (const note of allNotes(desktop)) {
      if (note.displayId) note.displayId = newIds.get(note.displayId) ?? note.displayId;
    }
  }
  if (JSON.stringify(known) !== JSON.stringify(before)) writeState(files.windowState, { displays: known });
}
