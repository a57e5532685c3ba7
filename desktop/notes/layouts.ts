/*
 * Remembers in the window state file how notes are laid out on each display, and which display
 * each account prefers. Layouts are read through the cache in notes.layouts, whose keys join
 * account and display, while the preferred display is read from the file each time. Whatever
 * changes a stored layout has to change the cache too, as saveLayout and moveLayouts do: a cached
 * layout is used without another look at the file.
 */
import { matches, recordOf } from "../../server/domain/json.ts";
import { DISPLAY_ID, layoutSettings } from "../../server/domain/note-workspace.ts";
import type { NoteSettings } from "../../server/domain/types.ts";
import type { Desktop } from "../state.ts";
import { readState, writeState } from "../window-state.ts";

// What is remembered of each display, for every account by itself.

export const placeKey = (scope: string, displayId: string) => `${scope}:${displayId}`;

export function storedLayout(
  { notes, files }: Desktop,
  scope: string,
  displayId: string,
): Record<string, unknown> {
  const key = placeKey(scope, displayId);
  const known = notes.layouts.get(key);
  if (known) return known;
  const layouts = recordOf(readState(files.windowState).taskNoteLayouts);
  const layout = recordOf(recordOf(layouts?.[scope])?.[displayId]) ?? {};
  // An empty layout is cached as well, so the file is read once per key. Callers get the cached
  // object itself and mustn't change it in place.
  notes.layouts.set(key, layout);
  return layout;
}

export const settingsOf = (desktop: Desktop, scope: string, displayId: string): NoteSettings =>
  layoutSettings(storedLayout(desktop, scope, displayId));

export const storedPresets = (desktop: Desktop, scope: string, displayId: string): unknown =>
  storedLayout(desktop, scope, displayId).presets;

/** Keeps what else is stored for the display, and for all others. */
export function saveLayout(
  desktop: Desktop,
  scope: string,
  displayId: string,
  changes: Partial<NoteSettings> & { positions?: Record<string, unknown>; presets?: object[] },
): void {
  const { notes, files } = desktop;
  const settings = settingsOf(desktop, scope, displayId);
  // The order decides: stored values first, so that positions and presets survive, then the
  // settings as layoutSettings gives them, then the changes. Saving only presets thus leaves the
  // positions as they were.
  const layout = { ...storedLayout(desktop, scope, displayId), ...settings, ...changes };
  notes.layouts.set(placeKey(scope, displayId), layout);
  // Read from the file again, because the cache holds only the layouts that were asked for.
  const layouts = recordOf(readState(files.windowState).taskNoteLayouts) ?? {};
  writeState(files.windowState, {
    taskNoteLayouts: { ...layouts, [scope]: { ...recordOf(layouts[scope]), [displayId]: layout } },
  });
}

/** Keeps all that is remembered of these displays under their new ids. */
export function moveLayouts({ notes, files }: Desktop, newIds: ReadonlyMap<string, string>): void {
  // Both records are built anew from the old entries. If displays 1 and 2 swap ids, neither layout
  // overwrites the other, as could happen when renaming one after the other in place.
  const idNow = (id: string) => newIds.get(id) ?? id;
  const { taskNoteDisplays, taskNoteLayouts } = readState(files.windowState);
  const entriesOf = (value: unknown) => Object.entries(recordOf(value) ?? {});
  writeState(files.windowState, {
    taskNoteDisplays: Object.fromEntries(
      entriesOf(taskNoteDisplays).map(([scope, id]) => [scope, idNow(String(id))]),
    ),
    taskNoteLayouts: Object.fromEntries(
      entriesOf(taskNoteLayouts).map(([scope, layouts]) => [
        scope,
        Object.fromEntries(entriesOf(layouts).map(([id, layout]) => [idNow(id), layout])),
      ]),
    ),
  });
  // Copied before clearing, for the same reason.
  const known = [...notes.layouts];
  notes.layouts.clear();
  for (const [key, layout] of known) {
    // Takes the first two pieces, so neither a scope nor a display id may contain a colon.
    const [scope, id] = key.split(":") as [string, string];
    notes.layouts.set(placeKey(scope, idNow(id)), layout);
  }
}

/** The display that an account's user wants the notes on. It may not be connected. */
export function rememberedDisplay({ files }: Desktop, scope: string): string | null {
  const remembered = recordOf(readState(files.windowState).taskNoteDisplays)?.[scope];
  // A missing or malformed entry counts as no preference.
  return matches(remembered, DISPLAY_ID) ? remembered : null;
}

export function rememberDisplay({ files }: Desktop, scope: string, displayId: string): void {
  const remembered = recordOf(readState(files.windowState).taskNoteDisplays);
  // Spares a write when nothing changes.
  if (remembered?.[scope] === displayId) return;
  writeState(files.windowState, { taskNoteDisplays: { ...remembered, [scope]: displayId } });
}
