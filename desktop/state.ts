import type { ChildProcess } from "node:child_process";
import type { Language, Theme } from "../server/domain/types.ts";
import type { TaskNotes } from "./notes/open-notes.ts";
import type { Shell, ShellNotification, ShellTray, ShellWindow } from "./shell.ts";

/** By this id Windows knows which program a window, a shortcut and a notification belong to. */
export const APP_ID = /* not translated */ "Ombrisk.Desktop";

/** What is drawn outside of the pages, in their colours. */
export const THEME_COLORS: Record<Theme, { background: string; symbol: string; line: string }> = {
  dark: { background: "#010101", symbol: "#a1a1a8", line: "#121214" },
  light: { background: "#f5f5f6", symbol: "#61616e", line: "#e3e3e8" },
};

/** The running desktop app. */
export type Desktop = {
  readonly shell: Shell;
  readonly platform: NodeJS.Platform;
  readonly files: Files;
  /** Made anew for each run and kept in memory alone: who knows it is let in by the server. */
  readonly windowKey: string;

  window: ShellWindow | null;
  tray: ShellTray | null;
  server: ChildProcess | null;
  /** The server has proved itself, and the pages can reach it. */
  serverReady: boolean;
  quitting: boolean;
  /** The first window stays hidden. */
  hidden: boolean;
  /** Those in sight. The system would forget what a click on one does, were they not held here. */
  readonly notifications: Set<ShellNotification>;
  readonly notes: TaskNotes;
  language: Language;
  theme: Theme;
};

export type Files = {
  /** The app's own scripts, pictures and server. */
  scripts: string;
  profile: string;
  data: string;
  log: string;
  windowState: string;
  /** Windows keeps a shortcut's icon by its path, so another icon has another one. */
  shortcutIcon: string;
};
