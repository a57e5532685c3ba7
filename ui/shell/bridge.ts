import { useSyncExternalStore } from "react";
import type { importance, NoteMeta } from "../../server/domain/note-workspace.ts";
import type {
  DisplayInfo,
  Language,
  NoteRegion,
  NoteSettings,
  NoteWorkspace,
  Priority,
  Theme,
} from "../../server/domain/types.ts";

export type Answer = { ok: boolean; error?: string; message?: string };
export type NotesState = { count: number; visible: boolean };
export type NoteStyle = { size: NoteSettings["size"]; emphasis: ReturnType<typeof importance> };
export type NoteTheme = { theme: Theme; duration: 0 | 240 };
export type DisplayRequest = DisplayInfo & { requestId: string; count: number };

/** What decides where a note stands among the others. */
export type NoteReport = Omit<NoteMeta, "priority"> & { priority: Priority; reducedMotion: boolean };

export type Laid = Answer & { workspace?: NoteWorkspace };

/** Gives back what ends it. */
type Listen<Value> = (listener: (value: Value) => void) => () => void;

/** Changes of one screen's notes, or the place of one of its cards. */
export type NoteLayoutChange = { displayId: string } & (
  | {
      settings?: Partial<NoteSettings>;
      move?: boolean;
      rearrange?: boolean;
      preset?: { action: "save" | "load" | "delete"; name: string };
    }
  | { ref: string; bounds: NoteRegion }
);

/** What the desktop app offers the pages in its windows. */
export type DesktopBridge = {
  setLanguage(language: Language): void;
  /** Heard after every change, with the cookie already set. */
  onLanguageChanged: Listen<Language>;
  initialTheme: Theme;
  setTheme(theme: Theme, preference: Theme | "system"): void;
  /** The dialog starts in `near`. Null when the user cancels. */
  pickFolder(near: string | null): Promise<string | null>;
  /** Asks in a box over the planner, as `confirm` does in a browser. */
  confirm(question: string): Promise<boolean>;

  floatTask(id: number, scope: string, createdAt: string): Promise<false | Answer>;
  taskNotesState(): Promise<NotesState | null>;
  toggleTaskNotes(): Promise<(NotesState & Partial<Answer>) | null>;
  onTaskNotesChanged: Listen<NotesState>;
  taskNoteLayout(): Promise<Laid | null>;
  setTaskNoteLayout(change: NoteLayoutChange): Promise<Laid | null>;
  /** The desktop asks for a screen, or takes the question back with null. */
  onTaskNoteDisplayRequest: Listen<DisplayRequest | null>;
  chooseTaskNoteDisplay(
    requestId: string,
    answer: { displayId: string; remember: boolean } | null,
  ): Promise<boolean>;

  /** For the page in a task note. */
  closeTaskNote(): Promise<boolean>;
  showFloatingTask(href: string): Promise<boolean>;
  reportTaskNote(report: NoteReport): void;
  onTaskNoteStyle: Listen<NoteStyle>;
  onTaskNoteTheme: Listen<NoteTheme>;
  onTaskNoteVersion: Listen<string>;
};

declare global {
  /** Missing in a browser and on the server. An older desktop app may lack some of it. */
  var tavrenlyDesktop: Partial<DesktopBridge> | undefined;
}

export const desktop = () => globalThis.tavrenlyDesktop;

const never = () => () => {};

/** Whether the page runs in a desktop app that can do this. */
export const useDesktopOffers = (operation: keyof DesktopBridge) =>
  useSyncExternalStore(
    never,
    () => Boolean(desktop()?.[operation]),
    () => false,
  );
