/*
 * Describes the connected displays with their room for notes, and puts open notes back in place
 * when the displays change. Layouts and notes refer to a display by its id as a string, and that
 * id can change. The known displays are therefore matched with the connected ones before any note
 * is assigned to a display, or its notes would be looked up under an outdated id.
 */
import { noteCapacity } from "../../server/domain/note-layout.ts";
import { printable } from "../../server/domain/text.ts";
import type { DisplayInfo } from "../../server/domain/types.ts";
import type { Desktop } from "../state.ts";
import { knowDisplaysAgain } from "./known-displays.ts";
import { rememberedDisplay, settingsOf } from "./layouts.ts";
import { allNotes, MOST_NOTES } from "./open-notes.ts";
import { displayIdOf, displayWith, inside, notesOn, scheduleArrange } from "./places.ts";

/** The displays, with the room that each has for the account's notes. */
export function noteDisplays(desktop: Desktop, scope: string): DisplayInfo {
  const { screen } = desktop.shell;
  const primary = screen.getPrimaryDisplay().id;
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
    defaultDisplay: rememberedDisplay(desktop, scope),
    updatedAt: new Date().toISOString(),
  };
}

/** Keeps the notes in sight when a display is unplugged or gets another size, and brings them back with it. */
export function followDisplays(desktop: Desktop): void {
  const { screen } = desktop.shell;
  // Needed at the start as well, since ids may have changed while the program wasn't running.
  knowDisplaysAgain(desktop);
  const bringBack = () => {
    knowDisplaysAgain(desktop);
    for (const note of allNotes(desktop)) {
      const displayId = displayIdOf(desktop, note);
      const display = displayWith(desktop, displayId);
      // A computer that sleeps may have none.
      if (!display) continue;
      // The place that a note is heading for counts before the one where it stands, which may be a
      // point halfway through a motion.
      note.targetBounds = inside(display.workArea, note.targetBounds ?? note.window.getBounds());
      scheduleArrange(desktop, note.scope, displayId, { restore: true, squeeze: true });
    }
  };
  // One handler serves all three events, because each of them can change both the ids and the room
  // for notes.
  screen.on("display-added", bringBack);
  screen.on("display-removed", bringBack);
  screen.on("display-metrics-changed", bringBack);
}
