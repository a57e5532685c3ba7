/* not translated */
import { z } from "zod";
import { DISPLAY_ID } from "../domain/note-workspace.ts";
import { printable } from "../domain/text.ts";
import type { DisplayInfo } from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";

export const displayIdSchema = z.string().regex(DISPLAY_ID);

const place = z.int().min(-100_000).max(100_000);
const side = z.int().min(1).max(32_768);

export const noteDisplaysSchema = z.object({
  displays: z
    .array(
      z.object({
        id: displayIdSchema,
        label: z
          .string()
          .min(1)
          .refine((label) => printable(label, 100) === label),
        x: place,
        y: place,
        width: side,
        height: side,
        primary: z.boolean(),
        capacity: z.int().min(0).max(20_000),
        openCount: z.int().min(0).max(200),
      }),
    )
    .min(1)
    .max(16),
  defaultDisplay: displayIdSchema.nullable(),
  updatedAt: z.iso.datetime({ offset: true }),
});

/** What a desktop app says of its displays; null for anything else. */
export const noteDisplaysOf = (value: unknown): DisplayInfo | null =>
  noteDisplaysSchema.safeParse(value).data ?? null;

/** Whether a desktop app still tells of these displays. */
export function noteDisplaysFresh(info: DisplayInfo | null): info is DisplayInfo {
  return info !== null && Math.abs(Date.now() - Date.parse(info.updatedAt)) < 90_000;
}

/** The display for an agent's note. It fails with what the agent has to ask its user. */
export function chooseNoteDisplay(info: DisplayInfo, named?: string, remember?: boolean): string {
  const { displays, defaultDisplay } = info;
  const isConnected = (id: string) => displays.some((display) => display.id === id);
  if (named !== undefined) {
    if (!isConnected(named)) {
      return fail("That display is no longer connected. List displays and ask the user again.");
    }
    if (remember !== undefined) return named;
    return fail("Ask the user whether to remember this display, then pass remember: true or false.");
  }
  if (remember !== undefined) {
    return fail("Name the display the user chose before saving a preference.");
  }
  if (defaultDisplay) {
    if (isConnected(defaultDisplay)) return defaultDisplay;
    return fail(
      "The remembered display is disconnected. Ask which display to use and whether to remember it.",
    );
  }
  const [only, another] = displays;
  if (only && !another) return only.id;
  return fail(
    "Ask the user which display to use and whether to always use it for task notes on this computer. Then call show_task_note with display and remember. No note has been opened.",
  );
}

function fail(question: string): never {
  throw new Error(question);
}

/** The displays that the desktop app last reported, for the plan it shows: "local" or an account's user id. */
const published = processWide("note-displays", () => ({ scope: "", displays: null as DisplayInfo | null }));

export function publishNoteDisplays(scope: string, displays: DisplayInfo): void {
  Object.assign(published, { scope, displays });
}

export function localNoteDisplays(scope: string): DisplayInfo | null {
  return published.scope === scope ? published.displays : null;
}
