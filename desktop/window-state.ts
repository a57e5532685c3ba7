import { readIfThere, writeWhole } from "../server/device/protected-files.ts";
import { readJson, recordOf } from "../server/domain/json.ts";
import type { Language, Theme } from "../server/domain/types.ts";

export type Bounds = { x: number; y: number; width: number; height: number };

/** What the desktop app remembers from one start to the next. Members of other versions are kept. */
export type WindowState = {
  /** Of the main window when it isn't maximized. */
  bounds?: Bounds;
  maximized?: boolean;
  trayHintShown?: boolean;
  /** The folder that was chosen last. */
  lastFolder?: string;
  language?: Language;
  theme?: Theme;
  /** All that were ever connected. */
  displays?: readonly object[];
  /** The display for the task notes of each account; "local" stands for the plan without one. */
  taskNoteDisplays?: Record<string, unknown>;
  /** How they look and where they stand, by account and display. */
  taskNoteLayouts?: Record<string, unknown>;
};

/** A damaged file is as good as none. One that can't be read now fails, and must not be replaced. */
const stateIn = (file: string): WindowState => recordOf(readJson(readIfThere(file))) ?? {};

export function readState(file: string): WindowState {
  try {
    return stateIn(file);
  } catch {
    return {};
  }
}

export function writeState(file: string, patch: WindowState): void {
  try {
    writeWhole(file, JSON.stringify({ ...stateIn(file), ...patch }, null, 2));
  } catch {
    // On a full disk or in a folder that can't be written, the choice lasts until the app quits.
  }
}

/** The shell refuses broken and enormous ones. */
const isPixel = (value: unknown) => Number.isInteger(value) && Math.abs(value as number) < 1e6;

/** The saved bounds, as long as enough of the window lies in a display's work area to be seen and dragged. */
export function visibleBounds(
  saved: Bounds | undefined,
  workAreaFor: (bounds: Bounds) => Bounds,
): Bounds | null {
  // The shell opens no window with half a place.
  if (!saved || ![saved.x, saved.y, saved.width, saved.height].every(isPixel)) return null;
  const area = workAreaFor(saved);
  const isSeen =
    saved.x < area.x + area.width - 80 &&
    saved.x + saved.width > area.x + 80 &&
    saved.y < area.y + area.height - 60 &&
    saved.y >= area.y - 10;
  return isSeen ? saved : null;
}
