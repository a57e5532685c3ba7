import type { DisplayInfo } from "../domain/types.ts";
import { processWide } from "./process-wide.ts";

/** The displays that the desktop app last reported, for the plan it shows: "local" or an account's user id. */
const published = processWide("note-displays", () => ({ scope: "", displays: null as DisplayInfo | null }));

export function publishNoteDisplays(scope: string, displays: DisplayInfo): void {
  Object.assign(published, { scope, displays });
}

export function localNoteDisplays(scope: string): DisplayInfo | null {
  return published.scope === scope ? published.displays : null;
}
