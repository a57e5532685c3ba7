import type { ChildProcess } from "node:child_process";
import type { Language, Theme } from "../server/domain/types.ts";
import type { TaskNotes } from "./notes/open-notes.ts";
import type { Shell, ShellNotification, ShellTray, ShellWindow } from "./shell.ts";

/* not translated */ const IDENTITIES = {
  installed: {
    appId: "Ombrisk.Desktop",
    toastActivator: "{3E66EBEC-B652-4D28-8BAB-FCD414702264}",
    loginItem: "Ombrisk",
  },
  sources: {
    appId: "Ombrisk.Desktop.Sources",
    toastActivator: "{59B89A27-0375-4F15-9CCB-DB33C9483530}",
    loginItem: "Ombrisk.Sources",
  },
};

/**
 * By these Windows knows which program a window, a shortcut, a notification and an entry among the programs that start
 * with it belong to. One that runs from its sources is another program, or it would take over those of the installed one.
 */
export const identityOf = ({ app }: Shell) => IDENTITIES[app.isPackaged ? "installed" : "sources"];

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
  /** When one of them was clicked last. */
  notificationClickedAt: number;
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
