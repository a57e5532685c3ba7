import type { NoteMeta } from "../../server/domain/note-workspace.ts";
import type { NoteSettings } from "../../server/domain/types.ts";
import type { Bounds, Shell, ShellWindow } from "../shell.ts";
import { createNoteMotion, type NoteMotion } from "./motion.ts";

/** At most so many notes are open, and places remembered for a display. */
export const MOST_NOTES = 200;

/** A task on the screen, in a window of its own. */
export type NoteWindow = {
  readonly window: ShellWindow;
  /** Its page speaks for the note only while it is there. */
  readonly url: string;
  /** The account, or "local" for the plan without one. */
  readonly scope: string;
  readonly id: number;
  readonly createdAt: string;
  hidden: boolean;
  /** The page has drawn its first frame. */
  ready: boolean;
  /** It fades out to close, and has no place any more. */
  closing: boolean;
  displayId: string | null;
  /** How much its card shows. */
  size: NoteSettings["size"];
  /** Where it should stand. */
  targetBounds: Bounds | null;
  meta: NoteMeta | null;
  reducedMotion: boolean;
  /** The user has it in hand. */
  manualMove: boolean;
  /** And gives it another size. */
  manualSize: boolean;
  /** What last decided on its group and order. */
  layoutSignature: string | null;
  settling?: NodeJS.Timeout;
  recolouring?: NodeJS.Timeout;
};

export type TaskNotes = {
  /** By scope and task, in the order in which they were first opened. */
  open: Map<string, NoteWindow>;
  motion: NoteMotion;
  /** What is remembered of each scope's displays, as it stands in the file. */
  layouts: Map<string, Record<string, unknown>>;
  arrangements: Map<string, { timer: NodeJS.Timeout; restore: boolean; squeeze: boolean }>;
};

export const keyOf = (scope: string, id: number) => `${scope}:${id}`;

export const createTaskNotes = ({ systemPreferences }: Shell): TaskNotes => ({
  open: new Map(),
  motion: createNoteMotion({
    enabled: () => !systemPreferences.getAnimationSettings().prefersReducedMotion,
  }),
  layouts: new Map(),
  arrangements: new Map(),
});

export const allNotes = ({ notes }: { notes: TaskNotes }): NoteWindow[] => [...notes.open.values()];
