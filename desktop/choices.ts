/*
 * Type guards that decide at run time whether a value has the shape its type promises. Those for
 * objects take the fields out first and check them one by one; where there is no record, the empty
 * object leaves the fields undefined.
 */
import { matches, recordOf } from "../server/domain/json.ts";
import { isNoteChoice } from "../server/domain/note-workspace.ts";
import type { Language, Theme } from "../server/domain/types.ts";
import type { DisplayRequest, NoteStyle, NotesState, NoteTheme } from "../ui/shell/bridge.ts";

// What goes between a page and the desktop process is checked on both sides.

export const isLanguage = (value: unknown): value is Language => value === "en" || value === "pl";
export const isTheme = (value: unknown): value is Theme => value === "dark" || value === "light";

export const isNoteVersion = (value: unknown): value is string => matches(value, /^[0-9a-f]{64}$/);

export function isNoteStyle(value: unknown): value is NoteStyle {
  const { size, emphasis } = recordOf(value) ?? {};
  return isNoteChoice("size", size) && ["strong", "normal", "quiet"].includes(emphasis as string);
}

export function isNoteTheme(value: unknown): value is NoteTheme {
  const { theme, duration } = recordOf(value) ?? {};
  // A duration is one of two exact numbers, so 100 fails just as "240" does.
  return isTheme(theme) && (duration === 0 || duration === 240);
}

export function isNotesState(value: unknown): value is NotesState {
  const { count, visible } = recordOf(value) ?? {};
  // The cast is sound because isSafeInteger has already refused whatever isn't a number, along
  // with fractions and NaN.
  return Number.isSafeInteger(count) && (count as number) >= 0 && typeof visible === "boolean";
}

/** Null takes the question back. */
export function isDisplayRequest(value: unknown): value is DisplayRequest | null {
  const { requestId, displays } = recordOf(value) ?? {};
  // Only the outer shape is checked here; what the displays hold is left to whoever reads them.
  return value === null || (typeof requestId === "string" && Array.isArray(displays));
}
